/*
 * Takes dictations through the coordinator from start to paste, with a scripted microphone,
 * recogniser, editor and window around stores in a temporary folder. A dictation is started,
 * reaches Speech, is finished, and then passes the recogniser and the editor before it is
 * committed and typed; tests put a script into one of these steps and look at the window, the
 * ledger, the notices and the indicator. Much of this goes on while the test runs, so states are
 * awaited, not read once. A script has to be set before the dictation that is to meet it.
 */
#include "dictation/job/coordinator.h"

#include <gmock/gmock.h>

#include <fstream>

#include "dictation/job/job_ledger.h"
#include "dictation/job/recovery.h"
#include "scripted_desktop.h"
#include "system/keys/physical_registration.h"

namespace quillvox::job {
namespace {

using state::DictationPhase;
using state::IndicatorFeedback;
using testing::ElementsAre;
using testing::IsEmpty;

// The references lead into the desktop, which works in the folder, so the order of the members
// matters: the folder is made first and goes last.
class Dictation : public testing::Test {
 protected:
  profile::TemporaryFolder folder;
  ScriptedDesktop desktop{folder.path()};
  DictationCoordinator& coordinator = desktop.coordinator;
  ScriptedMicrophone& microphone = desktop.microphone;

  std::int64_t number(std::string_view sql) { return desktop.stores.number(sql); }
  bool no_recording_left() {
    // Cleaning up goes on after a dictation is over, so this waits until no cleanup row is left
    // and no checkpoint directory either. Plain files in that place don't count.
    return eventually([&] {
      return number("SELECT count(*) FROM capture_cleanup") == 0 &&
             std::ranges::none_of(
                 std::filesystem::directory_iterator(folder / "spool" / "capture-checkpoints"),
                 [](const auto& entry) { return entry.is_directory(); });
    });
  }
  bool shows(IndicatorFeedback feedback) {
    return eventually([&] { return coordinator.status_now().indicator_feedback == feedback; });
  }
  // The indicator shows a notice beside the dictation that it belongs to, and nothing else.
  void expect_notice(state::NoticeCode code) {
    const auto notices = desktop.stores.notices.active();
    // A failed assertion leaves only this helper; the test that called it goes on.
    ASSERT_EQ(notices.size(), 1);
    EXPECT_EQ(notices[0].code, code);
    const auto view = coordinator.status_now();
    // The view reports Opening while the notice stands, though no recording is being opened.
    EXPECT_EQ(view.phase, DictationPhase::Opening);
    EXPECT_EQ(view.token->id, notices[0].token->id);
    EXPECT_FALSE(view.indicator_feedback);
  }
  // The next one works as if nothing had been.
  void expect_next_dictation() {
    // Only the step hook is reset here. A test that changed the sound, the words or a refusal has
    // to put them back itself.
    microphone.at = [](std::string_view) {};
    // Earlier dictations may have typed something, so only the difference counts.
    const auto before = desktop.window.texts().size();
    desktop.dictate();
    EXPECT_EQ(desktop.window.texts().size(), before + 1);
    EXPECT_FALSE(microphone.was_shared);
  }
};

TEST_F(Dictation, EndsAsATextInItsWindow) {
  const auto token = desktop.dictate();
  EXPECT_THAT(desktop.window.texts(), ElementsAre("hello"));
  EXPECT_EQ(number("SELECT count(*) FROM job_ledger WHERE state = 'committed' AND published = 1 "
                   "AND dispatched = 1 AND disposition = 'live'"),
            1);
  EXPECT_EQ(number("SELECT count(*) FROM ordinary_attempt WHERE phase = 'terminal'"), 1);
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 1);
  EXPECT_EQ(desktop.stores.results.last_result_view().value()->preview, "hello");
  EXPECT_TRUE(shows(IndicatorFeedback::Done));
  EXPECT_EQ(desktop.outcome.load(), state::TranscriptionOutcome::Typed);
  EXPECT_TRUE(no_recording_left());
  // Retiring a dictation that has already ended changes nothing and says so.
  EXPECT_EQ(coordinator.retire_job(token)->outcome, state::OutcomeText::AlreadyTerminal);
}

TEST_F(Dictation, PastesTheEditedTextAndKeepsTheRecognisedOne) {
  desktop.editor.script = [](const auto&) { return editor::Edit{.text = "Hello."}; };
  const auto token = desktop.dictate();
  EXPECT_THAT(desktop.window.texts(), ElementsAre("Hello."));
  auto& results = desktop.stores.results;
  const auto view = results.view(token.id);
  EXPECT_EQ(view->preview, "Hello.");
  const auto text = [&](state::ResultVariant variant) {
    // The string is copied within this statement, while the value returned by read_text still
    // exists.
    return std::string(base::as_text(*results.read_text({token.id, 1}, variant)));
  };
  // Both variants belong to revision 1: editing adds the ready text beside the recognised one
  // instead of replacing it.
  EXPECT_EQ(text(state::ResultVariant::Ready), "Hello.");
  EXPECT_EQ(text(state::ResultVariant::Original), "hello");
  EXPECT_EQ(number("SELECT count(*) FROM editor_fallback"), 0);
}

TEST_F(Dictation, PastesTheRecognisedTextWhenTheEditorFailsUnlessItIsLate) {
  using editor::Fallback;
  // An incomplete edit costs only the edit: the recognised text is typed and the reason is
  // recorded.
  desktop.editor.script = [](const auto&) {
    return editor::Edit{.fallback = Fallback::Incomplete};
  };
  desktop.dictate();
  EXPECT_THAT(desktop.window.texts(), ElementsAre("hello"));
  EXPECT_EQ(number("SELECT count(*) FROM editor_fallback WHERE reason = 'incomplete'"), 1);

  // After a missed deadline the text is no longer typed, since the user may have moved on; it
  // waits in the Manual phase, and the window still has one text. The history has both.
  desktop.editor.script = [](const auto&) { return editor::Edit{.fallback = Fallback::Deadline}; };
  desktop.dictate();
  EXPECT_EQ(desktop.window.texts().size(), 1);
  EXPECT_EQ(coordinator.status_now().phase, DictationPhase::Manual) << "it can be copied";
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 2);
}

