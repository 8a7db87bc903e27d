#include "dictation/shortcut/active_dictation.h"

#include <algorithm>

#include "base/log.h"

namespace quillvox::shortcut {

using job::DictationId;
using job::DictationStyle;
using job::Refused;

namespace {

void warn(std::string_view what, const Refused& error) {
  base::log_diagnostic(base::LogLevel::Warn,
                       std::string(what) + ": " + std::string(profile::refusal_code(error.kind)));
}

}  // namespace

std::expected<DictationId, Refused> start_dictation_here(DictationControl& control,
                                                         DictationStyle style) {
  return control.start({.style = style, .is_for_front = true});
}

void toggle_active_dictation(DictationControl& control) {
  const auto started = start_dictation_here(control, DictationStyle::HandsFree);
  if (started) return;
  const auto dictation = control.latest_live();
  if (started.error() == Refused::CoordinationRequired && dictation) {
    control.finish(*dictation);
  } else {
    warn("Product dictation unavailable", started.error());
  }
}

void cancel_active_dictation(DictationControl& control) {
  auto dictation = control.cancel_latest();
  if (!dictation) return;
  if (auto retired = control.retire_job(*dictation); !retired) {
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
