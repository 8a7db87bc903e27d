/*
 * Sets the log level and makes the private data folder. If that fails, the reason goes to stderr
 * and the exit status is 1; otherwise the path is logged and the status is 0.
 */
#include "shell/application.h"

#include <cstdio>
#include <string>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/log.h"

namespace quillvox::shell {

int run_application(const CliArgs& args) {
  if (args.debug) base::set_file_log_level(base::LogLevel::Trace);
  auto root = base::make_private_folders(base::data_root());
  if (!root) {
    std::fprintf(stderr, "The data folder %s can't be used: %s\n", base::data_root().c_str(),
                 std::string(base::file_error_text(root.error())).c_str());
    return 1;
  }
  base::log_diagnostic(base::LogLevel::Info, "data folder " + root->string());
  return 0;
}

}  // namespace quillvox::shell