TEST_F(Dictation, LeavesTheRecognisedTextToWhoAsksForIt) {
  desktop.editor.takes_long = true;
  // The request is made inside the editor's script, so it is certain to fall into the editing. It
  // ends the budget, and the edit that is returned all the same is dropped.
  desktop.editor.script = [&](const base::OperationBudget& budget) {
    EXPECT_TRUE(coordinator.status_now().can_request_original);
    EXPECT_TRUE(coordinator.request_original(*coordinator.latest_live()));
    EXPECT_TRUE(coordinator.status_now().original_requested);
    EXPECT_FALSE(budget.may_continue());
    return editor::Edit{.text = "Hello."};
  };
  const auto token = desktop.dictate();
  EXPECT_EQ(desktop.stores.results.view(token.id)->preview, "hello");
  EXPECT_THAT(desktop.window.texts(), IsEmpty()) << "it is copied by hand";
  // After the end there is no editing left to skip, so the request is refused.
  EXPECT_FALSE(coordinator.request_original(token));
}

TEST_F(Dictation, EditsWhatIsSelectedIfThatIsWhatWasSaid) {
  const std::string said = "Перенеси только встречу на 15 мая.";
  microphone.hear = [&](auto) { return said; };
  desktop.window.selected = "Встречу 12 мая.";
  desktop.editor.edited_selection = "Встречу 15 мая.";
  desktop.dictate();
  // The words replace nothing: they are typed as an ordinary dictation, and this is the one entry
  // that the history has further down.
  EXPECT_THAT(desktop.window.texts(), ElementsAre(said)) << "there is no model";

  // This is all that differs from the dictation before, and now the same words are taken as an
  // instruction for the selected text.
  desktop.editor.takes_long = true;
  desktop.dictate();
  EXPECT_THAT(desktop.window.texts(), ElementsAre(said, "Встречу 15 мая."));
  EXPECT_TRUE(shows(IndicatorFeedback::Done));
  EXPECT_EQ(desktop.outcome.load(), state::TranscriptionOutcome::Typed);
  // This counts joined rows, not dictations: the single edit appears once for each matching stage
  // part.
  EXPECT_EQ(number("SELECT count(*) FROM job_ledger JOIN job_selection USING (operation_id) "
                   "JOIN job_stage_part USING (operation_id) WHERE capture_kind = 'voice_edit' "
                   "AND state = 'committed' AND dispatched = 1"),
            3);
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 1) << "nothing of the edit";
  EXPECT_TRUE(no_recording_left());

  // When an edit fails, the spoken instruction isn't typed in its place, as that would overwrite
  // the selection; the user gets a notice.
  desktop.editor.edited_selection = std::unexpected(editor::Failure::Refused);
  desktop.dictate();
  expect_notice(state::NoticeCode::SelectionEditFailed);
  EXPECT_EQ(desktop.window.texts().size(), 2);

  // Without a selection the same words are ordinary text again and go into the history.
  desktop.window.selected.reset();
  desktop.dictate();
  EXPECT_EQ(desktop.window.texts().back(), said);
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 2);
}

