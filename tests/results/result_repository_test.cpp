/*
 * Publishes dictations and checks which rows and text files exist afterwards, and what can be read
 * through the repository. A result holds its text as the last of its session, for recovery, or
 * through a reader's pin; retire_texts() removes what has lost its hold, and
 * remove_unnamed_texts() removes files that no row mentions. Refused publications must leave no
 * rows behind. The remaining cases cover the limits of previews and windows, which may not cut a
 * character, and texts whose descriptor or database doesn't fit.
 */
#include "dictation/results/result_repository.h"

#include "results_fixture.h"

namespace quillvox::results {
namespace {

using state::ResultVariant;
using enum ResultError::Kind;

class Results : public testing::Test {
 protected:
  // Declared before program, so the folder is made first and removed last, after the store in it
  // is closed.
  profile::TemporaryFolder folder;
  Program program{folder.path()};
};

// Puts text and error code into one string, so a single comparison covers both outcomes.
std::string text_of(const std::expected<base::SecretBytes, ResultError>& text) {
  return text ? std::string(base::as_text(*text)) : std::string(result_error_code(text.error()));
}

TEST_F(Results, OnlyTheLastOfASessionStays) {
  const auto first = program.dictate("one");
  const auto second = program.dictate("two", "Two.");
  EXPECT_EQ(program.number("SELECT count(*) FROM result_session_last"), 1);
  EXPECT_EQ(program.results.last_result().value()->operation_id, operation_of(second.original));
  EXPECT_EQ(program.results.last_result_view().value()->preview, "Two.");
  // An unknown account is no error: the call succeeds and holds an empty optional.
  EXPECT_FALSE(program.results.last_result(Uuid::random()).value()) << "it is another account's";
  EXPECT_EQ(text_of(program.results.read_text({operation_of(second.original), 1},
                                              ResultVariant::Original)),
            "two");

  program.results.retire_texts();
  // The first dictation lost its place to the second and has no history row, so its file may go.
  // Both texts of the second stay, the original as well as the ready one.
  EXPECT_FALSE(std::filesystem::exists(program.file(first.original)));
  EXPECT_TRUE(std::filesystem::exists(program.file(second.original)));
  EXPECT_TRUE(std::filesystem::exists(program.file(*second.ready)));
}

TEST_F(Results, WhatIsRefusedLeavesNothing) {
  // Takes the publication by value, so each change is made to a copy and the next case starts from
  // the staged original.
  const auto outcome = [&](Publication publication, auto change) {
    change(publication);
    const auto published = program.publish(publication);
    // None of the four numbers can be negative, so a sum of 0 proves each of them 0. This is why
    // the publication that succeeds comes at the very end.
    EXPECT_EQ(program.number("SELECT (SELECT count(*) FROM result_artifact) "
                             "+ (SELECT count(*) FROM result_entry) "
                             "+ (SELECT count(*) FROM result_session_last) "
                             "+ (SELECT sum(published) FROM job_ledger)"),
              0);
    return published ? "published" : result_error_code(published.error());
  };
  const auto dictation = program.recognise("one", "One.");
  const auto other = program.recognise("two");
  // This and the next two no longer agree with what recognise() staged: one bit of the hash, the
  // revision, or the whole ready text.
  EXPECT_EQ(outcome(dictation, [](auto& it) { it.original.sha256[0] ^= 1; }), "result_storage");
  EXPECT_EQ(outcome(dictation, [](auto& it) { ++it.ready->revision; }), "result_storage");
  EXPECT_EQ(outcome(dictation, [](auto& it) { it.ready.reset(); }), "result_storage");
  EXPECT_EQ(outcome(dictation, [&](auto& it) { it.ready->scope = other.original.scope; }),
            "not_found");
  EXPECT_EQ(outcome(dictation, [](auto& it) { it.original.part = 2; }), "invalid_variant");
  EXPECT_EQ(outcome(dictation, [](auto& it) { it.archive = nullptr; }), "stale_revision");
  EXPECT_EQ(outcome(dictation,
                    [](auto& it) {
                      // An error from the callback is handed on as it is, and the publication is
                      // undone with it.
                      it.archive = [](Sqlite&, const Publication&) {
                        return std::expected<bool, ResultError>(std::unexpect, InvalidSpan);
                      };
                    }),
            "invalid_span");
  const auto practice = program.recognise("three", {}, true);
  EXPECT_EQ(outcome(practice, [](auto& it) { it.practise = nullptr; }), "integration_unavailable");
  (void)program.store->write([&](Sqlite& db) {
    db.run("UPDATE job_ledger SET disposition = 'discarded' WHERE operation_id = ?",
           operation_of(other.original));
  });
  EXPECT_EQ(outcome(other, [](auto&) {}), "not_found") << "thrown away by the user";

  EXPECT_TRUE(program.publish(dictation));
  // A job can be published once; the repeat finds nothing left to publish.
  EXPECT_EQ(program.publish(dictation).error(), NotFound) << "published before";
}

TEST_F(Results, PracticeHasASessionOfItsOwn) {
  const Uuid ordinary = operation_of(program.dictate("ordinary").original);
  const auto practice = program.recognise("practice", {}, true);
  ASSERT_TRUE(program.publish(practice));
  // The practice was published later, yet the ordinary dictation is still the last result.
  EXPECT_EQ(program.results.last_result().value()->operation_id, ordinary);
}

TEST_F(Results, TextsGoWhenNothingNeedsThem) {
  auto recovered = program.recognise("for recovery");
  recovered.receipt = true;
  ASSERT_TRUE(program.publish(recovered));
  // Each dictate() takes the last place from the one before, so of these four just the final one
  // still holds it.
  const auto read_now = program.dictate("being read");
  const auto linked = program.dictate("has a second name");
  const auto lost = program.dictate("removed before a crash");
  const auto last = program.dictate("the last one");
  const auto unpublished = program.recognise("not published yet");
  // Written to the text store alone, without a staged job, so no row names this file.
  const auto unnamed =
      *program.results.texts().write({kAccount, Uuid::random(), 1}, ResultVariant::Original, "?");

  // A reader has found its text when the result goes.
  Program next(folder.path());
  auto reading = next.store->write([&](Sqlite& db) {
    Result result{.operation_id = operation_of(read_now.original),
                  .account_id = kAccount,
                  .original = read_now.original.artifact_id};
    // The pin keeps the file for as long as in_use is held, even though the result has lost its
    // place.
    return next.results.pin(db, result, ResultVariant::Original);
  });
  ASSERT_TRUE(reading);
  EXPECT_EQ(reading->text, read_now.original);
  std::filesystem::create_hard_link(next.file(linked.original), folder / "second name");
  std::filesystem::remove(next.file(lost.original));

  // Starting ends the session of the earlier run, and with it the hold on its last text.
  ASSERT_TRUE(next.results.start());
  next.results.retire_texts();
  const auto written_now =
      *next.results.texts().write({kAccount, Uuid::random(), 1}, ResultVariant::Original, "!");
  next.results.remove_unnamed_texts();
  const auto exists = [&](const TextArtifactDescriptor& text) {
    return std::filesystem::exists(next.file(text));
  };
  EXPECT_TRUE(exists(recovered.original));
  EXPECT_TRUE(exists(read_now.original));
  EXPECT_TRUE(exists(linked.original)) << "it isn't ours alone";
  EXPECT_FALSE(exists(last.original)) << "its session is over";
  EXPECT_TRUE(exists(unpublished.original));
  EXPECT_FALSE(exists(unnamed));
  EXPECT_TRUE(exists(written_now)) << "its row is still to come";
  // The pinned text and the one with a second link still wait. The file that was already missing
  // counts as removed and doesn't stay in the queue.
  EXPECT_EQ(next.number("SELECT count(*) FROM result_file_gc"), 2);

  // With the pin released and the second link gone, the next round can finish both.
  reading->in_use.reset();
  std::filesystem::remove(folder / "second name");
  next.results.retire_texts();
  EXPECT_FALSE(exists(read_now.original));
  EXPECT_FALSE(exists(linked.original));
  // The row left is that of the text kept for recovery; the unpublished one gets its row when it
  // is published.
  EXPECT_EQ(next.number("SELECT count(*) FROM result_artifact"), 1);
  EXPECT_TRUE(next.publish(unpublished));
}

TEST_F(Results, PreviewEndsBetweenCharacters) {
  // Two letters and flags of eight bytes each: the 512th byte lies inside a flag.
  std::string flags = "ab";
  for (int i = 0; i < 100; ++i) flags += "\U0001F1E9\U0001F1EA";
  program.dictate(flags);
  // 2 + 63 * 8 = 506 bytes. A 64th flag would end at 514, past the limit of 512, so it is left out
  // whole.
  EXPECT_EQ(program.results.last_result_view().value()->preview, flags.substr(0, 2 + 63 * 8));
  // The length is given because a plain literal would end at the zero byte. The preview keeps all
  // three bytes, while read_text refuses the text for the clipboard.
  program.dictate(std::string("a\0b", 3));
  const auto view = program.results.last_result_view().value().value();
  EXPECT_EQ(view.preview.size(), 3u);
  const Uuid operation = view.id;
  EXPECT_EQ(text_of(program.results.read_text({operation, 1}, ResultVariant::Original)),
            "invalid_clipboard_text");
  EXPECT_EQ(text_of(program.results.read_text({operation, 1}, ResultVariant::Ready)),
            "invalid_variant");
  EXPECT_EQ(text_of(program.results.read_text({operation, 2}, ResultVariant::Original)),
            "stale_revision");
}

TEST_F(Results, PagesVisitTheWholeTextOnce) {
  std::string text;
  while (text.size() < 6000) text += "Привет, мир 🇩🇪! ";
  program.dictate(text);
  const auto id = program.results.last_result_view().value()->id;
  auto page = [&](std::uint64_t start, std::uint64_t length) {
    return program.results.read_window({id, 1}, ResultVariant::Original, start, length);
  };
  // The text is a little over 6000 bytes. 7 is less than the eight bytes of the flag, 4096 less
  // than the text, and a million more than all of it; the pieces must join up without gap or
  // overlap each time.
  for (std::uint64_t length : {7ull, 4096ull, 1'000'000ull}) {
    std::string read;
    for (std::uint64_t start = 0;;) {
      auto window = page(start, length);
      ASSERT_TRUE(window) << start;
      read += window->text;
      // The end of a window is a valid start for the next one. It has to move forward whenever
      // more is set, or this loop wouldn't finish.
      start = window->end;
      if (!window->more) break;
    }
    EXPECT_EQ(read, text) << length;
  }
  // The first letters take two bytes each, so four bytes hold two of them; the start and the end
  // count as boundaries too.
  EXPECT_EQ(page(0, 4)->boundaries, (std::vector<std::uint64_t>{0, 2, 4}));
  EXPECT_EQ(page(1, 10).error(), ResultError::InvalidSpan);  // inside a letter
  EXPECT_EQ(page(text.size() + 1, 10).error(), ResultError::InvalidSpan);
  // A start exactly at the end is allowed and gives an empty window; one byte further is an
  // invalid span.
  EXPECT_EQ(page(text.size(), 10)->text, "");
}

TEST_F(Results, ATextIsReadThoughItsRowIsDamaged) {
  const auto& texts = program.results.texts();
  const auto text = *texts.write({kAccount, Uuid::random(), 1}, ResultVariant::Original, "whole");
  auto damaged = text;
  // A wrong hash and a wrong length in the descriptor don't stop the read, but a scope that names
  // another operation does.
  damaged.sha256[3] ^= 1;
  damaged.byte_length += 256;
  EXPECT_EQ(base::as_text(texts.read(damaged).value()), "whole");
  auto of_another = text;
  of_another.scope[1] = Uuid::random();
  EXPECT_FALSE(texts.read(of_another));
}

// Somebody who puts a damaged database aside may bring it back.
TEST_F(Results, AnotherProfileLeavesTheTextsAlone) {
  const auto dictation = program.dictate("still there");
  const auto file = program.file(dictation.original);
  // SQLite's side files must move along, or the new database would meet the log of the old one.
  // The error_code keeps rename from throwing when a side file isn't there.
  for (const char* part : {"", "-wal", "-shm"}) {
    const std::string name = std::string(profile::ProfileDb::kFileName) + part;
    std::error_code missing;
    std::filesystem::rename(folder / name, folder / ("aside" + name), missing);
  }
  Program other(folder.path());
  ASSERT_NE(other.store->profile_id(), program.store->profile_id());
  ASSERT_TRUE(other.results.start());
  // The new profile has no row for the file, yet must not take it for an unnamed text of its own.
  other.results.remove_unnamed_texts();
  EXPECT_TRUE(std::filesystem::exists(file));
}

}  // namespace
}  // namespace quillvox::results
