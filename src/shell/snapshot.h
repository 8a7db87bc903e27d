// The state of the program, as the pages see it.
#pragma once

#include <expected>

#include "commands/product_state.h"
#include "profile/auth_error.h"
#include "shell/dictation.h"
#include "shell/profile.h"

namespace quillvox::shell {

// Without a profile or a dictation it says less.
std::expected<commands::ProductSnapshot, profile::AuthError> take_snapshot(
    const settings::SettingsStore& settings, settings::ProductSettingsOwner& product_settings,
    speech_pack::SpeechPack& speech_pack, Profile* profile, Dictation* dictation);

}  // namespace quillvox::shell
