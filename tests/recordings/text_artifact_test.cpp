/*
 * Checks sealed texts that are written once, each into a file of its own, and opened again by a
 * descriptor that must match. The fixture makes a folder, a sealer and fitting descriptors; tests
 * then change one thing, be it the text, the descriptor, the sealer, the file or the path, and
 * look which error comes back. Several count the files in the folder, since a failed write may
 * leave none. The last tests read by byte offsets and ask whether these fall between whole
 * characters.
 */
#include "store/texts/text_artifact.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "support/temporary_folder.h"

namespace quillvox::recordings {
namespace {

class TextArtifacts : public testing::Test {
 protected:
  // The identifiers are random, so two calls with the same text describe two different artifacts.
  // Length and hash come from the text, which has to be written exactly so.
  static texts::TextArtifactDescriptor describe(std::string_view text) {
    texts::TextArtifactDescriptor descriptor;
    descriptor.artifact_id = base::Uuid::random();
    for (base::Uuid& id : descriptor.scope) id = base::Uuid::random();
    descriptor.generation = 3;
    descriptor.revision = 1;
    descriptor.part = 2;
    descriptor.byte_length = text.size();
    descriptor.sha256 = base::sha256(base::as_bytes(text));
    return descriptor;
  }
  // Writes under a new descriptor and opens the result with the same one, so a test can store the
  // same text repeatedly.
  texts::TextArtifact stored(std::string_view text) {
    auto descriptor = describe(text);
    EXPECT_TRUE(store.write(descriptor, text, sealer));
    auto artifact = store.open_read_only(descriptor, sealer);
    if (!artifact)
      throw std::runtime_error(std::string(text_artifact_error_text(artifact.error())));
    return std::move(*artifact);
  }
  // Counts everything directly in the folder, unfinished files as well.
  std::size_t files() const {
    return std::distance(std::filesystem::directory_iterator(folder.path()), {});
  }

