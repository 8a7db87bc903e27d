// What the user has allowed the program on this desktop, so that the next start needs no question.
#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/records.h"
#include "base/sealing.h"

namespace quillvox::portal {

struct Permissions {
  bool keys = false;   // the desktop keeps keys for the program
  std::string typing;  // the proof that Typing was given; empty: there is none
};
RECORD(Permissions, FIELD(keys), FIELD(typing))

// A sealed file, since whoever knew the proof could type into every window. Any thread may call it;
// a change waits for the disk.
class PermissionFile {
 public:
  explicit PermissionFile(const std::filesystem::path& data);  // the folder that it lies in

  Permissions get() const;
  void update(const std::function<void(Permissions&)>& change);

 private:
  const std::filesystem::path path_;
  const std::optional<base::Sealer> sealer_;  // none: the user is asked at each start
  mutable std::mutex mutex_;
  Permissions now_;
};

}  // namespace quillvox::portal