TEST_F(Dictation, CancelledWhileItIsEditedEndsAtOnce) {
  std::chrono::steady_clock::time_point cancelled;
  desktop.editor.script = [&](const base::OperationBudget& budget) {
    cancelled = std::chrono::steady_clock::now();
    coordinator.cancel_latest();
    // The cancelled budget has to wake the sleeper at once. Sleeping the full 5 s would break the
    // limit of one second below.
    EXPECT_FALSE(budget.sleep_for(5s));
    return editor::Edit{.text = "Hello."};
  };
  desktop.dictate();
  EXPECT_LT(std::chrono::steady_clock::now() - cancelled, 1s);
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_TRUE(no_recording_left());
  const auto texts = folder / "results" / desktop.stores.store->profile_id().text();
  // The text's file and its row among the candidates are removed in the background, hence the
  // waiting.
  EXPECT_TRUE(eventually([&] { return std::filesystem::is_empty(texts); }));
  EXPECT_TRUE(eventually([&] { return number("SELECT count(*) FROM segment_gc_candidate") == 0; }));
}

// At the end of the setup. It leaves a mark, but no text in the history.
TEST_F(Dictation, ThatIsAPracticeGoesIntoItsField) {
  using results::OwnedDeliveryOutcome;
  const auto practise = [&] {
    // If the start is refused, an empty id takes its place, so the expectations below fail instead
    // of reading a value that isn't there.
    const auto token =
        coordinator.start({.practice = base::Uuid::random()}).value_or(DictationId{});
    EXPECT_TRUE(desktop.reaches(DictationPhase::Speech));
    EXPECT_EQ(coordinator.status_now().origin, state::DictationOrigin::OnboardingTrial);
    coordinator.finish(token);
    EXPECT_TRUE(desktop.is_over());
    EXPECT_EQ(coordinator.status_now().phase, DictationPhase::Idle) << "its page tells the rest";
  };
  // What the field answers decides whether the practice counts: Verified sets the marker, while
  // TargetChanged further down doesn't count as practised.
  desktop.practise = [&](std::string_view text) {
    EXPECT_EQ(text, "hello");
    return OwnedDeliveryOutcome::Verified;
  };
  practise();
  EXPECT_EQ(desktop.has_practised.load(), true);
  EXPECT_EQ(number("SELECT count(*) FROM completed_trial_marker JOIN result_entry USING "
                   "(operation_id) WHERE delivery = 'verified'"),
            1);
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 0);
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_TRUE(no_recording_left());

  desktop.practise = [](std::string_view) { return OwnedDeliveryOutcome::TargetChanged; };
  practise();
  EXPECT_EQ(desktop.has_practised.load(), false);

  // The marker alone doesn't complete the setup. The call below carries it over into the settings
  // and leaves nothing in the outbox.
  EXPECT_FALSE(desktop.stores.settings.get_settings()->onboarding_completed);
  finish_setup_after_practice(*desktop.stores.store, desktop.stores.settings);
  EXPECT_TRUE(desktop.stores.settings.get_settings()->onboarding_completed);
  EXPECT_EQ(number("SELECT count(*) FROM trial_settings_outbox"), 0);

  // A practice that can't be recognised keeps its recording, but recovery offers only to discard
  // it.
  microphone.hear = [](std::span<const float>) { return std::unexpected("no engine"); };
  practise();
  StoredSpeech speech(microphone, coordinator);
  Recovery recovery = recovery_of(desktop, speech);
  const auto entries = recovery.list()->entries;
  ASSERT_EQ(entries.size(), 1);
  EXPECT_EQ(entries[0].operation_kind, RecoveryOperation::Trial);
  EXPECT_THAT(entries[0].actions, ElementsAre(RecoveryAction::Discard));
  // The revision comes from the list just read, so the discard applies to the entry as it was
  // shown.
  EXPECT_TRUE(recovery.discard(entries[0].id, entries[0].revision.value));
  EXPECT_TRUE(no_recording_left());
}

