// What the tests of recordings share: a job, its authority, and audio whose every sample is known.
#pragma once

#include <vector>

#include "store/recordings/recording.h"

namespace quillvox::test {

inline float sample_at(std::uint64_t position) {
  return static_cast<float>(position * 2654435761u % 65536) / 65536.0f - 0.5f;
}

inline std::vector<float> audio(std::uint64_t start, std::uint64_t count) {
  std::vector<float> samples(count);
  for (std::uint64_t index = 0; index < count; ++index) samples[index] = sample_at(start + index);
  return samples;
}

inline recordings::JobRecord new_job() {
  recordings::JobRecord job;
  job.identity = {{base::Uuid::random(), base::Uuid::random()},
                  base::Uuid::random(),
                  {base::Uuid::random(), 7}};
  return job;
}

inline recordings::JobRecords owner_of(const recordings::JobRecord& job) {
  return [job](const recordings::DictationId&, bool) { return job; };
}

}  // namespace quillvox::test
