#include "dictation/shortcut/active_dictation.h"

#include <algorithm>

#include "base/log.h"
#include "system/desktop/active_window.h"

namespace quillvox::shortcut {

using job::AuthError;
using job::CaptureStyle;
using job::CaptureToken;

namespace {

void warn(std::string_view what, const AuthError& error) {
  base::log_diagnostic(base::LogLevel::Warn, std::string(what) + ": " +
                                                 std::string(profile::auth_error_code(error.kind)));
}

}  // namespace

std::expected<CaptureToken, AuthError> start_dictation_here(DictationControl& control,
                                                            CaptureStyle style) {
  job::StartRequest request{.style = style};
  if (auto x = desktop::X11Connection::open()) request.target = desktop::active_window(*x);
  return control.start_capture(request);
}

void toggle_active_dictation(DictationControl& control) {
  if (auto token = control.active_capture()) {
    control.terminate_capture(*token);
  } else if (auto started = start_dictation_here(control, CaptureStyle::HandsFree); !started) {
    warn("Product dictation unavailable", started.error());
  }
}

void cancel_active_dictation(DictationControl& control) {
  auto token = control.cancel_live_capture();
  if (!token) return;
  if (auto retired = control.retire_job(*token); !retired) {
    warn("Product cancellation failed", retired.error());
  }
}

void handle_second_instance(std::span<const std::string> arguments, DictationControl& control,
                            const std::function<void()>& show_main_window) {
  auto asks_for = [&](std::string_view word) { return std::ranges::count(arguments, word) > 0; };
  if (asks_for("--toggle-transcription") || asks_for("--toggle-post-process")) {
    toggle_active_dictation(control);
  } else if (asks_for("--cancel")) {
    cancel_active_dictation(control);
  } else {
    show_main_window();
  }
}

}  // namespace quillvox::shortcut
