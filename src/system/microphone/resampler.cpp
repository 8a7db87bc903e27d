/*
 * Converts samples to the wanted rate and cuts them into chunks of equal size. push() feeds the
 * converter in steps, or goes straight to collect() when the rates are equal; collect() fills one
 * chunk across calls and hands it over when full. flush() drains the converter and the unfinished
 * chunk, after which reset() has to come before the next push().
 */
#include "system/microphone/resampler.h"

#include <soxr.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace quillvox::microphone {

void Resampler::Free::operator()(soxr* converter) const {
  soxr_delete(converter);
}

std::expected<Resampler, std::string> Resampler::create(std::uint32_t native_rate,
                                                        std::uint32_t rate, std::size_t chunk) {
  Resampler result;
  result.chunk_size_ = chunk;
  result.chunk_.reserve(chunk);
  if (native_rate == rate) return result;
  // Output samples per input sample: from 48000 to 16000 it is 1/3.
  result.ratio_ = double(rate) / native_rate;
  soxr_error_t error = nullptr;
  const auto format = soxr_io_spec(SOXR_FLOAT32_I, SOXR_FLOAT32_I);
  const auto quality = soxr_quality_spec(SOXR_HQ, 0);
  result.converter_.reset(soxr_create(native_rate, rate, 1, &error, &format, &quality, nullptr));
  if (error) return std::unexpected(std::string(error));
  return result;
}

void Resampler::push(std::span<const float> samples, const Receiver& receiver) {
  if (!converter_) return collect(samples, receiver);
  // In small steps, so that the sink gets the first chunk of a long backlog soon and the buffer
  // stays small.
  constexpr std::size_t kStep = 4096;
  while (!samples.empty()) {
    const auto step = samples.first(std::min(samples.size(), kStep));
    convert(step, receiver);
    samples = samples.subspan(step.size());
  }
}

void Resampler::flush(const Receiver& receiver) {
  // The empty span becomes a null input, which tells soxr that the signal has ended.
  if (converter_) convert({}, receiver);
  if (chunk_.empty()) return;
  // Read before the resize, which appends the zeros. With 480 per chunk and 100 left over, the
  // receiver gets 480 samples, 100 of them real.
  const std::size_t real = chunk_.size();
  chunk_.resize(chunk_size_);
  receiver(chunk_, real);
  chunk_.clear();
}

// Also drops a chunk left behind when the receiver threw, since the clearing after the call was
// skipped then.
void Resampler::reset() {
  chunk_.clear();
  if (converter_) soxr_clear(converter_.get());
}

// Without samples: draws out what the converter holds back.
void Resampler::convert(std::span<const float> samples, const Receiver& receiver) {
  const float* input = samples.empty() ? nullptr : samples.data();
  std::size_t left = samples.size();
  // A full step of 4096 at a ratio of 1/3 gives 1366 + 1024 = 2390. Output beyond the room isn't
  // lost, as the loop asks again.
  const std::size_t room = std::size_t(std::ceil(left * ratio_)) + 1024;
  converted_.resize(room);
  std::size_t taken = 0, made = 0;
  do {
    if (auto* error =
            soxr_process(converter_.get(), input, left, &taken, converted_.data(), room, &made)) {
      throw std::runtime_error(std::string("resampler error: ") + error);
    }
    collect(std::span(converted_).first(made), receiver);
    if (input) input += taken;
    // Goes on until the input is used up and a round yields nothing, so a flush takes as many
    // rounds as the converter needs.
    left -= taken;
  } while (left > 0 || made > 0);
}

void Resampler::collect(std::span<const float> samples, const Receiver& receiver) {
  // With 300 of 480 held and 400 arriving, 180 complete the chunk and the other 220 start the next
  // one.
  while (!samples.empty()) {
    const auto part = samples.first(std::min(samples.size(), chunk_size_ - chunk_.size()));
    chunk_.insert(chunk_.end(), part.begin(), part.end());
    samples = samples.subspan(part.size());
    if (chunk_.size() < chunk_size_) return;
    receiver(chunk_, chunk_size_);
    chunk_.clear();
  }
}

}  // namespace quillvox::microphone
