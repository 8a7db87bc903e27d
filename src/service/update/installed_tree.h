// What lies in the folder of a version: its "installed.ini" lists all that belongs to it. Each
// version reads those of others, so the form stays:
//
//   [product]
//   id=local.quillvox.desktop
//   version=0.12.16
//   [owned]
//   quillvox=1
//   speech=1
//   speech/silero_vad.onnx=1
#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>

#include "base/installation.h"
#include "service/update/version.h"

namespace quillvox::update {

struct InstalledTree {
  Version version;
  std::set<std::filesystem::path> owned;  // relative to the folder; its folders, too

  // Nothing: there is no program of ours.
  static std::optional<InstalledTree> read(const std::filesystem::path& folder);
};

// Whether this version lies beside ours, in the folder of its name.
bool is_installed(const base::Installation& here, const std::string& version);
// Removes it, unless somebody uses it.
void remove_version(const base::Installation& here, const std::string& version);

// Those that this program, which works, has taken the place of. What doesn't belong to them stays,
// as does a newer one that waits for its turn.
void remove_old_versions(const base::Installation& here);

}  // namespace quillvox::update
