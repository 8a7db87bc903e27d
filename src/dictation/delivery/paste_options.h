// How the user wants texts to be put in. No page shows these settings; those who know them write
// them into the settings' file.
#pragma once

#include <algorithm>
#include <chrono>
#include <optional>

#include "store/settings/app_settings.h"

namespace quillvox::delivery {

struct PasteOptions {
  settings::PasteMethod method = settings::PasteMethod::CtrlV;
  bool keeps_text = false;  // on the clipboard, in place of what the user had there
  // For programs that fetch the text late, or several times: the user's clipboard comes back when
  // the fetching has ended, and not after a fixed time.
  bool reliable = false;
  std::optional<settings::AutoSubmitKey> submit;  // pressed after the text has arrived
  std::chrono::milliseconds delay_before{0}, delay_after{0};

  static PasteOptions from(const settings::AppSettings& settings) {
    constexpr std::uint64_t kLongestDelay = 10'000;
    PasteOptions options{
        .method = settings.paste_method,
        .keeps_text = settings.clipboard_handling == settings::ClipboardHandling::CopyToClipboard,
        .reliable = settings.reliable_paste};
    if (settings.auto_submit) options.submit = settings.auto_submit_key;
    // The usual way needs no pause, unless the user has asked for one.
    const settings::AppSettings usual;
    const auto pause = [&](std::uint64_t settings::AppSettings::*chosen) {
      const bool is_needed =
          options.method != settings::PasteMethod::CtrlV || settings.*chosen != usual.*chosen;
      return std::chrono::milliseconds(is_needed ? std::min(settings.*chosen, kLongestDelay) : 0);
    };
    options.delay_before = pause(&settings::AppSettings::paste_delay_ms);
    options.delay_after = pause(&settings::AppSettings::paste_delay_after_ms);
    return options;
  }
};

}  // namespace quillvox::delivery
