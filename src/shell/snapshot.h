// The state of the program, as the pages see it.
#pragma once

#include <expected>

#include "commands/product_state.h"
#include "profile/auth_error.h"
#include "shell/dictation_parts.h"
#include "shell/profile_parts.h"

namespace quillvox::shell {

// Without a profile or a dictation it says less.
std::expected<commands::ProductSnapshot, profile::AuthError> take_snapshot(
    const settings::SettingsStore& settings, settings::ProductSettingsOwner& product_settings,
    speech_pack::SpeechPack& speech_pack, ProfileParts* profile, DictationParts* dictation);

}  // namespace quillvox::shell
