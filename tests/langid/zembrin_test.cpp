/*
 * Tests the library's C interface as a whole. Its probabilities and band levels are compared with
 * the slower reference in double precision, with tolerances for the library's floats. Further
 * tests try lengths and rates at the limits, and check that refused calls leave the output alone.
 */
#include <algorithm>
#include <numeric>

#include "langid/model.h"
#include "langid/second_version.h"

namespace langid {
namespace {

using testing::Each;
using testing::FloatNear;
using testing::Pointwise;

// What the network hears in 30 seconds, band by band.
std::vector<float> heard(const Model& model, const Image& image, const std::vector<float>& sound) {
  // The values of one band over time lie together, 3000 to a band, one every 10 ms.
  std::vector<float> result(image.bands * 3000);
  EXPECT_EQ(zembrin_log_mel(model.get(), sound.data(), sound.size(), kRate, result.data()), 0);
  return result;
}

TEST(Zembrin, AgreesWithTheDefinitionOfItsNetwork) {
  Image image;
  const Model model = load(image.bytes());
  ASSERT_TRUE(model);
  // One position, two, an end within one, more than are computed at once, and silence behind the
  // sound.
  for (const auto& [count, full_window] :
       {std::pair(320, false), {640, false}, {9000, false}, {50001, false}, {50001, true}}) {
    // 50001 samples are 156 whole positions and 81 samples of another.
    const std::vector<float> sound = noise(count);
    const Row expected = probabilities(image, Row(sound.begin(), sound.end()), full_window);
    EXPECT_THAT(answer(model, sound, full_window), Pointwise(FloatNear(1e-4), expected)) << count;
  }
}

TEST(Zembrin, TellsWhatItHears) {
  Image image;
  const Model model = load(image.bytes());
  std::vector<float> sound = noise(kRate);
  const std::vector<float> result = heard(model, image, sound);
  // The library got one second and has to add the silence itself; the reference gets it written
  // out.
  sound.resize(30 * kRate);
  const Table expected = levels(image.filters, Row(sound.begin(), sound.end()));
  for (std::size_t i = 0; i < result.size(); ++i) {
    // The reference has a row for each time instead, so value 3001 is found in row 1, band 1.
    ASSERT_NEAR(result[i], expected[i % 3000][i / 3000], 2e-3) << i;
  }
  // Silence sits at the floor of the logarithm, -10, which is scaled to (-10 + 4) / 4.
  EXPECT_THAT(heard(model, image, std::vector<float>(1)), Each(-1.5f));
}

TEST(Zembrin, TakesSoundsOfAnyLength) {
  const Model model = load(Image());
  for (const std::size_t count : {0, 1, 319, 321}) {
    // Both ends of the permitted rates are here. One sample at 768000 Hz is less than one at 16000
    // Hz, and there must still be an answer that sums to 1.
    for (const std::uint32_t rate : {1000, 16000, 768000}) {
      const std::vector<float> result = answer(model, noise(count), false, rate);
      EXPECT_NEAR(std::accumulate(result.begin(), result.end(), 0.0f), 1, 1e-5) << count;
    }
  }
  std::vector<float> sound = noise(31 * kRate);
  const std::vector<float> all = answer(model, sound);
  sound.resize(30 * kRate);
  // What follows the first 30 seconds is ignored, so the answers are equal to the bit.
  EXPECT_EQ(all, answer(model, sound));
}

TEST(Zembrin, RefusesWhatItCantUse) {
  const Model model = load(Image());
  const float sample = 0;
  float out[5] = {7, 7, 7, 7, 7};
  for (const auto& predict : {zembrin_predict, zembrin_predict_parallel}) {
    EXPECT_EQ(predict(nullptr, &sample, 1, kRate, 0, out), -1);
    // A null pointer is refused even for no samples.
    EXPECT_EQ(predict(model.get(), nullptr, 0, kRate, 0, out), -1);
    EXPECT_EQ(predict(model.get(), &sample, 1, kRate, 0, nullptr), -1);
    EXPECT_EQ(predict(model.get(), &sample, 1, 999, 0, out), -1);
    EXPECT_EQ(predict(model.get(), &sample, 1, 768001, 0, out), -1);
  }
  // out has room for five values, far fewer than the levels need, so the refusal must come before
  // anything is written.
  EXPECT_EQ(zembrin_log_mel(model.get(), &sample, 1, 999, out), -1);
  EXPECT_EQ(zembrin_restrict(model.get(), nullptr, "en", out), -1);
  EXPECT_THAT(out, Each(7));
  EXPECT_EQ(zembrin_load(nullptr, 0), nullptr);
  EXPECT_EQ(zembrin_num_languages(nullptr), 0);
  EXPECT_STREQ(zembrin_language(model.get(), 4), "it");
  EXPECT_EQ(zembrin_language(model.get(), 5), nullptr);
  // Passing null must do no harm here, though neither call can report it.
  zembrin_set_threads(nullptr, 2);
  zembrin_free(nullptr);
}

}  // namespace
}  // namespace langid
