/*
 * Keeps the State as one JSON file in a folder of the caller's choice, replaced as a whole by each
 * write.
 */
#include "service/update/state.h"

#include "base/files.h"

namespace quillvox::update {
namespace {

constexpr char kName[] = "state.json";
// Leaves ample room for an envelope, which kReleaseLimit holds to 32 KiB.
constexpr std::uint64_t kLimit = 128 << 10;

}  // namespace

std::filesystem::path update_folder(const std::filesystem::path& data) {
  return data / "desktop-updates";
}

// A State made anew has another random seed, so this computer may then fall into a different part
// of a rollout.
State read_state(const std::filesystem::path& folder) {
  const auto content = base::read_file(folder / kName, kLimit);
  if (!content) return {};
  return records::from_json<State>(base::as_text(*content)).value_or(State{});
}

bool write_state(const std::filesystem::path& folder, const State& state) {
  return base::make_private_folders(folder) &&
         base::replace_file(folder / kName, base::as_bytes(records::to_json(state)));
}

}  // namespace quillvox::update
