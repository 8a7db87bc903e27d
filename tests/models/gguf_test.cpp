/*
 * Builds GGUF files with GgufFile, many of them broken on purpose, and checks what the readers
 * make of them. Headers are read from memory and reduced to one string by outcome(), so each limit
 * takes a single line to test. Whole models are read from a path, for which Saved writes the bytes
 * into a temporary folder.
 */
#include "speech/models/gguf.h"

#include <gmock/gmock.h>

#include "support/gguf_file.h"
#include "support/temporary_folder.h"

namespace quillvox::models {
namespace {

using testing::ElementsAre;
using testing::Optional;
using tests::GgufFile;

// The entries called "other" below are not asked for, yet their types and lengths are checked all
// the same.
constexpr std::string_view kWanted[] = {"name", "list"};

// What reading answers: "ok", or what is wrong.
std::string outcome(const std::string& bytes) {
  auto metadata = read_gguf_metadata(base::as_bytes(bytes), kWanted);
  if (metadata) return "ok";
  // What number means depends on the kind: the version found, or how many bytes the reader needs
  // to go on.
  switch (metadata.error().kind) {
    case GgufError::Kind::NotGguf:
      return "no gguf";
    case GgufError::Kind::UnsupportedVersion:
      return "version " + std::to_string(metadata.error().number);
    case GgufError::Kind::Truncated:
      return "needs " + std::to_string(metadata.error().number);
    case GgufError::Kind::Invalid:
      return metadata.error().message;
  }
  return "";
}

// folder has to be declared before path, which is built from it. The stream is a temporary, so the
// file is written and closed before anyone reads it.
struct Saved {
  explicit Saved(const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; }
  const test::TemporaryFolder folder;
  const std::filesystem::path path = folder / "model.gguf";
};

TEST(Gguf, HostileHeadersAreRefusedWithoutTrustingTheirLengths) {
  using enum GgufType;
  GgufFile old;
  old.version = 1;
  auto with = [](auto&& fill) {
    GgufFile file;
    fill(file);
    return outcome(file.bytes());
  };
  EXPECT_EQ(outcome("GGU"), "needs 4");
  EXPECT_EQ(outcome("GGML...."), "no gguf");
  EXPECT_EQ(outcome(old.bytes()), "version 1");
  EXPECT_EQ(outcome(GgufFile().bytes()), "ok");
  // A million entries are claimed and none are there. The count is still accepted, so reading
  // fails at the first key: 24 bytes of header and 8 for the key's length. One entry more is
  // refused for the count itself.
  EXPECT_EQ(outcome(GgufFile().bytes(1'000'000)), "needs 32");
  EXPECT_EQ(outcome(GgufFile().bytes(1'000'001)), "absurd metadata kv count");
  EXPECT_EQ(
      with([](auto& f) { f.key("other", String).template put<std::uint64_t>((64 << 20) + 1); }),
      "string length too large");
  EXPECT_EQ(with([](auto& f) { f.key("other", GgufType{13}); }), "unknown value type");
  EXPECT_EQ(with([](auto& f) { f.key("other", Array).put(Array); }),
            "nested arrays are not allowed");
  EXPECT_EQ(
      with([](auto& f) { f.key("other", Array).put(GgufType{77}).template put<std::uint64_t>(1); }),
      "unknown array element type");
  // Just the length is written and no elements follow, so the answer shows that the length is
  // judged before the data is looked for.
  EXPECT_EQ(with([](auto& f) {
              f.key("other", Array).put(Uint64).template put<std::uint64_t>((16 << 20) + 1);
            }),
            "array length too large");
  // This key is wanted, so its elements are stored, and a much lower limit applies: 4096 are
  // accepted, 4097 are not.
  EXPECT_EQ(with([](auto& f) { f.set("list", std::vector<std::string>(4096)); }), "ok");
  EXPECT_EQ(with([](auto& f) { f.set("list", std::vector<std::string>(4097)); }),
            "stored array length too large");
}

TEST(Gguf, DescribesAModel) {
  using enum GgufType;
  GgufFile file;
  // The name is set twice and the later one counts. Its byte \xff is not valid UTF-8 and comes
  // back as U+FFFD.
  file.set("general.architecture", "whisper")
      .set("general.name", "first")
      .set("general.name", "bad \xff byte")
      .key("stt.capability.streaming", Uint8)
      .put<std::uint8_t>(1)
      .key("stt.capability.translate", Uint16)
      .put<std::uint16_t>(1);
  file.key("general.languages", Array).put(String).put<std::uint64_t>(2).text("en").text("de");
  auto probe = read_gguf_model_metadata(Saved(file.bytes()).path);
  ASSERT_TRUE(probe);
  EXPECT_TRUE(probe->architecture_known);
  EXPECT_THAT(probe->name, Optional(std::string("bad \uFFFD byte")));
  EXPECT_THAT(probe->languages, Optional(ElementsAre("en", "de")));
  EXPECT_THAT(probe->streaming, Optional(true));
  EXPECT_EQ(probe->translate, std::nullopt) << "16-bit numbers are no flags";
}

TEST(Gguf, ReadsOnAsFarAsItTakes) {
  // Puts the name behind filler bytes. The first file claims two entries but holds only the array;
  // the second entry is taken from another file, without its 24 bytes of header.
  auto named_after = [](std::size_t filler) {
    GgufFile file;
    file.key("tokens", GgufType::Array).put(GgufType::Uint8).put<std::uint64_t>(filler);
    std::string bytes = file.bytes(2) + std::string(filler, 'x');
    GgufFile rest;
    rest.set("general.name", "far");
    return bytes + rest.bytes().substr(24);
  };
  auto near = read_gguf_model_metadata(Saved(named_after(300'000)).path);
  ASSERT_TRUE(near);
  EXPECT_THAT(near->name, Optional(std::string("far")));
  // The filler alone is 16 MiB, so the name lies past the point where reading gives up.
  EXPECT_FALSE(read_gguf_model_metadata(Saved(named_after(16 << 20)).path)) << "beyond 16 MiB";
  EXPECT_FALSE(read_gguf_model_metadata("/nonexistent"));
}

}  // namespace
}  // namespace quillvox::models