TEST_F(Dictation, OfSilenceStartsNoRecogniser) {
  // Three seconds of sound without speech: the dictation reaches Quiet and never Speech, so that
  // is the phase to wait for.
  microphone.sound = {{3, recordings::SampleTag::Noise}};
  const auto token = desktop.start();
  ASSERT_TRUE(token);
  ASSERT_TRUE(desktop.reaches(DictationPhase::Quiet));
  coordinator.finish(*token);
  ASSERT_TRUE(desktop.is_over());
  // Taken once the dictation is over, so the feedback must last at least a second from here and
  // then go away by itself.
  const auto shown_at = std::chrono::steady_clock::now();
  EXPECT_EQ(coordinator.status_now().indicator_feedback, IndicatorFeedback::Silent);
  EXPECT_EQ(microphone.submitted, 0);
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_TRUE(no_recording_left());
  EXPECT_TRUE(eventually([&] { return !coordinator.status_now().indicator_feedback; }));
  EXPECT_GE(std::chrono::steady_clock::now() - shown_at, 1s);
}

TEST_F(Dictation, IntoAMutedMicrophoneSaysSo) {
  // The same noise with 0 as its third value. This brings a notice that stays, where ordinary
  // silence brings only the passing feedback.
  microphone.sound = {{3, recordings::SampleTag::Noise, 0}};
  const auto token = desktop.start();
  ASSERT_TRUE(token);
  ASSERT_TRUE(desktop.reaches(DictationPhase::Quiet));
  coordinator.finish(*token);
  ASSERT_TRUE(desktop.is_over());
  expect_notice(state::NoticeCode::MicrophoneSilent);
  EXPECT_TRUE(
      eventually([&] { return desktop.outcome.load() == state::TranscriptionOutcome::Silent; }));
  EXPECT_EQ(microphone.submitted, 0);
  EXPECT_TRUE(no_recording_left());
  // The next dictation would be silent again without this, as the helper doesn't touch the sound.
  microphone.sound = {{3, recordings::SampleTag::Speech}};
  expect_next_dictation();
}

// A recogniser that finds no words may have missed some.
TEST_F(Dictation, WithoutWordsIsKeptWhenSomebodySpoke) {
  microphone.hear = [](std::span<const float>) { return ""; };
  // The limit lies between 1.9 and 2.1 seconds of speech: below it an empty result passes for
  // silence and the recording goes, above it the recording is kept.
  microphone.sound = {{1.9, recordings::SampleTag::Speech}, {3, recordings::SampleTag::Noise}};
  desktop.dictate();
  EXPECT_TRUE(shows(IndicatorFeedback::Silent));
  EXPECT_TRUE(no_recording_left());

  microphone.sound[0].seconds = 2.1;
  desktop.dictate();
  EXPECT_EQ(coordinator.status_now().phase, DictationPhase::Retained);
  const auto notices = desktop.stores.notices.active();
  ASSERT_EQ(notices.size(), 1);
  EXPECT_EQ(notices[0].code, state::NoticeCode::NoWordsFound);
  StoredSpeech speech(microphone, coordinator);
  Recovery recovery = recovery_of(desktop, speech);
  const auto entries = recovery.list()->entries;
  ASSERT_EQ(entries.size(), 1);
  // All of it is kept, the noise included: 2.1 + 3 = 5.1 seconds.
  EXPECT_EQ(entries[0].coverage->committed_end.value, 5.1 * recordings::kSampleRate);
  EXPECT_TRUE(entries[0].no_words);
}

