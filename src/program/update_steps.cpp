/*
 * Maps the state of the speech pack's preparation and of an update to step names for reports. The
 * answers depend on the view alone and point to string literals, so `follow_steps` can keep one
 * and compare it with the next.
 */
#include "program/update_steps.h"

#include <algorithm>

namespace quillvox::program {

std::string_view step_of(const pack::PreparationView& view) {
  constexpr std::pair<std::string_view, std::string_view> kFaults[] = {
      {"pack_unprovisioned", "update_models_unprovisioned"},
      {"integrity_failed", "update_models_integrity"},
      {"pack_incomplete", "update_models_missing"},
      {"no_space", "update_models_storage"},
      {"offline", "update_models_network"},
      {"server", "update_models_network"},
      {"download_interrupted", "update_models_network"},
      {"pack_access_required", "update_models_access"}};
  // An error code decides before the phase does: "offline" gives "update_models_network" even if
  // the phase is `Ready`.
  if (!view.error_code) {
    return view.phase == pack::PreparationPhase::Ready ? "update_models_activated" : "";
  }
  const auto* fault =
      std::ranges::find_if(kFaults, [&](const auto& one) { return one.first == *view.error_code; });
  // A code that the table lacks still counts as an interruption, so a new one isn't passed over in
  // silence.
  return fault == std::end(kFaults) ? "update_models_interrupted" : fault->second;
}

std::string_view step_of(const update::UpdateView& view) {
  switch (view.phase) {
    case update::Phase::Available:
      return "update_available";
    case update::Phase::Ready:
      return "update_ready";
    case update::Phase::Installing:
      return "update_handoff_started";
    case update::Phase::Error:
      return "update_download_failed";
    default:
      return "";
  }
}

}  // namespace quillvox::program
