// Files that come over the network, and go on where they stopped.
#pragma once

#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "system/network/network.h"

namespace quillvox::network {

struct Download {
  Request from;
  // What an earlier try left there counts, so its name must tell which file it is part of.
  std::filesystem::path partial;
  std::optional<std::uint64_t> size = {};
  std::optional<std::string> sha256 = {};  // 64 lower-case hexadecimal digits
};

// Told at the beginning and at the end, while data comes every 100 ms, and else once a second.
using Progress = std::function<void(std::uint64_t present, std::optional<std::uint64_t> total)>;

// Once it succeeds, `partial` is whole, checked and on the disk; the caller gives it its name.
// After a failure it holds what is still good for the next try.
Done download(const Download& wanted, const base::OperationBudget& budget,
              const Progress& progress);

// How much must be freed there before so much more fits. What a full disk would end, above all
// dictation, keeps 500 MB.
std::uint64_t missing_space(const std::filesystem::path& folder, std::uint64_t more);

// How fast something comes, over the last five seconds.
class RateMeter {
 public:
  explicit RateMeter(std::uint64_t present) : at_first_(present) {}
  // Bytes a second; nothing during the first one.
  std::optional<double> record(std::uint64_t present, base::MonotonicTime now);

 private:
  std::uint64_t at_first_;
  std::deque<std::pair<base::MonotonicTime, std::uint64_t>> samples_;
};

}  // namespace quillvox::network
