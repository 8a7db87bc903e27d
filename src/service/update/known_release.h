// What is known of releases, also after the next start: "state.json", and what follows from it.
#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/installation.h"
#include "service/update/release.h"
#include "service/update/state.h"
#include "service/update/version.h"

namespace quillvox::update {

// Any thread may call any member.
class KnownRelease {
 public:
  struct Around {
    std::string public_key;                  // the publisher's
    std::filesystem::path program;           // the folder of this version
    std::optional<base::Installation> here;  // none: it is carried along
    std::filesystem::path folder;            // of the state, and of archives that came
  };
  explicit KnownRelease(Around around);

  // Reads what this version or another one has written.
  void read();

  struct Now {
    State state;
    std::optional<Release> newer;  // than this version, and meant for this computer
    bool is_ready() const { return newer && state.ready; }
  };
  Now now() const;

  // What the publisher says now. False: it isn't theirs, or older than what is known.
  bool accept(const std::string& document);

  // False: it can't be written, and all stays as it was.
  bool change(const std::function<void(State&)>& edit);

  // After a failure, a look that nobody asks for waits for 5 minutes, then for 15, then for an
  // hour.
  void postpone();
  bool is_due(bool also_after_failure) const;

  // Where a release's archive lies.
  std::filesystem::path archive_of(const Release& release) const;
  const Package& package_of(const Release& release) const;

 private:
  Now derive(State state) const;
  bool is_there(const Release& release) const;
  void forget(const Release& release, bool was_ready) const;

  const Around around_;
  const Version own_;
  mutable std::mutex mutex_;
  Now now_;
};

}  // namespace quillvox::update
