// One running copy for each user: a later start hands its words to the first and ends.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace quillvox::shell {

class SingleInstance {
 public:
  using Arguments = std::vector<std::string>;
  using Claim = std::expected<std::unique_ptr<SingleInstance>, std::string>;

  // Answers this process's claim, or null when another copy runs and has taken the arguments. The
  // folder holds the lock and the socket: the user's runtime folder. The error is a text for the
  // user.
  static Claim claim(const std::filesystem::path& folder, const Arguments& arguments);

  // Answers later starts for as long as the thread lives, which mustn't outlive the claim. Until
  // then, and between two such threads, they wait; when this process ends, one takes its place.
  [[nodiscard]] std::jthread serve(std::function<void(const Arguments&)> started_again) const;

 private:
  SingleInstance(base::FileLock lock, base::FileDescriptor socket);
  base::FileLock lock_;
  base::FileDescriptor socket_;
};

std::filesystem::path runtime_folder();

}  // namespace quillvox::shell
