// What the pages are told of newer releases and of newer speech models.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/records.h"
#include "speech/fetching/preparation.h"

namespace quillvox::update {

// updater.h tells what each stands for.
enum class Phase : std::uint8_t {
  Disabled,
  Idle,
  Checking,
  Available,
  Downloading,
  PreparingModels,
  ModelsDeferred,
  Ready,
  Installing,
  Error,
};
TEXTS(Phase, {Disabled, "disabled"}, {Idle, "idle"}, {Checking, "checking"},
      {Available, "available"}, {Downloading, "downloading"}, {PreparingModels, "preparingModels"},
      {ModelsDeferred, "modelsDeferred"}, {Ready, "ready"}, {Installing, "installing"},
      {Error, "error"})

struct UpdateView {
  static constexpr std::string_view event_name = "desktop-update-state";
  std::optional<fetching::PackUpdate> models;
  Phase phase = Phase::Disabled;
  bool automatic = false;
  bool portable = false;
  std::optional<std::string> version;  // a newer one
  std::vector<std::string> notes;      // on that
  std::uint64_t progress = 0;          // percent
  std::vector<std::string> installed_notes;
  bool unread = false;  // these
  bool busy = false;    // it can't be installed now, as somebody dictates
  // Why the newer one can't be had, where the user can help: the Debian packages that it needs,
  // with spaces between them, or what must be freed on the disk.
  std::optional<std::string> missing_packages;
  std::optional<std::uint64_t> missing_bytes;
};
RECORD(UpdateView, FIELD(models, Omit), FIELD(phase), FIELD(automatic), FIELD(portable),
       FIELD(version), FIELD(notes), FIELD(progress), FIELD(installed_notes, "installedNotes"),
       FIELD(unread), FIELD(busy), FIELD(missing_packages, "missingPackages", Omit),
       FIELD(missing_bytes, "missingBytes", Omit))

// Asks the main page to install what is ready, if nobody would lose anything there.
inline constexpr std::string_view kMayInstall = "desktop-update-idle";

}  // namespace quillvox::update
