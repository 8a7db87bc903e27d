// A web server for a folder. file_server.py beside this file tells what can be wrong with it; the
// test that uses it is compiled with its path as FILE_SERVER.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

#include "base/child_process.h"

namespace quillvox::test {

class FileServer {
 public:
  // With a folder for certificates, made where there are none, it speaks TLS.
  explicit FileServer(const std::filesystem::path& folder,
                      const std::filesystem::path& certificates = {})
      : process_(start(folder, certificates)), output_(process_.take_output()) {
    for (char c; read(output_.get(), &c, 1) == 1 && c != '\n';) address_ += c;
  }

  std::string operator/(const std::string& path) const { return address_ + "/" + path; }

 private:
  static base::ChildProcess start(const std::filesystem::path& folder,
                                  const std::filesystem::path& certificates) {
    std::vector<std::string> arguments{FILE_SERVER, folder};
    if (!certificates.empty()) arguments.insert(arguments.end(), {"--certificates", certificates});
    return base::ChildProcess::start(
               {.program = "/usr/bin/python3", .arguments = arguments, .keep_errors = true})
        .value();
  }

  base::ChildProcess process_;
  base::FileDescriptor output_;
  std::string address_;
};

}  // namespace quillvox::test
