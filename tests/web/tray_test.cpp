/*
 * Feeds dictation phases and notices to tray_state and checks what comes out: the picture, the
 * problem and the job's id. A table holds the inputs with the expected results, and one loop runs
 * each row with a fresh id.
 */
#include <gtest/gtest.h>

#include "windows/tray/tray.h"

namespace quillvox::windows {
namespace {

using state::DictationPhase;
using state::NoticeCode;
using state::NoticeLevel;

TEST(TrayState, TheDictationShowsBeforeAnyProblemAndAnErrorBeforeAWarning) {
  const state::Notice warning{NoticeCode::PostProcessFailed, NoticeLevel::Warning};
  const state::Notice error{NoticeCode::NoMicrophone, NoticeLevel::Error};
  // Picture and problem are judged apart: with Speech and an error the picture stays "recording"
  // while the problem is still NoMicrophone.
  const struct {
    DictationPhase phase;
    std::vector<state::Notice> notices;
    const char* picture;
    std::optional<NoticeCode> problem;
  } cases[] = {
      {DictationPhase::Idle, {}, "idle", {}},
      {DictationPhase::Idle, {warning}, "warning", NoticeCode::PostProcessFailed},
      {DictationPhase::Idle, {warning, error}, "warning", NoticeCode::NoMicrophone},
      {DictationPhase::Opening, {}, "recording", {}},
      {DictationPhase::Speech, {error}, "recording", NoticeCode::NoMicrophone},
      {DictationPhase::Stopping, {}, "transcribing", {}},
      {DictationPhase::Publishing, {}, "transcribing", {}},
      {DictationPhase::Manual, {}, "idle", {}},
  };
  for (const auto& [phase, notices, picture, problem] : cases) {
    state::DictationView view{.phase = phase};
    view.token = recordings::DictationId{base::Uuid::random(), {7}};
    const TrayState state = tray_state(view, notices);
    EXPECT_EQ(state.picture(), "quillvox-" + std::string(picture));
    EXPECT_EQ(state.problem, problem);
    // The "7" comes from the {7} in the token; when nothing is being done, no job is named.
    EXPECT_EQ(state.job, state.doing == TrayState::Doing::Nothing ? "" : "7");
  }
}

}  // namespace
}  // namespace quillvox::windows