// Whatever happens, and whenever: at most one dictation is live, and the next one works.
TEST_F(Dictation, MayBeCancelledAtEveryStep) {
  for (const std::string_view step : {"prepare", "open", "speech", "close", "recognise"}) {
    SCOPED_TRACE(step);
    // The hook cancels from within the step itself, at the moment it is reached.
    microphone.at = [&](std::string_view reached) {
      if (reached == step) coordinator.cancel_latest();
    };
    const auto token = desktop.start();
    ASSERT_TRUE(token);
    // Cancelled this early, a dictation may never get to Speech, so waiting for it would fail.
    if (step != "prepare" && step != "open") {
      ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
    }
    // Here the cancel comes from the test, once Speech is seen from outside.
    if (step == "speech") coordinator.cancel_latest();
    // The key is let go even when the dictation has been cancelled, so a finish that comes too
    // late has to do no harm.
    coordinator.finish(*token);
    ASSERT_TRUE(desktop.is_over());
    EXPECT_THAT(desktop.window.texts(), IsEmpty());
    EXPECT_EQ(number("SELECT count(*) FROM job_ledger WHERE disposition != 'discarded'"), 0);
  }
  EXPECT_TRUE(no_recording_left());
  expect_next_dictation();
}

// Once the dictation key is let go, Escape belongs to the dictation until its end.
TEST_F(Dictation, BelongsToItsKeyPress) {
  const auto gate = std::make_shared<keys::PhysicalGate>();
  keys::PhysicalEvents events(gate);
  std::uint64_t presses = 0;
  // Presses the key, speaks and lets go. The press is reserved before the start, and the release
  // names the same number and reservation, which ties both ends to one dictation.
  const auto dictate = [&] {
    const auto hold = std::make_shared<keys::PhysicalPress>(
        keys::PhysicalPress{{.kind = keys::PressKind::Hold, .number = ++presses},
                            gate,
                            *gate->count_event(keys::PressKind::Hold)});
    const auto press = events.apply_physical_intent(hold, keys::PhysicalIntent::Start).reservation;
    const auto token = coordinator.start(
        {.style = DictationStyle::Hold, .press = press, .target = delivery::TargetWindow{1, 1}});
    ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
    const auto release = std::make_shared<keys::PhysicalPress>(
        keys::PhysicalPress{{.kind = keys::PressKind::Up, .number = presses},
                            gate,
                            *gate->count_event(keys::PressKind::Up)});
    events.apply_physical_intent(release, keys::PhysicalIntent::Stop, press);
    coordinator.finish(*token);
    ASSERT_TRUE(desktop.is_over());
  };
  dictate();
  EXPECT_THAT(desktop.window.texts(), ElementsAre("hello"));
  // With no dictation left to claim it, Escape isn't counted.
  EXPECT_FALSE(gate->count_event(keys::PressKind::Escape)) << "it is over";

  // The key is already up when the recogniser runs, yet Escape still cancels: no second text
  // arrives.
  microphone.at = [&](std::string_view step) {
    if (step == "recognise") gate->count_event(keys::PressKind::Escape);
  };
  dictate();
  EXPECT_EQ(desktop.window.texts().size(), 1);
  EXPECT_TRUE(no_recording_left());
}

