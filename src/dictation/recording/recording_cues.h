// The short sounds that say when to speak and that the recording is over.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "store/settings/app_settings.h"

namespace quillvox::recording {

enum class RecordingCue : std::uint8_t { Start, Stop };

// How they sound, as the settings have it.
struct CueSounds {
  explicit CueSounds(const settings::AppSettings& settings)
      : theme(settings.sound_theme),
        volume(settings.audio_feedback_volume),
        device(settings.selected_output_device) {}

  settings::SoundTheme theme;
  float volume;                       // a factor
  std::optional<std::string> device;  // by its name; none, or one that is gone: the system's choice
};

// Any thread may call it; it returns at once. A cue that is a second late is worse than none, and
// `wanted` is asked right before it sounds.
void play(RecordingCue cue, const CueSounds& sounds, std::function<bool()> wanted);

// Returns once it has sounded, or can't.
void try_out(RecordingCue cue, const CueSounds& sounds);

// The user's own sound, for the theme "custom": a file in the data folder.
std::filesystem::path own_cue(RecordingCue cue);

}  // namespace quillvox::recording