  test::TemporaryFolder folder;
  texts::TextArtifactStore store{folder.path()};
  base::Sealer user{base::SecretBytes(32, 7)};
  // The last argument is part of what the text is sealed for: another sealer with the same key but
  // another word there cannot open it.
  texts::TextSealer sealer{user, {1}, base::as_bytes("result")};
};

TEST_F(TextArtifacts, ReadBackWhole) {
  // The euro sign's three bytes lie across the blocks' edge at 16,384.
  std::string text = std::string(16'382, 'a') + "€" + std::string(20'000, 'b');
  // Nothing, the text up to the sign, the text with the sign, and all of it.
  for (std::size_t length :
       {std::size_t(0), std::size_t(16'382), std::size_t(16'385), text.size()}) {
    std::string_view part = std::string_view(text).substr(0, length);
    auto artifact = stored(part);
    EXPECT_EQ(artifact.read_span(0, length)->text(), part);
  }
  auto artifact = stored(text);
  // The sign takes bytes 16,382 to 16,384. A start inside it moves on to 16,385, and the result
  // says so.
  auto cut = artifact.read_span(16'383, 16'387);  // begins inside the sign
  EXPECT_EQ(cut->text(), "bb");
  EXPECT_EQ(cut->start, 16'385u);
  // An end inside the sign moves back to 16,382, which leaves the two letters before it.
  EXPECT_EQ(artifact.read_span(16'380, 16'384)->text(), "aa");  // ends inside it
  EXPECT_EQ(artifact.read_span(0, text.size() + 1).error(), texts::TextArtifactError::OutOfRange);
}

TEST_F(TextArtifacts, FailedWriteLeavesNothing) {
  std::string text = "Grüße";
  auto descriptor = describe(text);
  // A text that ends too early is an Io error. One that is too long, or as long but different, is
  // an Integrity error.
  EXPECT_EQ(store.write(descriptor, "Grüß", sealer).error(), texts::TextArtifactError::Io);
  EXPECT_EQ(store.write(descriptor, "Grüße!", sealer).error(), texts::TextArtifactError::Integrity);
  EXPECT_EQ(store.write(descriptor, "Größe", sealer).error(), texts::TextArtifactError::Integrity);
  // A sign cut off, one written longer than allowed, half of a surrogate pair, a value above
  // U+10FFFF, and a byte that can only continue a sign. Each gets a matching descriptor, so that
  // its encoding alone is wrong.
  for (std::string broken : {"\xC3", "\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\x80"}) {
    EXPECT_EQ(store.write(describe(broken), broken, sealer).error(),
              texts::TextArtifactError::InvalidUtf8);
  }
  // Permission is given 0 to 5 times and then withdrawn. The write must notice it at each of these
  // points, so it asks at least six times.
  for (int answers = 0; answers < 6; ++answers) {
    auto revoked = [left = answers]() mutable { return left-- > 0; };
    EXPECT_EQ(store.write(descriptor, text, sealer, revoked).error(),
              texts::TextArtifactError::Revoked);
  }
  EXPECT_EQ(files(), 0u);

  // A text is written once.
  EXPECT_TRUE(store.write(descriptor, text, sealer));
  EXPECT_EQ(store.write(descriptor, text, sealer).error(), texts::TextArtifactError::Exists);
  EXPECT_EQ(files(), 1u);
}

TEST_F(TextArtifacts, KilledWriteLeavesNoText) {
  std::string text(100'000, 'x');
  pid_t writer = fork();
  if (writer == 0) {
    // Fills three buffers and kills the process at the fourth request, in the middle of the write.
    auto dying_source =
        [left = 3](
            std::span<std::uint8_t> buffer) mutable -> std::expected<std::size_t, base::FileError> {
      if (left-- == 0) raise(SIGKILL);
      std::fill(buffer.begin(), buffer.end(), 'x');
      return buffer.size();
    };
    (void)store.write(describe(text), dying_source, sealer);
    // Reached only if the kill did not happen. It leaves without running the rest of the tests in
    // the child, and the parent then misses the signal.
    _exit(0);
  }
  int status = 0;
  waitpid(writer, &status, 0);
  ASSERT_TRUE(WIFSIGNALED(status));
  // The unfinished file is still there, but the sweep recognizes it as temporary and removes it.
  ASSERT_EQ(files(), 1u);
  EXPECT_EQ(std::filesystem::directory_iterator(folder.path())->path().extension(), "");
  base::sweep_temporary_files(base::open_folder(folder.path())->get());
  EXPECT_EQ(files(), 0u);
}

TEST_F(TextArtifacts, OpenOnlyAsTheyWereWritten) {
  std::string text(40'000, 'x');
  auto descriptor = describe(text);
  ASSERT_TRUE(store.write(descriptor, text, sealer));
  auto file = folder / texts::TextArtifactStore::file_name(descriptor.artifact_id);
  // Kept so that each change below starts from the intact file.
  auto original = base::read_file(file, 1'000'000);
  auto error = [&] { return store.open_read_only(descriptor, sealer).error(); };

  // The 40,000 bytes make three blocks, 0 to 2. The changes swap two of them, drop the last, add a
  // fourth, add an index, and switch the journal mode.
  for (const char* change :
       {"UPDATE blocks SET position=9 WHERE position=0; UPDATE blocks SET position=0 WHERE"
        " position=1; UPDATE blocks SET position=1 WHERE position=9",
        "DELETE FROM blocks WHERE position=2", "INSERT INTO blocks VALUES(3,x'00')",
        "CREATE INDEX i ON blocks(payload)", "PRAGMA journal_mode=WAL"}) {
    base::Sqlite::open(file, base::Sqlite::Mode::ReadWrite).execute(change);
    EXPECT_EQ(error(), texts::TextArtifactError::Integrity) << change;
    ASSERT_TRUE(base::replace_file(file, *original));
  }
  auto damaged = *original;
  // One bit in the middle is enough. Unlike the changes above, this is found when a block is
  // unsealed.
  damaged[damaged.size() / 2] ^= 1;
  ASSERT_TRUE(base::replace_file(file, damaged));
  EXPECT_EQ(error(), texts::TextArtifactError::Sealing);
  ASSERT_TRUE(base::replace_file(file, *original));

  // A descriptor that differs in its revision alone does not open the file.
  auto other = descriptor;
  other.revision = 2;
  EXPECT_EQ(store.open_read_only(other, sealer).error(), texts::TextArtifactError::Integrity);
  texts::TextSealer stranger(user, {1}, base::as_bytes("history"));
  EXPECT_EQ(store.open_read_only(descriptor, stranger).error(), texts::TextArtifactError::Sealing);
  // Opens again, so the refusals above came from the changes and not from the file.
  EXPECT_TRUE(store.open_read_only(descriptor, sealer));
}

TEST_F(TextArtifacts, FollowLinksToTheHomeFolderOnly) {
  std::filesystem::create_directories(folder / "disk/home/texts");
  std::filesystem::create_directory_symlink(folder / "disk/home", folder / "home");
  std::string text = "hello";
  auto descriptor = describe(text);
  texts::TextArtifactStore linked_home(folder / "home/texts");
  EXPECT_TRUE(linked_home.write(descriptor, text, sealer));
  EXPECT_TRUE(linked_home.open_read_only(descriptor, sealer));

  // Now the folder of the texts is itself a link. It leads to the same file, but a link is
  // accepted only further up the path.
  std::filesystem::create_directory_symlink("disk/home/texts", folder / "texts");
  texts::TextArtifactStore linked(folder / "texts");
  EXPECT_EQ(linked.open_read_only(descriptor, sealer).error(),
            texts::TextArtifactError::InvalidPath);
}

TEST_F(TextArtifacts, KeepCharactersWhole) {
  // What a user sees as one character each, separated by bars: letters with marks, line ends,
  // Hangul letters, flags, joined and modified pictographs.
  for (const char* pieces :
       {"e\u0301|a|\r\n|\n|x", "\u1100\u1161\u11A8|\uAC00\u11A8|\uAC01|\u1100",
        "\u0915\u093E|\u0600b", "🇩🇪|🇫🇷|🇺🇦|🇪", "👩‍💻|👩🏽‍💻|👍🏽|a\u200D|💻",
        "👩‍👩‍👧‍👦|✈️"}) {
    std::string text;
    // Beginning and end are always borders. The first example gives 0, 3, 4, 6, 7 and 8: the mark
    // adds two bytes to its letter, and the line end of two bytes stays whole.
    std::vector<std::uint64_t> expected = {0};
    for (const char* byte = pieces; *byte; ++byte) {
      if (*byte == '|') {
        expected.push_back(text.size());
      } else {
        text += *byte;
      }
    }
    expected.push_back(text.size());
    auto artifact = stored(text);
    std::vector<std::uint64_t> found;
    for (std::uint64_t offset = 0; offset <= text.size(); ++offset) {
      // An empty range is valid only where a character may begin or end, so trying every byte
      // offset finds all borders.
      if (artifact.check_range(offset, offset)) found.push_back(offset);
    }
    EXPECT_EQ(found, expected) << pieces;
  }
}

TEST_F(TextArtifacts, FindTheBeginningOfLongCharacters) {
  // The context that decides lies more than a block before the offset.
  std::string marks;
  // 20,000 bytes of marks, more than the 16,384 of a block.
  for (int count = 0; count < 10'000; ++count) marks += "\u0301";
  std::string text = "👩" + marks + "\u200D💻";
  auto joined = stored(text);
  // The last four bytes are the second pictograph. It is joined to the woman at the very
  // beginning, so no character begins there.
  EXPECT_FALSE(joined.check_range(text.size() - 4, text.size()));
  // With a letter at the beginning the same joiner does not join, and the last pictograph stands
  // alone.
  text = "a" + marks + "\u200D💻";
  auto apart = stored(text);
  EXPECT_TRUE(apart.check_range(text.size() - 4, text.size()));

  std::string flags = "-";
  // Flag letters pair up from the beginning of the row, so whether a border lies between two of
  // them depends on how many come before.
  for (int count = 0; count < 9'001; ++count) flags += "🇪";
  auto row = stored(flags);
  // 8,999 letters come before this offset, which would split a pair. With 9,000 or 8,998 before
  // it, the pairs are whole.
  EXPECT_FALSE(row.check_range(0, flags.size() - 8));
  EXPECT_TRUE(row.check_range(0, flags.size() - 4));
  EXPECT_TRUE(row.check_range(0, flags.size() - 12));
}

}  // namespace
}  // namespace quillvox::recordings
