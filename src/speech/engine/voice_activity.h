// Detectors that tell, frame by frame, whether somebody speaks. They run in the main process.
//
// A recording in which a detector hears no speech is dropped unrecognised, so both are tuned never
// to miss any; that loud noise sometimes passes is harmless, since the recogniser finds no words in
// it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

#include "speech/engine/engine_error.h"

namespace quillvox::engine {

// Listens to one stream of audio; its memory of what it heard carries over from call to call. Used
// by one thread at a time.
class VadSession {
 public:
  virtual ~VadSession() = default;

  // Takes whole frames and answers for each the probability, 0 to 1, that it holds speech.
  virtual EngineResult<std::vector<float>> feed(std::span<const float> samples) = 0;
  virtual void reset() = 0;  // as newly opened
};

// A detector that any thread may open sessions on, each independent of the others. A session keeps
// what it needs of the detector.
class VadModel {
 public:
  virtual ~VadModel() = default;
  virtual std::uint32_t sample_rate() const = 0;
  virtual std::uint32_t frame_size() const = 0;  // samples
  virtual EngineResult<std::unique_ptr<VadSession>> open_session() const = 0;
};

// The Silero network: frames of 512 samples, speech from a probability above 0.3. Where the neural
// runtime isn't installed, the spectral detector answers in its place, in the same frames.
EngineResult<std::shared_ptr<const VadModel>> load_vad(const std::filesystem::path& weights);
std::filesystem::path default_vad_weights();  // those that the program ships with

// The light one, which needs no files: it answers 0 or 1 for frames of `frame_size` samples.
std::shared_ptr<const VadModel> spectral_vad(std::uint32_t frame_size = 256);

}  // namespace quillvox::engine
