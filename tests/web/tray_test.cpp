#include <gtest/gtest.h>

#include "windows/tray/tray.h"

namespace quillvox::windows {
namespace {

using state::CapturePhase;
using state::NoticeCode;
using state::NoticeLevel;

TEST(TrayState, TheDictationShowsBeforeAnyProblemAndAnErrorBeforeAWarning) {
  const state::Notice warning{NoticeCode::PostProcessFailed, NoticeLevel::Warning};
  const state::Notice error{NoticeCode::NoMicrophone, NoticeLevel::Error};
  const struct {
    CapturePhase phase;
    std::vector<state::Notice> notices;
    const char* picture;
    std::optional<NoticeCode> problem;
  } cases[] = {
      {CapturePhase::Idle, {}, "idle", {}},
      {CapturePhase::Idle, {warning}, "warning", NoticeCode::PostProcessFailed},
      {CapturePhase::Idle, {warning, error}, "warning", NoticeCode::NoMicrophone},
      {CapturePhase::Opening, {}, "recording", {}},
      {CapturePhase::Speech, {error}, "recording", NoticeCode::NoMicrophone},
      {CapturePhase::Stopping, {}, "transcribing", {}},
      {CapturePhase::Publishing, {}, "transcribing", {}},
      {CapturePhase::Manual, {}, "idle", {}},
  };
  for (const auto& [phase, notices, picture, problem] : cases) {
    state::CaptureView view{.phase = phase};
    view.token = state::OperationToken{base::Uuid::random(), {7}};
    const TrayState state = tray_state(view, notices);
    EXPECT_EQ(state.picture(), "quillvox-" + std::string(picture));
    EXPECT_EQ(state.problem, problem);
    EXPECT_EQ(state.job, state.doing == TrayState::Doing::Nothing ? "" : "7");
  }
}

}  // namespace
}  // namespace quillvox::windows
