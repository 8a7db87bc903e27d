/*
 * Checks what can be done with a dictation that was left unfinished: list it, hear it again, throw
 * it away, and have its files cleaned up. Most tests begin with a recording whose recogniser
 * failed, which the fixture makes with a real coordinator and real stores. They then take an entry
 * from Recovery::list and pass its id and revision to preview or discard. The rest set up their
 * own state: an edit written straight to disk, a program that ends while someone speaks, and an
 * entry built by hand for its JSON. Clean-up goes on after a call has returned, so its results are
 * waited for.
 */
#include "dictation/job/recovery.h"

#include <gmock/gmock.h>

#include "scripted_desktop.h"

namespace quillvox::job {
namespace {

using base::Uuid;
using testing::ElementsAre;
using testing::IsEmpty;

class Unfinished : public testing::Test {
 protected:
  void SetUp() override {
    desktop.microphone.sound = {{4, recordings::SampleTag::Speech}};
    // The recogniser fails rather than hearing nothing, so the recording is kept. After the
    // dictation is over it is replaced by one that works, for the previews.
    desktop.microphone.hear = [](std::span<const float>) { return std::unexpected("no engine"); };
    desktop.dictate();
    desktop.microphone.hear = [](std::span<const float>) { return "hello"; };
  }

  profile::TemporaryFolder folder;
  ScriptedDesktop desktop{folder.path()};
  StoredSpeech speech{desktop.microphone, desktop.coordinator};
  // Declared after the desktop and the speech it is made from, so it is destroyed before them.
  Recovery recovery = recovery_of(desktop, speech);
};

TEST_F(Unfinished, CanBeHeardAgainAndThrownAway) {
  EXPECT_EQ(desktop.coordinator.status_now().phase, state::DictationPhase::Retained);
  const auto list = recovery.list();
  ASSERT_EQ(list->entries.size(), 1);
  const RecoveryEntry& entry = list->entries[0];
  // The fixture's sound lasts 4 seconds, and all of it must be on disk.
  EXPECT_EQ(entry.coverage->committed_end.value, 4 * recordings::kSampleRate);
  EXPECT_FALSE(entry.no_words);
  EXPECT_THAT(entry.actions, ElementsAre(RecoveryAction::Preview, RecoveryAction::Discard));
  EXPECT_EQ(recovery.preview(entry.id, entry.revision.value), "hello");
  // A preview gives the text and leaves the list's revision as it was, so the entry can still be
  // discarded with the revision read before.
  EXPECT_EQ(recovery.list()->pending_revision, list->pending_revision) << "nothing is stored";

  // A revision that isn't the entry's own is refused without touching it: the next line still
  // succeeds with the right one.
  EXPECT_EQ(recovery.discard(entry.id, entry.revision.value + 1).error(), Refused::Superseded);
  EXPECT_TRUE(recovery.discard(entry.id, entry.revision.value));
  EXPECT_THAT(recovery.list()->entries, IsEmpty());
  EXPECT_GT(recovery.list()->pending_revision, list->pending_revision);
  EXPECT_TRUE(eventually(
      [&] { return desktop.stores.number("SELECT count(*) FROM capture_cleanup") == 0; }));
}

TEST_F(Unfinished, GivesWayToADictation) {
  const auto entry = recovery.list()->entries.at(0);
  desktop.microphone.hear = [&](std::span<const float>) {
    // This runs inside the preview, so the dictation begins while the old recording is being
    // heard. The new dictation is heard by the same function, and the check keeps it from starting
    // another while one is live.
    if (!desktop.coordinator.latest_live()) (void)desktop.start();
    return "hello";
  };
  // The recogniser did answer "hello", but the preview must give that up because a dictation has
  // come in between.
  EXPECT_EQ(recovery.preview(entry.id, entry.revision.value).error(), Refused::OwnedEffectBusy);
}

TEST_F(Unfinished, DoesNotHoldUpTheProgramsEnd) {
  const auto entry = recovery.list()->entries.at(0);
  desktop.microphone.hear = [&](std::span<const float>) {
    // Ends the stored speech from within its own recognition. The preview must then come back with
    // a refusal although a text was heard.
    speech.end();
    return "hello";
  };
  EXPECT_EQ(recovery.preview(entry.id, entry.revision.value).error(), Refused::OwnedEffectBusy);
}

TEST_F(Unfinished, WithoutWordsHasNoPreview) {
  const auto entry = recovery.list()->entries.at(0);
  // A text of nothing but blanks counts as no words, so the answer is a refusal and not an empty
  // preview.
  desktop.microphone.hear = [](std::span<const float>) { return " "; };
  EXPECT_EQ(recovery.preview(entry.id, entry.revision.value).error(), Refused::Unavailable);
}

TEST_F(Unfinished, IsNeverThrownAwayUnasked) {
  const auto recordings = folder / "spool" / "capture-checkpoints";
  for (const auto& file : std::filesystem::recursive_directory_iterator(recordings)) {
    // Cuts each file to half its length, so the recording is still found but can't be read as it
    // was written.
    if (file.is_regular_file()) std::filesystem::resize_file(file, file.file_size() / 2);
  }
  const auto list = recovery.list();
  ASSERT_EQ(list->entries.size(), 1) << "a damaged recording, too";
  // Preview is no longer offered, but the entry stays until the user discards it.
  EXPECT_THAT(list->entries[0].actions, ElementsAre(RecoveryAction::Discard));
  EXPECT_TRUE(recovery.discard(list->entries[0].id, list->entries[0].revision.value));
}

// The text was recognised, and then the profile couldn't be written for a while.
TEST_F(Unfinished, ATextThatWaitsCanBeThrownAway) {
  (void)recovery.discard(recovery.list()->entries.at(0).id,
                         recovery.list()->entries.at(0).revision.value);
  // Goes through the desktop's own store, so the change holds for the coordinator's next write.
  const auto change_profile = [&](std::string_view sql) {
    (void)desktop.stores.store->write([&](Sqlite& db) { db.run(sql); });
  };
  // From now on each insert into result_entry fails. The dictation must come to its end all the
  // same, or dictate() would throw, and its text has to wait elsewhere.
  change_profile(
      "CREATE TRIGGER full BEFORE INSERT ON result_entry BEGIN SELECT RAISE(ABORT, 'full'); END");
  desktop.dictate();
  change_profile("DROP TRIGGER full");

  const auto entries = recovery.list()->entries;
  ASSERT_EQ(entries.size(), 1);
  EXPECT_EQ(entries[0].state, RecoveryState::Committed);
  // This entry already has its text. Hearing it again is refused, while discarding it is allowed.
  EXPECT_EQ(recovery.preview(entries[0].id, entries[0].revision.value).error(),
            Refused::AccessDenied);
  EXPECT_TRUE(recovery.discard(entries[0].id, entries[0].revision.value));
  EXPECT_THAT(recovery.list()->entries, IsEmpty());
  EXPECT_TRUE(
      std::filesystem::is_empty(folder / "results" / desktop.stores.store->profile_id().text()));
  EXPECT_TRUE(eventually(
      [&] { return desktop.stores.number("SELECT count(*) FROM capture_cleanup") == 0; }));
}

// Nothing can start one yet, but what other versions have left must go.
TEST(SpokenEdit, LeavesNothingOnDiskWhenItEnds) {
  profile::TemporaryFolder folder;
  ScriptedDesktop desktop(folder.path());
  profile::AccessStore& store = *desktop.stores.store;
  const auto who = store.current_session()->identity;
  const std::string text = "the sentence to change";
  const texts::TextSealer sealer(profile::user_key(), {}, {});
  const recordings::SelectedText selected{text, sealer};
  // The length and the hash are taken from the very text that is handed over as `selected`, so the
  // record and the stored selection agree.
  const recordings::JobRecord edit{
      .identity = {{who.account, who.install}, Uuid::random(), {Uuid::random(), 1}},
      .selection = recordings::SelectionContext{.source_id = Uuid::random(),
                                                .length = text.size(),
                                                .sha256 = base::sha256(base::as_bytes(text))}};
  const Uuid& operation = edit.identity.dictation.id;
  const auto owner = [&](const auto&, bool) {
    return std::expected<recordings::JobRecord, recordings::RecordingError>(edit);
  };
  // Starts the recording directly in the spool, without the coordinator. The ledger therefore
  // knows nothing of it until the row below is written.
  ASSERT_TRUE(recordings::start_recording(folder / "spool", edit, owner, &selected));
  (void)store.write([&](Sqlite& db) {
    db.run(
        "INSERT INTO job_ledger (operation_id, account_id, install_id, intent_id, recovery_id, "
        "generation, capture_kind, capture_style, state) "
        "VALUES (?, ?, ?, ?, randomblob(16), ?, 'voice_edit', 'hold', 'held')",
        operation, who.account, who.install, edit.identity.holder_id, base::counter_blob(1));
    // With this the job counts as given up, and its recording and selection are left for the
    // clean-up.
    db.run("UPDATE job_ledger SET disposition = 'discarded' WHERE operation_id = ?", operation);
  });
  desktop.dictate();  // wakes the clean-up
  EXPECT_TRUE(eventually([&] {
    // Opens the spool afresh and read-only at each try, so the test looks at what is on disk and
    // changes nothing. The two counts are added: one capture and one selection left would give 2,
    // and only 0 will do.
    auto files = Sqlite::open(folder / "spool" / "recording-spool.sqlite3", Sqlite::Mode::ReadOnly);
    auto row = files.prepare(
        "SELECT (SELECT count(*) FROM capture) + (SELECT count(*) FROM protected_selection)");
    return row.step() && row.integer(0) == 0;
  }));
  // Not waited for: once the rows are gone, the folder must be gone too.
  EXPECT_FALSE(std::filesystem::exists(folder / "spool/capture-checkpoints" / operation.text()));
}

TEST(UnfinishedAtTheEnd, IsWhatTheUserWantedToKeep) {
  for (const bool is_cancelled : {false, true}) {
    SCOPED_TRACE(is_cancelled);
    profile::TemporaryFolder folder;
    {
      ScriptedDesktop desktop(folder.path());
      ASSERT_TRUE(desktop.start());
      // Waits for speech, so that there is something worth keeping when the end begins.
      ASSERT_TRUE(desktop.reaches(state::DictationPhase::Speech));
      if (is_cancelled) desktop.coordinator.cancel_latest();
      desktop.coordinator.begin_exit();
      ASSERT_TRUE(desktop.is_over());
      // Once the end has begun, no new dictation may start.
      EXPECT_EQ(desktop.start().error(), Refused::CoordinationRequired);
      EXPECT_EQ(desktop.microphone.submitted, 0) << "nothing waits for the recogniser";
    }
    // The first desktop is gone by now, so this one opens the folder as the next start of the
    // program would.
    ScriptedDesktop desktop(folder.path());
    StoredSpeech speech(desktop.microphone, desktop.coordinator);
    Recovery recovery = recovery_of(desktop, speech);
    // Ending the program keeps the recording (1 entry), but a cancellation before that still holds
    // (0 entries).
    EXPECT_EQ(recovery.list()->entries.size(), is_cancelled ? 0 : 1);
  }
}

TEST(RecoveryEntry, HasTheFormThatThePagesRead) {
  const RecoveryEntry entry{
      .id = *base::Uuid::parse("00000000-0000-4000-8000-000000000001"),
      .revision = {3},
      .operation_id = *base::Uuid::parse("00000000-0000-4000-8000-000000000002"),
      .coverage = AudioCoverage{.committed_end = {16000},
                                .gaps = {MissingIntervalView{{5}, {6}}, UnlocatedView{{7}, 48000},
                                         UnknownTailView{}}},
      .actions = {RecoveryAction::Preview, RecoveryAction::Discard}};
  // The whole string is compared, so the order of the fields counts too. Revisions and sample
  // counts are written as strings and deviceRate as a number. The kinds and the state aren't set
  // above; they come from the entry's defaults.
  EXPECT_EQ(records::to_json(entry),
            R"({"id":"00000000-0000-4000-8000-000000000001","revision":"3",)"
            R"("operationId":"00000000-0000-4000-8000-000000000002","operationKind":"dictation",)"
            R"("kind":"audio","coverage":{"committedEnd":"16000","gaps":[)"
            R"({"kind":"missing_interval","start":"5","end":"6"},)"
            R"({"kind":"unlocated","droppedFrames":"7","deviceRate":48000},)"
            R"({"kind":"unknown_tail"}]},"state":"audio_available",)"
            R"("actions":["preview","discard"]})");
}

}  // namespace
}  // namespace quillvox::job