// The first text is still being edited when the user goes on to dictate.
class NextDictation : public Dictation {
 protected:
  NextDictation() {
    // The text is the length in whole seconds, so what the window shows tells which recording it
    // came from and in what order.
    microphone.hear = [&](std::span<const float> samples) {
      return std::to_string(samples.size() / recordings::kSampleRate);
    };
    // Holds each text in the editor until the test lets go or the budget ends. The empty edit then
    // returned leaves the recognised text as it is.
    desktop.editor.script = [&](const base::OperationBudget& budget) {
      while (!is_edited && budget.sleep_for(5ms)) continue;
      return editor::Edit();
    };
  }
  // Is heard as "3" where it takes three seconds.
  DictationId speak_for(double seconds) {
    microphone.sound[0].seconds = seconds;
    return desktop.speak();
  }

  // Atomic, since the editor's script reads it while the test sets it. It is destroyed before the
  // desktop of the base class, so a test waits for is_over before it ends.
  std::atomic<bool> is_edited = false;
};

TEST_F(NextDictation, FollowsWhileTheLastTextIsOnItsWay) {
  const auto first = speak_for(1);
  const auto second = speak_for(2);
  // Both are still in the editor, and the younger one counts as the latest.
  EXPECT_EQ(coordinator.latest_live(), second);
  const auto third = desktop.start();
  ASSERT_TRUE(third && desktop.reaches(DictationPhase::Speech));
  // A new dictation may start while others are being edited, but not while one is recording.
  EXPECT_EQ(desktop.start().error(), Refused::CoordinationRequired) << "somebody speaks";
  EXPECT_EQ(coordinator.cancel_latest(), *third);
  // With the third cancelled, the second is the latest again.
  EXPECT_TRUE(eventually([&] { return coordinator.latest_live() == second; }));
  // A pause is refused as long as a dictation is live, and the error names which.
  EXPECT_EQ(coordinator.pause().error(), second);
  // Asking for its original text takes the first one out of the queue for the window, so only "2"
  // is typed.
  EXPECT_TRUE(coordinator.request_original(first)) << "each can be reached";
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  is_edited = true;
  ASSERT_TRUE(desktop.is_over());
  EXPECT_THAT(desktop.window.texts(), ElementsAre("2")) << "the first one is copied by hand";
  // The first and the second; the cancelled third leaves no entry.
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 2);
  EXPECT_TRUE(coordinator.pause());
  EXPECT_FALSE(microphone.was_shared);
}

TEST_F(NextDictation, WaitsForTheTextBeforeIt) {
  // The longest comes first, so an order by length or by readiness would show. All five wait in
  // the editor and are let go together.
  for (const double seconds : {5, 4, 3, 2, 1}) speak_for(seconds);
  is_edited = true;
  ASSERT_TRUE(desktop.is_over());
  EXPECT_THAT(desktop.window.texts(), ElementsAre("5", "4", "3", "2", "1"));
}

TEST_F(NextDictation, IsLeftToTheNextStartWhenTheProgramEnds) {
  speak_for(1);
  // The second dictation is still being spoken when the exit begins; the first is in the editor.
  ASSERT_TRUE(desktop.start() && desktop.reaches(DictationPhase::Speech));
  coordinator.begin_exit();
  // This comes true while the first text is still held in the editor, so being safe doesn't mean
  // being finished.
  EXPECT_TRUE(eventually([&] { return coordinator.is_safe(); }));
  is_edited = true;
  ASSERT_TRUE(desktop.is_over());
  EXPECT_THAT(desktop.window.texts(), ElementsAre("1"));
  // The interrupted recording stays in the ledger as held, while the first text still reached its
  // window.
  EXPECT_EQ(number("SELECT count(*) FROM job_ledger WHERE state = 'held'"), 1);
}

TEST_F(Dictation, GoesOnWhenTheProgramStaysAfterAll) {
  coordinator.begin_exit();
  // From begin_exit on, starts are refused until stay takes it back.
  EXPECT_EQ(desktop.start().error(), Refused::CoordinationRequired);
  coordinator.stay();
  desktop.dictate();
  EXPECT_EQ(desktop.window.texts().size(), 1);
}

