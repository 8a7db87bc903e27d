/*
 * Checks the conversion to 16000 samples a second against a tone computed directly at that rate,
 * then with constant sounds whose ends must not sink towards silence. Both need the result to be
 * aligned with the input from its first sample.
 */
#include "speech/langid/resampler.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

namespace zembrin {
namespace {

using testing::Each;
using testing::FloatNear;

Floats tone(std::uint32_t rate, std::size_t count) {
  Floats sound(count);
  for (std::size_t i = 0; i < count; ++i) {
    sound[i] =
        static_cast<float>(std::sin(2 * std::numbers::pi * 250 * static_cast<double>(i) / rate));
  }
  return sound;
}

TEST(ZembrinResampler, KeepsEverySampleInItsPlace) {
  for (const std::uint32_t rate : {1000, 8000, 11025, 15999, 44100, 48000, 768000}) {
    const Floats result = resample(tone(rate, rate / 2), rate);
    // The length is rounded down: 5512 samples at 11025 Hz give 7999. At 768000 Hz the product is
    // 6144000000, too much for 32 bits.
    const Floats expected = tone(16000, rate / 2 * std::uint64_t{16000} / rate);
    ASSERT_EQ(result.size(), expected.size()) << rate;
    float farthest = 0;
    // Near its ends, the sound would have to be known for longer.
    const std::size_t end = rate == 1000 ? 300 : 50;
    // Adding to i avoids a subtraction that would wrap around for a short result.
    for (std::size_t i = end; i + end < result.size(); ++i) {
      farthest = std::max(farthest, std::abs(result[i] - expected[i]));
    }
    EXPECT_LT(farthest, 4e-3) << rate;
  }
}

TEST(ZembrinResampler, NothingFadesAtTheEnds) {
  for (const std::uint32_t rate : {1000, 11025, 48000}) {
    EXPECT_THAT(resample(Floats(500, 0.5f), rate), Each(FloatNear(0.5f, 1e-4))) << rate;
  }
  EXPECT_THAT(resample(Floats(1, 0.5f), 8000), testing::ElementsAre(0.5f, 0.5f));
  EXPECT_THAT(resample({}, 8000), testing::IsEmpty());
}

}  // namespace
}  // namespace zembrin
