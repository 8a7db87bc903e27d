/*
 * Pastes text into a small target program on a real X server and follows the steps of
 * GuardedPaste. It saves the user's clipboard, asks the journal to reserve the attempt, sends text
 * and keys from within dispatch, reports the outcome, and puts the old content back once the text
 * was taken. The journal of the fixture notes what lies on the clipboard at these calls and can
 * refuse or interfere. finish() waits for work that goes on after paste() has returned.
 */
#include "dictation/delivery/guarded_paste.h"

#include <gmock/gmock.h>

#include "base/random.h"
#include "target_program.h"

namespace quillvox::delivery {
namespace {

using desktop::ClipboardContent;
using desktop::passing_text;
using namespace std::chrono_literals;
using testing::ElementsAre;

// An ordinary copy in one form, which gets a backup on disk. What passing_text() makes is kept off
// the disk, as the test with the secret shows.
ClipboardContent copied_text(std::string_view text) {
  return {{"UTF8_STRING", "UTF8_STRING", 8, base::secret_copy(base::as_bytes(text))}};
}

base::Sealer new_sealer() {
  base::SecretBytes key(32);
  base::fill_random(key);
  return base::Sealer(key);
}

class GuardedPasteTest : public testing::Test {
 protected:
  // Stands in for the ledger and looks at the world at each of its calls.
  struct Journal : PasteJournal {
    explicit Journal(GuardedPasteTest& the_test) : test(the_test) {}

    // Looks for the backup at once, which proves that it was written before permission was asked.
    std::expected<void, PasteFailure> reserve(const PasteAttempt& attempt) override {
      note("reserve");
      auto key = BackupKey{attempt.attempt_id, attempt.backup_id};
      backup_was_there = test.backups->read(key).has_value();
      if (refuse_reservation) return std::unexpected(PasteFailure::Busy);
      return {};
    }
    // before_keys is the last moment at which a test can change something before the text and keys
    // go out. What send() returns is dropped here, since the tests read the result from settle().
    std::expected<void, PasteFailure> dispatch(const PasteAttempt&,
                                               const std::function<bool()>& send) override {
      note("dispatch");
      if (before_keys) before_keys();
      send();
      return {};
    }
    // Reads no clipboard, so its entry in the list is the bare word.
    void settle(const PasteAttempt&, const PasteOutcome& how) override {
      calls.push_back("settle");
      outcome = how;
    }
    bool restored(const PasteAttempt&) override {
      note("restored");
      return true;
    }

    // The text is read through the connection of the user, so it is what another program would get
    // at this moment.
    void note(std::string call) {
      calls.push_back(call + " with \"" + test.clipboard_text() + "\" on the clipboard");
    }

    GuardedPasteTest& test;
    std::vector<std::string> calls;
    PasteOutcome outcome;
    bool backup_was_there = false, refuse_reservation = false;
    std::function<void()> before_keys;
  };

  GuardedPasteTest() { user_copies(copied_text("mine")); }
  ~GuardedPasteTest() override {
    // Must come before the folder is removed, and also before the journal and the clipboards go.
    guarded.reset();  // it may still be removing a backup
    std::filesystem::remove_all(folder);
  }

  void user_copies(ClipboardContent content) {
    auto shared = std::make_shared<const ClipboardContent>(std::move(content));
    ASSERT_TRUE(user->replace(user->stamp().value(), shared));
  }

  std::string clipboard_text() {
    auto text = user->read("UTF8_STRING");
    return text ? std::string(base::as_text(text->bytes)) : "";
  }

  // Aims at the window in front, so a test has to open its target program first.
  PasteResult paste(std::string_view text) {
    auto watch = observer->observe(observer->window_in_front().value());
    watch->claim_delivery();
    return guarded->paste({watch, text, journal, backups});
  }

  // The landing becomes known after paste() has returned, so this waits until it is no longer
  // open.
  static PasteLanding landing(const PasteResult& result) {
    eventually([&] { return result.landing->value() != PasteLanding::Waiting; });
    return result.landing->value();
  }