TEST_F(Dictation, IsNotLostWhileTheAccountChanges) {
  std::atomic<int> changes = 0;
  // Changes the account again and again beside the dictations. The thread is declared after the
  // counter it uses, so it is stopped and joined before the counter goes.
  std::jthread account([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      // The pause is held until the account has been changed. It isn't granted while a dictation
      // is live, so the loop just tries again.
      if (const auto pause = coordinator.pause()) {
        const auto changed =
            desktop.stores.store->change([&](Sqlite&, profile::AuthRecord& record) {
              ++record.generation;
              record.session->account_id = base::Uuid::random();
            });
        if (changed) ++changes;
      }
      // Sleeps from 0 to 6 ms, so the changes fall at shifting moments and leave gaps for
      // dictations to start.
      std::this_thread::sleep_for(std::chrono::milliseconds(changes % 7));
    }
  });
  for (int i = 0; i < 50; ++i) desktop.dictate();
  EXPECT_EQ(desktop.window.texts().size(), 50);
  // Without enough changes among the fifty dictations, the test would prove nothing.
  EXPECT_GE(changes, 10);
}

TEST_F(Dictation, CancelledAfterItsCommitIsKeptButNotPasted) {
  std::expected<state::DictationOutcome, Refused> answer;
  // The hook runs after the commit and before the keys are sent. Delivery can still be revoked
  // there, but the text is already kept, hence the recovery id and the entry in the history.
  desktop.window.before_keys = [&] { answer = coordinator.retire_job(*coordinator.latest_live()); };
  desktop.dictate();
  EXPECT_EQ(answer->outcome, state::OutcomeText::DeliveryRevokedAfterCommit);
  EXPECT_TRUE(answer->recovery_id);
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_EQ(number("SELECT count(*) FROM history_entry"), 1);
}

TEST_F(Dictation, IsNotPastedWhenTheMicrophoneGaveOut) {
  const auto token = desktop.start();
  ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
  microphone.failed = true;
  // The status only reports the failure; the dictation still has to be interrupted and then
  // finished. Once that is done, a second interrupt has nothing to act on.
  EXPECT_EQ(coordinator.drive_status().failed, *token);
  EXPECT_TRUE(coordinator.interrupt(*token));
  EXPECT_TRUE(coordinator.finish(*token));
  EXPECT_FALSE(coordinator.interrupt(*token));
  ASSERT_TRUE(desktop.is_over());
  // What was heard up to the failure is recognised, but waits to be copied instead of being typed.
  EXPECT_EQ(coordinator.status_now().phase, DictationPhase::Manual);
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_EQ(desktop.stores.results.last_result_view().value()->preview, "hello");
}

// The screen is locked, or the machine sleeps: a locker may be in front.
TEST_F(Dictation, EndsWhenNobodyIsThereAndIsKept) {
  ASSERT_TRUE(desktop.start());
  ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
  // No finish follows: the dictation ends by itself. Unlike a failed microphone, this is no
  // failure and brings no notice.
  microphone.abandoned = true;
  EXPECT_FALSE(coordinator.drive_status().failed);
  ASSERT_TRUE(desktop.is_over());
  EXPECT_THAT(desktop.window.texts(), IsEmpty());
  EXPECT_EQ(desktop.stores.results.last_result_view().value()->preview, "hello");
  EXPECT_THAT(desktop.stores.notices.active(), IsEmpty());
}

TEST_F(Dictation, HasArrivedOnceAPageOfOursTookItsText) {
  // Started without a target window, so the text ends in the Manual phase and can be taken by a
  // page.
  const auto token = coordinator.start({});
  ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
  coordinator.finish(*token);
  ASSERT_TRUE(desktop.reaches(DictationPhase::Manual));
  // The generation fits but the id doesn't, so nothing happens; both have to belong to this
  // dictation.
  coordinator.note_insertion({base::Uuid::random(), token->generation});
  EXPECT_EQ(coordinator.status_now().phase, DictationPhase::Manual);
  coordinator.note_insertion(*token);
  EXPECT_TRUE(shows(IndicatorFeedback::Done));
}

