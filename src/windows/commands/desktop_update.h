// What the pages are told of newer releases and of newer speech models.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/records.h"
#include "speech/fetching/preparation.h"

namespace quillvox::commands {

struct DesktopUpdate {
  static constexpr std::string_view event_name = "desktop-update-state";
  std::optional<fetching::PackUpdate> models;
  std::string phase = "disabled";  // the program itself has no updates yet
  bool automatic = false;
  bool portable = false;
  std::optional<std::string> version;
  std::vector<std::string> notes;
  std::uint64_t progress = 0;  // percent
  std::vector<std::string> installed_notes;
  bool unread = false;
  bool busy = false;
};
RECORD(DesktopUpdate, FIELD(models, Omit), FIELD(phase), FIELD(automatic), FIELD(portable),
       FIELD(version), FIELD(notes), FIELD(progress), FIELD(installed_notes, "installedNotes"),
       FIELD(unread), FIELD(busy))

}  // namespace quillvox::commands
