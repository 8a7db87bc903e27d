// Another reader of the log beside its file.
#pragma once

#include <functional>
#include <string_view>

#include "base/log.h"

namespace quillvox::base {

// Gets each record that is for the file; nobody does: {}. Called from any thread, so it must be
// short and must not log.
using LogListener = std::function<void(LogLevel level, std::string_view text)>;
void set_log_listener(LogListener listener);

}  // namespace quillvox::base