TEST_F(Dictation, LeavesTimeToCopyATextThatFoundNoWindow) {
  const auto token = coordinator.start({});
  ASSERT_TRUE(desktop.reaches(DictationPhase::Speech));
  coordinator.finish(*token);
  ASSERT_TRUE(desktop.reaches(DictationPhase::Manual));
  std::this_thread::sleep_for(1s);  // until the page has found out that it can offer the text
  const auto offered = std::chrono::steady_clock::now();
  // The time to copy counts from this call, not from the arrival of the text a second earlier: at
  // least 4 s have to pass from here. The revision names the view that the page has seen.
  coordinator.prolong_result(coordinator.status_now().revision.value);
  ASSERT_TRUE(desktop.reaches(DictationPhase::Idle));
  EXPECT_GE(std::chrono::steady_clock::now() - offered, 4s);
}

TEST_F(Dictation, SaysWhenTheMicrophoneCantBeOpened) {
  microphone.refusal = recording::RecordingRefusal::Microphone;
  // The start itself succeeds; the refusal comes only when the microphone is opened, and is told
  // by the indicator.
  ASSERT_TRUE(desktop.start());
  EXPECT_TRUE(shows(IndicatorFeedback::Mic));
  EXPECT_TRUE(coordinator.cancellable().value()) << "the cancel key takes the notice away";
  // The first press is used up by the notice. The second finds nothing to take away and isn't
  // absorbed.
  EXPECT_TRUE(coordinator.absorb_cancel_press());
  EXPECT_FALSE(coordinator.absorb_cancel_press());
  EXPECT_FALSE(coordinator.cancellable().value());
  microphone.refusal.reset();
  expect_next_dictation();
}

TEST_F(Dictation, SaysWhenTheProfileCantBeRead) {
  const auto file = folder / profile::ProfileDb::kFileName;
  std::filesystem::copy_file(file, folder / "copy");
  // The bytes are the same, but another file now has the name that the store opened. The start is
  // refused before anything is recorded.
  std::filesystem::rename(folder / "copy", file);
  EXPECT_EQ(desktop.start().error(), Refused::Storage);
  expect_notice(state::NoticeCode::RecordingFailed);
}

TEST_F(Dictation, SaysWhenTheDiskTakesNoRecording) {
  std::filesystem::remove_all(folder / "spool");
  // A plain file has the name of the folder, so no directory can be made below it. The start still
  // succeeds, and the failure comes as a notice.
  std::ofstream(folder / "spool") << "in the way";
  ASSERT_TRUE(desktop.start());
  ASSERT_TRUE(desktop.is_over());
  expect_notice(state::NoticeCode::RecordingFailed);
}

TEST_F(Dictation, SaysWhyThereIsNoText) {
  // The recogniser's own words reach the user as the detail of the notice.
  microphone.hear = [](std::span<const float>) { return std::unexpected("no such language"); };
  const auto token = desktop.dictate();
  const auto notices = desktop.stores.notices.active();
  ASSERT_EQ(notices.size(), 1);
  EXPECT_EQ(notices[0].code, state::NoticeCode::TranscriptionFailed);
  EXPECT_EQ(notices[0].detail, "no such language");
  EXPECT_EQ(notices[0].token->id, token.id);

  microphone.hear = [](std::span<const float>) { return "hello"; };
  // A dictation that succeeds takes the notice of the failed one away.
  desktop.dictate();
  EXPECT_TRUE(desktop.stores.notices.active().empty()) << "that is over";
}

TEST_F(Dictation, SurvivesQuickPresses) {
  // Asks for the status every 4 ms beside the presses, so both reach the coordinator at once.
  std::jthread publisher([&](std::stop_token stop) {
    while (!stop.stop_requested()) {
      coordinator.drive_status();
      std::this_thread::sleep_for(4ms);
    }
  });
  press_at_random(coordinator, [&] { (void)desktop.start(); });
  // However the presses fell, everything has to come to an end, with no recording left held in the
  // ledger.
  ASSERT_TRUE(desktop.is_over());
  EXPECT_FALSE(microphone.was_shared);
  EXPECT_EQ(number("SELECT count(*) FROM job_ledger WHERE state = 'held'"), 0);
  expect_next_dictation();
}

}  // namespace
}  // namespace quillvox::job
