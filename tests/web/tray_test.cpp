#include <gtest/gtest.h>

#include "windows/tray/tray.h"

namespace quillvox::presenters {
namespace {

using audio::CapturePhase;
using base::NoticeCode;
using base::NoticeLevel;

TEST(TrayState, TheDictationShowsBeforeAnyProblemAndAnErrorBeforeAWarning) {
  const base::Notice warning{NoticeCode::PostProcessFailed, NoticeLevel::Warning};
  const base::Notice error{NoticeCode::NoMicrophone, NoticeLevel::Error};
  const struct {
    CapturePhase phase;
    std::vector<base::Notice> notices;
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
    audio::CaptureView view{.phase = phase};
    view.token = base::OperationToken{base::Uuid::random(), {7}};
    const TrayState state = tray_state(view, notices);
    EXPECT_EQ(state.picture(), "quillvox-" + std::string(picture));
    EXPECT_EQ(state.problem, problem);
    EXPECT_EQ(state.job, state.doing == TrayState::Doing::Nothing ? "" : "7");
  }
}

}  // namespace
}  // namespace quillvox::presenters
