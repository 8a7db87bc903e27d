/*
 * Offers the network to callers from C. Each function checks its pointers and the rate first and
 * does what may need memory inside attempt(), so that a shortage becomes -1 or null. Both ways to
 * predict go through predict(), which brings the sound to the network's rate and runs the network;
 * they differ only in the pool they hand over.
 */
#include "speech/langid/zembrin.h"

#include <algorithm>
#include <memory>
#include <new>

#include "speech/langid/network.h"
#include "speech/langid/resampler.h"

struct LidModel {
  std::unique_ptr<const zembrin::Model> network;
  std::unique_ptr<zembrin::WorkerPool> pool;
};

namespace zembrin {
namespace {

// Samples that resampling may need behind the last one that is heard.
constexpr std::size_t kMargin = 1024;

// Whoever calls from C knows no exceptions. False when memory is short.
bool attempt(const auto& work) noexcept {
  try {
    work();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

// What can be heard of it, at the network's rate.
Floats sound_of(const float* samples, std::size_t count, std::uint32_t rate) {
  // This spares the work of resampling what listen() would cut off anyway. For 30 seconds at 8000
  // samples a second it keeps 241024 samples.
  const std::size_t longest = std::size_t{rate} * (kLongest / kRate) + kMargin;
  const std::span sound(samples, std::min(count, longest));
  return rate == kRate ? Floats(sound.begin(), sound.end()) : resample(sound, rate);
}

// A rate of 0 would make resample() divide by zero.
bool is_possible(std::uint32_t rate) {
  return rate >= 1000 && rate <= 768000;
}

int predict(const LidModel& model, const float* samples, std::size_t count, std::uint32_t rate,
            bool full_window, float* out, WorkerPool& pool) {
  if (!samples || !out || !is_possible(rate)) return -1;
  const bool done = attempt([&] {
    const Floats sound = sound_of(samples, count, rate);
    // Nothing is written before listen() has returned, so `out` stays untouched when memory runs
    // short.
    std::ranges::copy(listen(*model.network, sound, full_window, pool), out);
  });
  return done ? 0 : -1;
}

}  // namespace
}  // namespace zembrin

using namespace zembrin;

LidModel* zembrin_load(const std::uint8_t* image, std::size_t size) {
  LidModel* model = nullptr;
  if (!image) return model;
  attempt([&] {
    if (auto network = load_model({image, size})) {
      // A pool of one starts no threads: until zembrin_set_threads() the parallel prediction runs
      // on the caller's thread alone.
      model = new LidModel{std::move(network), std::make_unique<WorkerPool>(1)};
    }
  });
  return model;
}

void zembrin_free(LidModel* model) {
  delete model;
}

std::uint32_t zembrin_num_languages(const LidModel* model) {
  return model ? static_cast<std::uint32_t>(model->network->languages.size()) : 0;
}

const char* zembrin_language(const LidModel* model, std::uint32_t index) {
  // A null model has 0 languages, so the comparison covers it too. The text belongs to the model.
  return index < zembrin_num_languages(model) ? model->network->languages[index].code.c_str()
                                              : nullptr;
}

int zembrin_predict(const LidModel* model, const float* samples, std::size_t count,
                    std::uint32_t rate, int full_window, float* out) {
  // A pool of its own keeps this call from occupying the model's shared one.
  WorkerPool alone(1);
  return model ? predict(*model, samples, count, rate, full_window != 0, out, alone) : -1;
}

int zembrin_predict_parallel(const LidModel* model, const float* samples, std::size_t count,
                             std::uint32_t rate, int full_window, float* out) {
  return model ? predict(*model, samples, count, rate, full_window != 0, out, *model->pool) : -1;
}

void zembrin_set_threads(LidModel* model, std::uint32_t threads) {
  if (!model) return;
  // The new pool exists before the old one goes, so a shortage of memory leaves the old one in
  // place. Replacing it joins its threads and destroys it, which is why no prediction may be
  // running on it.
  attempt([&] { model->pool = std::make_unique<WorkerPool>(std::max(threads, 1u)); });
}

int zembrin_restrict(const LidModel* model, const float* probabilities, const char* codes,
                     float* out) {
  if (!model || !probabilities || !out) return -1;
  const std::vector<Language>& languages = model->network->languages;
  const bool done = attempt([&] {
    const std::span known(probabilities, languages.size());
    std::ranges::copy(restrict_to(codes ? codes : "", languages, known), out);
  });
  return done ? 0 : -1;
}

int zembrin_log_mel(const LidModel* model, const float* samples, std::size_t count,
                    std::uint32_t rate, float* out) {
  if (!model || !samples || !out || !is_possible(rate)) return -1;
  const bool done = attempt([&] {
    Floats sound = sound_of(samples, count, rate);
    // Cuts the margin off a long sound and fills a short one up with silence.
    sound.resize(kLongest);
    WorkerPool alone(1);
    const Matrix levels = model->network->bands.levels(sound, alone);
    for (std::size_t band = 0; band < levels.columns; ++band) {
      // `levels` has a row for each moment, but the caller gets one band after the other.
      for (std::size_t row = 0; row < levels.rows; ++row) *out++ = levels.from_column(band)[row][0];
    }
  });
  return done ? 0 : -1;
}
