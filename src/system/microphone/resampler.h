// Turns the device's samples into chunks of one size at the wanted rate.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct soxr;

namespace quillvox::microphone {

// Used by one thread at a time. What the receiver throws passes through and leaves the rest of the
// samples undelivered.
class Resampler {
 public:
  // `samples` is always a whole chunk; only the first `real` ones are real.
  using Receiver = std::function<void(std::span<const float> samples, std::size_t real)>;

  static std::expected<Resampler, std::string> create(std::uint32_t native_rate, std::uint32_t rate,
                                                      std::size_t chunk);

  void push(std::span<const float> samples, const Receiver& receiver);
  // Ends the recording: hands over what is still inside, the last chunk filled up with zeros. All
  // chunks together are as long as the samples that went in.
  void flush(const Receiver& receiver);
  void reset();  // before the next recording

 private:
  Resampler() = default;
  void convert(std::span<const float> samples, const Receiver& receiver);
  void collect(std::span<const float> samples, const Receiver& receiver);

  struct Free {
    void operator()(soxr* converter) const;
  };
  std::unique_ptr<soxr, Free> converter_;  // none when the rates are equal
  double ratio_ = 1;
  std::size_t chunk_size_ = 0;
  std::vector<float> chunk_;
  std::vector<float> converted_;
};

}  // namespace quillvox::microphone
