/*
 * Feeds known signals to a Resampler and checks the chunks that reach the receiver. push() hands
 * out whole chunks, and flush() hands out what is left, filled up with zeros, together with the
 * number of real frames. collect() checks the padding and gathers the real samples, so that length
 * and position in time can be compared.
 */
#include "system/microphone/resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

using namespace quillvox::microphone;

namespace {

struct Output {
  std::vector<std::size_t> frames;  // of each chunk
  std::vector<float> samples;       // the real ones
};

Resampler::Receiver collect(Output& output) {
  return [&output](std::span<const float> samples, std::size_t frames) {
    EXPECT_EQ(samples.size(), 480);
    for (auto padding : samples.subspan(frames)) EXPECT_EQ(padding, 0);
    output.frames.push_back(frames);
    output.samples.insert(output.samples.end(), samples.begin(),
                          samples.begin() + std::ptrdiff_t(frames));
  };
}

float tone(std::size_t frame, double rate) {
  // Makes both the input, at its own rate, and the expected output, at 16000 Hz, so equal moments
  // have equal values.
  return float(0.5 * std::sin(2 * std::numbers::pi * 440 * double(frame) / rate));
}

}  // namespace

TEST(Resampler, CutsWholeChunksAndFillsUpTheLast) {
  auto resampler = Resampler::create(16000, 16000, 480);
  ASSERT_TRUE(resampler);
  Output output;
  const auto receive = collect(output);
  // 1000 frames are two chunks of 480 and a rest of 40, which waits for the flush.
  resampler->push(std::vector<float>(1000, 0.5f), receive);
  EXPECT_EQ(output.frames, (std::vector<std::size_t>{480, 480}));
  resampler->flush(receive);
  EXPECT_EQ(output.frames, (std::vector<std::size_t>{480, 480, 40}));

  resampler->push(std::vector<float>(480, 0.5f), receive);
  resampler->flush(receive);  // nothing is left, so no chunk of zeros
  EXPECT_EQ(output.frames.size(), 4);
}

// The recording must neither be shorter than what was spoken nor begin with the filter's delay.
TEST(Resampler, KeepsLengthAndPlaceInTime) {
  for (const std::uint32_t rate : {8000u, 44100u, 48000u, 96000u}) {
    // The shortest input gives about 64 output frames, less than one chunk, so only its length is
    // checked.
    for (const double seconds : {0.004, 0.5, 2.0}) {
      SCOPED_TRACE(testing::Message() << rate << " Hz, " << seconds);
      auto resampler = Resampler::create(rate, 16000, 480);
      ASSERT_TRUE(resampler);
      std::vector<float> input;
      for (std::size_t i = 0; i < std::size_t(rate * seconds); ++i) input.push_back(tone(i, rate));
      // The second round must match like the first, which shows that reset() leaves nothing
      // behind.
      for (int recording = 0; recording < 2; ++recording) {
        Output output;
        const auto receive = collect(output);
        // Pushes 10 ms at a time, for example 441 frames at 44100 Hz, so the pieces don't line up
        // with the chunks.
        const std::size_t step = rate / 100;
        for (std::size_t at = 0; at < input.size(); at += step) {
          resampler->push(std::span(input).subspan(at, std::min(step, input.size() - at)), receive);
        }
        resampler->flush(receive);
        const std::size_t made = output.samples.size();
        EXPECT_NEAR(double(made), seconds * 16000, 1);
        // A tone that is cut off can't be exact at its ends.
        for (std::size_t i = 400; i + 400 < made; ++i) {
          ASSERT_NEAR(output.samples[i], tone(i, 16000), 0.001) << i;
        }
        resampler->reset();
      }
    }
  }
}
