// One running copy for each user, and one for each data folder: a later start hands its words to
// the first and ends.
#pragma once

#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace quillvox::program {

class SingleInstance {
 public:
  using Arguments = std::vector<std::string>;
  using Claim = std::expected<std::unique_ptr<SingleInstance>, std::string>;

  // Answers this process's claim, or null when another copy runs and has taken the arguments. The
  // folder holds the lock and the socket: the user's runtime folder. The data's has a lock of its
  // own: the runtime folder is another one in a container, under cron or after `su`, and two copies
  // would take each other's live dictations for interrupted ones. The error is a text for the user.
  static Claim claim(const std::filesystem::path& folder, const std::filesystem::path& data,
                     const Arguments& arguments);

  // Where the data lie, without any link.
  const std::filesystem::path& data() const { return data_; }

  // In a child, before it runs another version: that one then has the place of this process.
  void hand_down() const;

  // Answers later starts for as long as the thread lives, which mustn't outlive the claim. Until
  // then, and between two such threads, they wait; when this process ends, one takes its place.
  [[nodiscard]] std::jthread serve(std::function<void(const Arguments&)> started_again) const;

  // Instead: tells, once, that a later start is waiting to take this process's place.
  [[nodiscard]] std::jthread make_way(std::function<void()> wanted) const;

 private:
  SingleInstance(base::FileLock lock, base::FileDescriptor socket, std::filesystem::path data,
                 base::FileLock data_lock);
  static std::unique_ptr<SingleInstance> handed_down(const std::filesystem::path& data);
  bool wait_for_start(const std::stop_token& stop) const;  // false: stopped
  base::FileLock lock_;
  base::FileDescriptor socket_;
  std::filesystem::path data_;
  base::FileLock data_lock_;
};

std::filesystem::path runtime_folder();

}  // namespace quillvox::program
