/*
 * Keeps a short queue of samples and divides the growth from its oldest to its newest by the time
 * between them.
 */
#include "system/network/download.h"

namespace quillvox::network {

std::optional<double> RateMeter::record(std::uint64_t present, base::MonotonicTime now) {
  using namespace std::chrono_literals;
  // Waiting for the first new byte doesn't count towards the rate.
  if (samples_.empty() && present <= at_first_) return {};
  samples_.emplace_back(now, present);
  while (samples_.size() >= 3 && now - samples_[1].first >= 5s) samples_.pop_front();
  const auto [since, before] = samples_.front();
  if (now - since < 1s) return {};
  // A transfer that began anew has fewer bytes than before; the unsigned difference would wrap.
  const auto came = present > before ? present - before : 0;
  return double(came) / std::chrono::duration<double>(now - since).count();
}

}  // namespace quillvox::network
