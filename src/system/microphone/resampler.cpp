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
                                                        std::uint32_t rate,
                                                        std::size_t frames_per_chunk,
                                                        std::uint16_t channels) {
  Resampler result;
  result.channels_ = channels;
  result.chunk_samples_ = frames_per_chunk * channels;
  result.chunk_.reserve(result.chunk_samples_);
  if (native_rate == rate) return result;
  result.ratio_ = double(rate) / native_rate;
  soxr_error_t error = nullptr;
  const auto format = soxr_io_spec(SOXR_FLOAT32_I, SOXR_FLOAT32_I);
  const auto quality = soxr_quality_spec(SOXR_HQ, 0);
  result.converter_.reset(
      soxr_create(native_rate, rate, channels, &error, &format, &quality, nullptr));
  if (error) return std::unexpected(std::string(error));
  return result;
}

void Resampler::push(std::span<const float> samples, const Receiver& receiver) {
  if (!converter_) return collect(samples, receiver);
  // In small steps, so that the sink gets the first chunk of a long backlog soon and the buffer
  // stays small.
  constexpr std::size_t kStepFrames = 4096;
  while (!samples.empty()) {
    const auto step = samples.first(std::min(samples.size(), kStepFrames * channels_));
    convert(step, receiver);
    samples = samples.subspan(step.size());
  }
}

void Resampler::flush(const Receiver& receiver) {
  if (converter_) convert({}, receiver);
  if (chunk_.empty()) return;
  const auto frames = chunk_.size() / channels_;
  chunk_.resize(chunk_samples_);
  receiver(chunk_, frames);
  chunk_.clear();
}

void Resampler::reset() {
  chunk_.clear();
  if (converter_) soxr_clear(converter_.get());
}

// Without samples: draws out what the converter holds back.
void Resampler::convert(std::span<const float> samples, const Receiver& receiver) {
  const float* input = samples.empty() ? nullptr : samples.data();
  std::size_t left = samples.size() / channels_;
  const std::size_t room = std::size_t(std::ceil(left * ratio_)) + 1024;
  converted_.resize(room * channels_);
  std::size_t taken = 0, made = 0;
  do {
    if (auto* error =
            soxr_process(converter_.get(), input, left, &taken, converted_.data(), room, &made)) {
      throw std::runtime_error(std::string("resampler error: ") + error);
    }
    collect(std::span(converted_).first(made * channels_), receiver);
    if (input) input += taken * channels_;
    left -= taken;
  } while (left > 0 || made > 0);
}

void Resampler::collect(std::span<const float> samples, const Receiver& receiver) {
  while (!samples.empty()) {
    const auto part = samples.first(std::min(samples.size(), chunk_samples_ - chunk_.size()));
    chunk_.insert(chunk_.end(), part.begin(), part.end());
    samples = samples.subspan(part.size());
    if (chunk_.size() < chunk_samples_) return;
    receiver(chunk_, chunk_samples_ / channels_);
    chunk_.clear();
  }
}

}  // namespace quillvox::microphone
