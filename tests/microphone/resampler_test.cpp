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

Resampler::Receiver collect(Output& output, std::size_t channels, std::size_t chunk) {
  return [&output, channels, chunk](std::span<const float> samples, std::size_t frames) {
    EXPECT_EQ(samples.size(), chunk * channels);
    for (auto padding : samples.subspan(frames * channels)) EXPECT_EQ(padding, 0);
    output.frames.push_back(frames);
    output.samples.insert(output.samples.end(), samples.begin(),
                          samples.begin() + std::ptrdiff_t(frames * channels));
  };
}

float tone(std::size_t frame, double rate, std::size_t channel) {
  return float(0.5 * std::sin(2 * std::numbers::pi * (channel ? 700 : 440) * double(frame) / rate));
}

}  // namespace

TEST(Resampler, CutsWholeChunksAndFillsUpTheLast) {
  auto resampler = Resampler::create(16000, 16000, 480, 1);
  ASSERT_TRUE(resampler);
  Output output;
  const auto receive = collect(output, 1, 480);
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
    for (const std::uint16_t channels : {1, 2}) {
      for (const double seconds : {0.004, 0.5, 2.0}) {
        SCOPED_TRACE(testing::Message() << rate << " Hz, " << channels << " ch, " << seconds);
        auto resampler = Resampler::create(rate, 16000, 480, channels);
        ASSERT_TRUE(resampler);
        std::vector<float> input;
        for (std::size_t i = 0; i < std::size_t(rate * seconds); ++i) {
          for (std::size_t c = 0; c < channels; ++c) input.push_back(tone(i, rate, c));
        }
        for (int recording = 0; recording < 2; ++recording) {
          Output output;
          const auto receive = collect(output, channels, 480);
          const std::size_t step = rate / 100 * channels;
          for (std::size_t at = 0; at < input.size(); at += step) {
            resampler->push(std::span(input).subspan(at, std::min(step, input.size() - at)),
                            receive);
          }
          resampler->flush(receive);
          const auto made = output.samples.size() / channels;
          EXPECT_NEAR(double(made), seconds * 16000, 1);
          // A tone that is cut off can't be exact at its ends.
          for (std::size_t i = 400; i + 400 < made; ++i) {
            for (std::size_t c = 0; c < channels; ++c) {
              ASSERT_NEAR(output.samples[i * channels + c], tone(i, 16000, c), 0.001) << i;
            }
          }
          resampler->reset();
        }
      }
    }
  }
}
