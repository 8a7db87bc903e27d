// What the user makes of a text afterwards: corrections, their undoing, and files.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <random>
#include <thread>

#include "history_fixture.h"

namespace quillvox::history {
namespace {

using results::NewText;
using results::Undo;
using results::WorkingCopy;

class Edits : public testing::Test {
 protected:
  // Declared before the session, so that the folder is there first and goes last.
  profile::TemporaryFolder folder;
  Session run{folder.path()};
};

TEST_F(Edits, ACorrectionHoldsEverywhereAndCanBeTakenBackOnce) {
  const Uuid id = run.dictate("we met in the pare", "We met in the pare.");
  EXPECT_EQ(run.found("pare"), "We met in the pare.");
  const auto corrected = run.history.edit({{id, 1}, NewText{"We met in the park."}});
  ASSERT_TRUE(corrected && corrected->undo);
  EXPECT_EQ(run.found("park"), "We met in the park.");
  EXPECT_EQ(run.text({id, 2}, ResultVariant::Ready), "We met in the park.");
  EXPECT_EQ(run.text({id, 2}, ResultVariant::Original), "we met in the pare");
  // A second session has to read the text from the folder, so the correction cannot merely sit in
  // the memory of the first.
  EXPECT_EQ(Session(folder.path()).found("park"), "We met in the park.") << "after a restart";

  const Undo undo{corrected->undo->token};
  // The revision is checked before the token. An unknown token at the current revision is invalid
  // and changes nothing; the right one then leads from revision 2 to 3. Used again, it is stale at
  // revision 2 and, being spent, invalid at 3.
  EXPECT_EQ(run.edit({{id, 2}, Undo{Uuid::random()}}), "invalid_undo");
  EXPECT_EQ(run.edit({{id, 2}, undo}), "We met in the pare.");
  EXPECT_EQ(run.found("park"), "");
  EXPECT_EQ(run.edit({{id, 2}, undo}), "stale_revision");
  EXPECT_EQ(run.edit({{id, 3}, undo}), "invalid_undo");
  EXPECT_EQ(run.files(), run.named_files());
}

TEST_F(Edits, ATextThatWasNeverPreparedCanBeEditedToo) {
  const Uuid kept = run.dictate("as it was spoken");
  const auto corrected = run.history.edit({{kept, 1}, NewText{"As it was meant."}});
  ASSERT_TRUE(corrected);
  EXPECT_EQ(run.edit({{kept, 2}, Undo{corrected->undo->token}}), "as it was spoken");

  // Published without the history's callback, so there is a result but no entry.
  const Uuid last = operation_of(run.program.dictate("not in the history").original);
  // A working copy gives a result that has only its recognised text a ready text with the same
  // words, as revision 2. Asking again changes nothing, so the revision stays.
  const auto copy = run.history.edit({{last, 1}, WorkingCopy{}});
  ASSERT_TRUE(copy);
  EXPECT_TRUE(copy->has_ready);
  EXPECT_EQ(run.text({last, 2}, ResultVariant::Ready), "not in the history");
  EXPECT_EQ(run.history.edit({{last, 2}, WorkingCopy{}})->revision.value, 2u) << "it has one";

  // Blanks alone, the no-break space included, are no text, and neither is anything with a zero
  // byte; the length 3 keeps the string from ending at that byte.
  for (const std::string& text : {std::string(" \u00A0\n"), std::string("a\0b", 3)}) {
    EXPECT_EQ(run.edit({{kept, 3}, NewText{text}}), "invalid_clipboard_text");
  }
}

TEST_F(Edits, OfTwoAtOnceOneWins) {
  const Uuid id = run.dictate("draft");
  // One of the two edits succeeds in each round, so the revision grows by exactly one and the
  // loop's counter stays in step with it.
  for (std::uint64_t revision = 1; revision <= 20; ++revision) {
    std::string outcomes[2];
    {
      // The thread is joined at the end of the inner block, before the outcomes are compared.
      std::jthread other([&] { outcomes[0] = run.edit({{id, revision}, NewText{"mine"}}); });
      outcomes[1] = run.edit({{id, revision}, NewText{"yours"}});
    }
    EXPECT_EQ(std::ranges::count(outcomes, "stale_revision"), 1);
    EXPECT_EQ(run.files(), run.named_files()) << "the other one left no file";
  }
}

TEST_F(Edits, AFileStaysAsItWasWhenItsTextChangesMeanwhile) {
  const std::string text(8 << 20, 'a');  // takes a while to write
  const Uuid id = operation_of(run.program.dictate(text).original);
  const auto saved = folder / "saved";
  std::filesystem::create_directory(saved);
  const auto save = [&](std::uint64_t revision, ResultVariant variant) {
    const auto done = run.program.results.export_text({id, revision}, variant, saved / "text");
    return std::string(done ? "saved" : result_error_code(done.error()));
  };
  const auto files = [&] { return std::distance(std::filesystem::directory_iterator(saved), {}); };
  const auto content = [&] {
    std::ifstream file(saved / "text");
    return std::string(std::istreambuf_iterator(file), {});
  };
  EXPECT_EQ(save(1, ResultVariant::Ready), "invalid_variant");
  EXPECT_EQ(files(), 0);
  EXPECT_EQ(save(1, ResultVariant::Original), "saved");
  // Compared outside the macro, because a failing EXPECT_EQ would try to print both texts of 8
  // MiB.
  EXPECT_TRUE(content() == text);

  std::string outcome;
  // Each round puts the other text in place and starts an export. A second file in the folder is
  // the sign that writing has begun, and then the revision is changed underneath it.
  do {  // until the text changes while the file is written
    std::ofstream(saved / "text") << "another file";
    std::atomic<bool> is_over = false;
    std::jthread saving([&] {
      outcome = save(1, ResultVariant::Original);
      is_over = true;
    });
    while (files() < 2 && !is_over) std::this_thread::yield();
    // Leaving the block joins the thread first, so outcome is set when the loop's condition reads
    // it.
    if (is_over) continue;
    (void)run.program.store->write([&](base::Sqlite& db) {
      db.run("UPDATE result_entry SET revision = ? WHERE operation_id = ?", base::counter_blob(2),
             id);
    });
  } while (outcome == "saved");
  EXPECT_EQ(outcome, "stale_revision");
  EXPECT_EQ(content(), "another file");
  EXPECT_EQ(files(), 1);
}

// Each text is the last one that was saved or the one being saved, and no file is left over.
TEST(KilledEdits, LeaveAWholeText) {
  profile::TemporaryFolder folder;
  // One letter 5000 times over: a text cut short or mixed from two neighbours matches neither.
  const auto text_number = [](int number) { return std::string(5000, char('a' + number % 26)); };
  // This session is closed at the end of the line, as an open SQLite database must not be carried
  // across fork().
  const Uuid id = Session(folder.path()).dictate(text_number(0));
  std::mt19937 random(std::random_device{}());
  int saved = 0;
  while (saved < 200) {
    int progress[2];
    ASSERT_EQ(pipe(progress), 0);
    const pid_t program = fork();
    if (program == 0) {
      Session run(folder.path());
      std::uint64_t revision = run.program.results.view(id)->revision.value;
      for (int next = saved + 1;; ++next) {
        if (!run.history.edit({{id, revision++}, NewText{text_number(next)}})) std::_Exit(1);
        // The byte is sent after the edit has returned, so the parent counts no text that was not
        // saved.
        if (write(progress[1], "", 1) != 1) std::_Exit(1);
      }
    }
    // While the parent held its own writing end open, the reads below would never meet the end of
    // the pipe.
    close(progress[1]);
    char one;
    // Waits for the first edit, so that the kill hits the editing and not the start of the
    // program.
    ASSERT_EQ(read(progress[0], &one, 1), 1);
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 40'000));
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    // The byte read above stands for the first edit, hence the step before the loop; each further
    // byte adds one.
    for (++saved; read(progress[0], &one, 1) == 1;) ++saved;
    close(progress[0]);

    Session run(folder.path());
    // The killed program may have left files that no row names, so they are cleared before the
    // last check demands that files and rows agree.
    run.program.results.remove_unnamed_texts();
    run.program.results.retire_texts();
    const auto revision = run.program.results.view(id)->revision.value;
    const std::string text = run.text({id, revision}, ResultVariant::Ready);
    // The child can die between an edit and its byte. After 12 bytes the text may therefore be
    // number 12 or 13, but no other.
    if (text == text_number(saved + 1)) ++saved;
    ASSERT_EQ(text, text_number(saved));
    // The search must know the same text as the result: the first nine letters find it by the
    // beginning of its one long word.
    ASSERT_EQ(run.found(text.substr(0, 9)), text.substr(0, results::kPreviewLength));
    ASSERT_EQ(run.files(), run.named_files());
  }
}

}  // namespace
}  // namespace quillvox::history
