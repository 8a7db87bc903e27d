/*
 * Feeds made-up sound to a FileTranscriber and notes what its recogniser is given. A call of
 * next() fills the buffer through the first callback, passes a chunk to the second and returns the
 * text, an error, or an empty value at the end. Both callbacks write into the fixture, so it must
 * stay where it was made.
 */
#include "speech/files/file_transcriber.h"

#include <gmock/gmock.h>

#include <cmath>

namespace quillvox::files {
namespace {

using testing::ElementsAre;

constexpr std::size_t kSecond = 16'000;

// A recording of silence, or of beeps, and a recogniser that says how much of it it was given.
struct Fixture {
  explicit Fixture(std::size_t seconds, settings::AppSettings settings = {})
      : left(seconds * kSecond),
        transcriber(
            std::make_shared<const settings::AppSettings>(std::move(settings)),
            [this](std::vector<float>& buffer, std::size_t count) {
              // Fills the buffer up to count, not by count: with 5 seconds held and 45 wanted, it
              // adds 40. Adding nothing marks the end.
              const std::size_t more = std::min(count - buffer.size(), left);
              left -= more;
              for (std::size_t i = 0; i < more; ++i) {
                buffer.push_back(i % kSecond < kSecond / 2 ? loudness * std::sin(i * 0.1f) : 0);
              }
              longest = std::max(longest, buffer.size());
              return std::expected<void, std::string>();
            },
            [this](std::span<const float> chunk) -> std::expected<engine::Transcript, std::string> {
              heard.push_back(chunk.size());
              peak = *std::ranges::max_element(chunk);
              if (fails) return std::unexpected("as it was told");
              return engine::Transcript{.raw_text = "Uh, one"};
            }) {}

  std::size_t left, longest = 0;
  float loudness = 0, peak = 0;
  bool fails = false;
  std::vector<std::size_t> heard;
  FileTranscriber transcriber;
};

TEST(FileTranscriber, HoldsLittleOfALongRecording) {
  Fixture f(300, {.filler_word_removal_enabled = true});
  std::size_t total = 0;
  for (auto chunk = f.transcriber.next(); chunk.value(); chunk = f.transcriber.next()) {
    EXPECT_EQ((*chunk)->text, "One");
    EXPECT_EQ((*chunk)->samples, f.heard.back());
    total += f.heard.back();
  }
  // No sample is lost or heard twice, though the buffer held at most 45 of the 300 seconds.
  EXPECT_EQ(total, 300 * kSecond);
  EXPECT_EQ(f.longest, 45 * kSecond);
  EXPECT_LE(*std::ranges::max_element(f.heard), 40 * kSecond);
}

TEST(FileTranscriber, TriesAgainWhatFailed) {
  Fixture f(70);
  f.loudness = 0.01f;
  f.fails = true;
  EXPECT_EQ(f.transcriber.next().error(), "as it was told");
  const float peak = f.peak;
  EXPECT_GT(peak, 0.02f) << "a quiet one is raised";
  f.fails = false;
  EXPECT_TRUE(f.transcriber.next().value());
  // The failed chunk is kept and given again at the same length. Its peak is unchanged too, so the
  // raising isn't applied a second time.
  EXPECT_THAT(f.heard, ElementsAre(f.heard[0], f.heard[0]));
  EXPECT_EQ(f.peak, peak) << "once";
}

TEST(FileTranscriber, LeavesARecordingWholeWhereTheUserWantsIt) {
  Fixture f(100, {.long_form_chunking = false});
  EXPECT_TRUE(f.transcriber.next().value());
  EXPECT_FALSE(f.transcriber.next().value());
  EXPECT_THAT(f.heard, ElementsAre(100 * kSecond));
}

}  // namespace
}  // namespace quillvox::files
