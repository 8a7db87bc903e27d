// The library as its callers use it, with images of small networks.
#pragma once

#include <gmock/gmock.h>

#include <cstdint>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "langid/image.h"
#include "speech/langid/zembrin.h"

namespace langid {

constexpr std::uint32_t kRate = 16000;

struct Free {
  void operator()(LidModel* model) const { zembrin_free(model); }
};
using Model = std::unique_ptr<LidModel, Free>;

// Null if the library refuses the bytes; the deleter isn't called then.
inline Model load(const std::string& bytes) {
  return Model(zembrin_load(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()));
}
inline Model load(Image image) {
  // The bytes are gone once this returns, so the model can't refer to them.
  return load(image.bytes());
}

inline std::vector<float> noise(std::size_t count) {
  std::mt19937 random(7);
  // One sample too many is made and removed again, so that data() isn't null for a count of 0. The
  // library refuses a null pointer even then.
  std::vector<float> samples(count + 1);
  samples.pop_back();  // none has a place, too
  for (float& sample : samples) sample = std::uniform_real_distribution(-0.5f, 0.5f)(random);
  return samples;
}

template <auto predict = zembrin_predict>
std::vector<float> answer(const Model& model, const std::vector<float>& sound,
                          bool full_window = false, std::uint32_t rate = kRate) {
  // No probability is -1, so a place that wasn't written shows. A failed call is recorded but
  // doesn't end the test.
  std::vector<float> result(zembrin_num_languages(model.get()), -1);
  EXPECT_EQ(predict(model.get(), sound.data(), sound.size(), rate, full_window, result.data()), 0);
  return result;
}

}  // namespace langid
