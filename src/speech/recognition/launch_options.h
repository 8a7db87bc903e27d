// How the settings choose the device that recognises.
#pragma once

#include <filesystem>

#include "speech/engine/supervisor.h"
#include "store/settings/app_settings.h"

namespace quillvox::recognition {

// The model, on the device that the user has chosen.
engine::ModelSpec engine_launch_options(const settings::AppSettings& settings,
                                        std::filesystem::path model);

}  // namespace quillvox::recognition
