// How a new version takes the place of the old one, and how that is undone.
//
//   ROOT/app -> 0.12.16        what the menu and the login start; see base/installation.h
//   ROOT/update-pending.json   the version that the next start tries
//   ROOT/update-failed.txt     the version that didn't work, and isn't offered again
//   DATA/before-update         what the new version may change so that the old one can't read it
//
// The old version runs the new one as its child. Once the new one works, it moves the link. Until
// then each start finds a program that did work, whatever was killed or switched off, and when.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/installation.h"

namespace quillvox::update {

bool has_failed(const base::Installation& here, const std::string& version);

// The next start tries the version whose folder has this name. False: it is no newer program, or
// has failed before.
bool arrange_trial(const base::Installation& here, const std::string& next);

// Whether this program is the one that is being tried.
bool is_on_trial(const base::Installation& here);

// This program works. If it is the new one, it takes the old one's place. If it is the old one, the
// new one is to blame for its failure: without a display, say, neither works. Then that version is
// the answer.
std::optional<std::string> settle(const base::Installation& here,
                                  const std::filesystem::path& data);

// The first step of a start, while there is only one thread, and while nobody else uses the data.
// True: the new version runs. False: go on; the data are as they were. `hand_down` is called in the
// child, for it to have what this process holds.
bool try_next_version(const base::Installation& here, const std::filesystem::path& data,
                      std::vector<std::string> arguments, const std::function<void()>& hand_down);

}  // namespace quillvox::update
