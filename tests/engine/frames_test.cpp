/*
 * Writes messages as frames and reads them back, whole, cut short and damaged. A frame is two
 * sections, a quoted message and raw samples, each after its length in four bytes, lowest first.
 * The input ending before a frame is a normal end; ending within one is an error.
 */
#include "speech/engine/frames.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

namespace quillvox::engine {
namespace {

std::string text_of(const base::SecretBytes& bytes) {
  return {bytes.begin(), bytes.end()};
}

// Hands out at most five bytes a call, so that read_frame has to gather a section from several
// reads. At the end it gives 0, which stands for the end of the input.
ReadSome reader(std::string bytes) {
  return [bytes = std::move(bytes), place = std::size_t(0)](
             std::span<std::uint8_t> buffer) mutable -> std::expected<std::size_t, std::string> {
    const std::size_t size = std::min({buffer.size(), bytes.size() - place, std::size_t(5)});
    std::copy_n(bytes.begin() + place, size, buffer.begin());
    place += size;
    return size;
  };
}

TEST(Frames, HaveTheirFixedForm) {
  // Four bytes of length, four of "Ok" with its quotes and four for the empty samples make 12. The
  // size is given because the literal holds zeros.
  EXPECT_EQ(text_of(*write_frame(Response{OkResponse()})),
            std::string("\4\0\0\0\"Ok\"\0\0\0\0", 12));
  const float samples[] = {1, -0.5f};
  const std::string feed = text_of(*write_frame(Request{FeedRequest()}, samples));
  auto read = read_frame<Request>(reader(feed));
  ASSERT_TRUE(read && *read);
  EXPECT_TRUE(std::holds_alternative<FeedRequest>((*read)->message));
  EXPECT_THAT((*read)->samples, testing::ElementsAre(1, -0.5f));
}

TEST(Frames, RefuseWhatIsNoFrame) {
  auto outcome = [](const std::string& bytes) -> std::string {
    auto frame = read_frame<Request>(reader(bytes));
    return !frame ? frame.error() : *frame ? "a frame" : "the end";
  };
  // This is only the first section: 4 + 6 bytes, with the length of the samples still to come.
  const std::string feed("\6\0\0\0\"Feed\"", 10);
  EXPECT_EQ(outcome(""), "the end");
  EXPECT_EQ(outcome(std::string(2, '\0')), "the input ended within a frame");
  EXPECT_EQ(outcome(feed), "the input ended within a frame");
  EXPECT_EQ(outcome(feed + std::string("\x08\0\0\0half", 8)), "the input ended within a frame");
  EXPECT_EQ(outcome(feed + std::string("\6\0\0\0sample", 10)),
            "PCM section is not a whole number of f32s");
  // The length is 2^30 + 1. It is refused before the section is read, or the error would be that
  // the input ended.
  EXPECT_EQ(outcome(std::string("\1\0\0\x40", 4)), "frame section too large: 1073741825");
  EXPECT_THAT(outcome(std::string("\6\0\0\0\"Fold\"\0\0\0\0", 14)),
              testing::StartsWith("unknown variant `Fold`"));
}

TEST(Frames, RefuseWhatCannotBeSent) {
  LoadRequest load;
  load.path = "/models/\xff.gguf";
  EXPECT_EQ(write_frame(Request{load}).error(), "path contains invalid UTF-8 characters");
  // Its samples are never looked at.
  const std::span<const float> endless(static_cast<const float*>(nullptr), (1 << 28) + 1);
  // 2^28 + 1 samples at 16 kHz last 279.6 minutes, and whole minutes are shown, so length and
  // limit look alike.
  EXPECT_EQ(write_frame(Request{FeedRequest()}, endless).error(),
            "audio too long for one transcription: 279 minutes (limit 279 minutes)");
}

TEST(Frames, AnUndefinedNumberDoesNotSpoilATranscript) {
  Transcript transcript;
  transcript.text = "good";
  transcript.tokens.resize(1);
  transcript.tokens[0].p = {std::nanf("")};
  // JSON has no NaN, so the number needs a form of its own to come back as one.
  auto read = read_frame<Response>(reader(text_of(*write_frame(Response{transcript}))));
  ASSERT_TRUE(read && *read);
  EXPECT_TRUE(std::isnan(std::get<Transcript>((*read)->message).tokens.at(0).p.value));
}

}  // namespace
}  // namespace quillvox::engine
