// One running copy for each user: a later start hands its words to the first and ends.
#pragma once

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

  // Answers this process's claim, or nothing when another copy runs and has taken the arguments.
  // The folder holds the lock and the socket: the user's runtime folder.
  static std::unique_ptr<SingleInstance> claim(const std::filesystem::path& folder,
                                               const Arguments& arguments);
  ~SingleInstance();

  // Begins to answer later starts, each on a thread of ours. They wait until this is called.
  void serve(std::function<void(const Arguments&)> started_again);

 private:
  SingleInstance(base::FileLock lock, base::FileDescriptor socket);
  base::FileLock lock_;
  base::FileDescriptor socket_;
  std::jthread thread_;
};

std::filesystem::path runtime_folder();

}  // namespace quillvox::shell
