// What the program remembers of updates between two starts, in "state.json".
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/product.h"
#include "base/records.h"
#include "base/uuid.h"

namespace quillvox::update {

// Times are seconds since 1970.
struct State {
  bool automatic = true;
  std::string seed = base::Uuid::random().text();  // see is_chosen
  std::uint64_t next = 0;                          // when to look for a release again
  std::uint64_t checked = 0;                       // when that was done last
  std::uint8_t failures = 0;
  std::string envelope;                 // the last release that was believed, as it came
  bool ready = false;                   // it lies here, and can be installed
  std::vector<std::string> notes;       // of the version that is installed
  bool unread = false;                  // nobody has seen them yet
  std::string version{base::kVersion};  // that wrote this
};
RECORD(State, FIELD(automatic), FIELD(seed), FIELD(next), FIELD(checked), FIELD(failures),
       FIELD(envelope), FIELD(ready), FIELD(notes), FIELD(unread), FIELD(version))

// Where it lies, with archives that came.
std::filesystem::path update_folder(const std::filesystem::path& data);

// As new where there is none that can be read.
State read_state(const std::filesystem::path& folder);
bool write_state(const std::filesystem::path& folder, const State& state);

}  // namespace quillvox::update