  bool backups_left() const { return !std::filesystem::is_empty(folder / "clipboard-recovery"); }

  std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("guarded-paste-" + base::Uuid::random().hex());
  // Creates the folder as a step of member initialisation, since the backups declared next open
  // it.
  std::filesystem::path made = base::make_private_folders(folder).value();
  std::shared_ptr<const ClipboardBackups> backups = std::make_shared<const ClipboardBackups>(
      ClipboardBackups::open(folder, base::Uuid::random(), new_sealer()).value());
  std::unique_ptr<desktop::Clipboard> user = desktop::Clipboard::open().value();
  std::unique_ptr<desktop::Clipboard> ours = desktop::Clipboard::open().value();
  std::unique_ptr<keys::KeySender> keys = keys::plain_key_sender().value();
  base::Watch<desktop::SessionState> session;
  std::unique_ptr<TargetObserver> observer = TargetObserver::start(session).value();
  std::shared_ptr<Journal> journal = std::make_shared<Journal>(*this);
  // Holds references to the clipboard, the key sender and the observer, so it is declared after
  // them.
  std::unique_ptr<GuardedPaste> guarded = std::make_unique<GuardedPaste>(*ours, *keys, *observer);
};

TEST_F(GuardedPasteTest, EveryStepIsOnRecordBeforeItHappens) {
  TargetProgram target;
  auto result = paste("dictated");
  ASSERT_TRUE(result.sent);
  EXPECT_EQ(landing(result), PasteLanding::Landed);
  guarded->finish();

  EXPECT_THAT(target.pasted.value(), ElementsAre("dictated"));
  EXPECT_TRUE(journal->backup_was_there);
  // "mine" is still there at dispatch: the dictated text goes onto the clipboard within send(),
  // after the journal has agreed. At "restored" the old content is back.
  EXPECT_THAT(journal->calls, ElementsAre("reserve with \"mine\" on the clipboard",
                                          "dispatch with \"mine\" on the clipboard", "settle",
                                          "restored with \"mine\" on the clipboard"));
  EXPECT_EQ(journal->outcome, (PasteOutcome{PasteOutcome::Kind::InputReported, 4}));
  EXPECT_FALSE(backups_left());
}

TEST_F(GuardedPasteTest, NothingHappensWithoutTheLedgersConsent) {
  TargetProgram target;
  journal->refuse_reservation = true;
  EXPECT_FALSE(paste("dictated").sent);
  // The single call is the reservation. The backup written for it is removed again.
  EXPECT_EQ(journal->calls.size(), 1u);
  EXPECT_EQ(clipboard_text(), "mine");
  EXPECT_FALSE(backups_left());
  EXPECT_TRUE(target.pasted.value().empty());
}

TEST_F(GuardedPasteTest, ATargetLeftAtTheLastMomentGetsNothing) {
  TargetProgram target;
  std::optional<TargetProgram> other;
  // A second program comes to the front after the target was chosen. Neither the keys nor the text
  // may reach it.
  journal->before_keys = [&] { other.emplace(); };
  EXPECT_FALSE(paste("dictated").sent);
  EXPECT_EQ(journal->outcome.kind, PasteOutcome::Kind::TargetChanged);
  EXPECT_EQ(clipboard_text(), "mine");
  EXPECT_TRUE(other->pasted.value().empty());
}

TEST_F(GuardedPasteTest, ACopyMadeAtTheLastMomentStays) {
  TargetProgram target;
  // The user's copy is newer than what was saved. Putting the text on top would lose it, so the
  // paste gives up and leaves the clipboard alone.
  journal->before_keys = [&] { user_copies(passing_text("newer")); };
  EXPECT_FALSE(paste("dictated").sent);
  EXPECT_EQ(journal->outcome.kind, PasteOutcome::Kind::ClipboardUnavailable);
  EXPECT_EQ(clipboard_text(), "newer");
  EXPECT_TRUE(target.pasted.value().empty());
}

TEST_F(GuardedPasteTest, ATextThatNobodyTakesStaysOnTheClipboard) {
  // The handler does nothing on paste, so the keys are sent but nobody reads the clipboard.
  TargetProgram target([] {});  // a terminal, say
  auto result = paste("dictated");
  ASSERT_TRUE(result.sent);
  EXPECT_EQ(landing(result), PasteLanding::Unseen);
  // The text is left there for the user to paste by hand. The backup has to stay as long, since
  // "mine" has not been put back.
  EXPECT_EQ(clipboard_text(), "dictated");
  EXPECT_TRUE(backups_left());

  user_copies(copied_text("newer"));
  EXPECT_TRUE(eventually([&] { return !backups_left(); })) << "nobody needs the old copy any more";
  EXPECT_EQ(clipboard_text(), "newer");
}

TEST_F(GuardedPasteTest, TheUserMayWantTheirOldCopyInItsPlace) {
  // No value means that there was nothing to return. After the unseen paste the answer is Done,
  // and a second request finds nothing again.
  EXPECT_FALSE(guarded->return_clipboard()) << "no text stands there";
  TargetProgram target([] {});
  EXPECT_EQ(landing(paste("dictated")), PasteLanding::Unseen);
  EXPECT_EQ(guarded->return_clipboard(), BackupReturn::Done);
  EXPECT_EQ(clipboard_text(), "mine");
  EXPECT_FALSE(backups_left());
  EXPECT_FALSE(guarded->return_clipboard());
}

// Password managers say so of what they copy.
TEST_F(GuardedPasteTest, ASecretComesBackAndIsNeverOnTheDisk) {
  user_copies(passing_text("secret"));
  TargetProgram target;
  EXPECT_EQ(landing(paste("dictated")), PasteLanding::Landed);
  // The secret was not on disk at the reservation, but it still comes back below, so it was kept
  // in memory.
  EXPECT_FALSE(journal->backup_was_there);
  guarded->finish();
  EXPECT_EQ(clipboard_text(), "secret");
}

TEST_F(GuardedPasteTest, ADictationThatTheUserCopiesStaysOnTheClipboard) {
  TargetProgram target;
  const auto result = paste("dictated");
  EXPECT_EQ(landing(result), PasteLanding::Landed);
  // Puts time between the paste and the copy, so that it counts as the user's own. A copy right
  // after the paste is treated differently, as the test with the editor shows.
  std::this_thread::sleep_for(std::chrono::milliseconds(400));
  target.copy("dictated");  // all of the field, say
  guarded->finish();
  EXPECT_EQ(clipboard_text(), "dictated");
  EXPECT_FALSE(backups_left());
}

// People type on while their words are recognised.
TEST_F(GuardedPasteTest, AKeyPressedAtTheLastMomentIsWaitedFor) {
  constexpr std::uint8_t kShift = 50;
  const auto hold_shift = [&](bool down) { keys->send(std::array{keys::KeyStroke{kShift, down}}); };
  TargetProgram target;
  std::jthread hand;
  journal->before_keys = [&] {
    // Shift is pressed once, even if dispatch is called again while the thread holds it.
    if (hand.joinable()) return;
    hold_shift(true);
    hand = std::jthread([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      hold_shift(false);
    });
  };
  auto result = paste("dictated");
  ASSERT_TRUE(result.sent);
  EXPECT_EQ(landing(result), PasteLanding::Landed);
  EXPECT_THAT(target.pasted.value(), ElementsAre("dictated"));

  // This time nobody lets go while paste() runs. It has to give up within two seconds and leave
  // "mine" on the clipboard.
  journal->before_keys = [&] { hold_shift(true); };
  const auto began = std::chrono::steady_clock::now();
  result = paste("again");
  // Released before the checks, because the server would keep the key down for whatever runs next.
  hold_shift(false);
  EXPECT_EQ(result.diagnostic, PasteDiagnostic::KeysDown);
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(2));
  EXPECT_EQ(clipboard_text(), "mine");
}

// Such an editor makes the text its own copy right after it was pasted.
TEST_F(GuardedPasteTest, AnEditorThatCopiesWhatWasPastedDoesNotKeepTheClipboard) {
  for (bool ends_early : {false, true}) {
    auto editor = desktop::Clipboard::open().value();
    // The target answers a paste by copying the same text under its own name. The clipboard then
    // has a new owner, yet this is not a copy that the user made.
    TargetProgram target([&] {
      auto text = editor->read("UTF8_STRING");
      auto copy =
          std::make_shared<const ClipboardContent>(passing_text(base::as_text(text->bytes)));
      editor->replace(editor->stamp().value(), copy);
    });
    auto result = paste("dictated");
    EXPECT_EQ(landing(result), PasteLanding::Landed);
    if (ends_early) {
      // The target goes first, since its handler uses the editor. Afterwards the clipboard is
      // empty, and "mine" has to return in that case too.
      target.close();
      editor.reset();  // what it copied is gone with it
    }
    EXPECT_TRUE(eventually([&] { return clipboard_text() == "mine"; }));
  }
}

TEST_F(GuardedPasteTest, TwoTextsInARowBothArrive) {
  TargetProgram target;
  ASSERT_TRUE(paste("one").sent);
  // Starts without waiting for the first text to land. "one" must not be saved as the user's copy,
  // or it would come back at the end in place of "mine".
  ASSERT_TRUE(paste("two").sent);
  guarded->finish();
  EXPECT_THAT(target.pasted.value(), ElementsAre("one", "two"));
  EXPECT_EQ(clipboard_text(), "mine");
  EXPECT_FALSE(backups_left());
}

TEST_F(GuardedPasteTest, TheUsersCopyComesBackAfterATextThatNobodyTook) {
  {
    // The block closes the terminal, so the next target can be in front. It leaves "one" on the
    // clipboard, with "mine" in its backup.
    TargetProgram terminal([] {});
    EXPECT_EQ(landing(paste("one")), PasteLanding::Unseen);
  }
  TargetProgram target;
  EXPECT_EQ(landing(paste("two")), PasteLanding::Landed);
  guarded->finish();
  EXPECT_THAT(target.pasted.value(), ElementsAre("two"));
  EXPECT_EQ(clipboard_text(), "mine");
  EXPECT_FALSE(backups_left());
}

TEST_F(GuardedPasteTest, RefusesWhatNoProgramCanPaste) {
  TargetProgram target;
  using namespace std::string_view_literals;
  // The sv suffix keeps the zero byte: the second text has three characters, where a plain C
  // string would end after "a".
  for (auto text : {""sv, "a\0b"sv}) {
    auto result = paste(text);
    EXPECT_FALSE(result.sent);
    EXPECT_EQ(result.diagnostic, PasteDiagnostic::OutgoingInvalid);
  }
  EXPECT_EQ(clipboard_text(), "mine");
}

TEST(PasteOptions, TheUsualWayPausesOnlyIfTheUserWantsIt) {
  settings::AppSettings settings;
  EXPECT_EQ(PasteOptions::from(settings).delay_before, 0ms);
  settings.paste_delay_ms = 250;
  EXPECT_EQ(PasteOptions::from(settings).delay_before, 250ms);
  EXPECT_EQ(PasteOptions::from(settings).delay_after, 0ms);
  // The braces set all other settings back to their defaults. The largest possible delay is cut to
  // ten seconds, and this paste method also waits afterwards, which the default one does not.
  settings = {.paste_method = settings::PasteMethod::ShiftInsert, .paste_delay_ms = ~0ull};
  EXPECT_EQ(PasteOptions::from(settings).delay_before, 10s);
  EXPECT_EQ(PasteOptions::from(settings).delay_after, 60ms);
}

}  // namespace
}  // namespace quillvox::delivery
