// The speech model with which the command-line tool makes texts of recordings.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "speech/engine/supervisor.h"
#include "speech/models/model_manager.h"
#include "store/settings/app_settings.h"

namespace quillvox::program {

// Used by one thread at a time; its calls block. The errors are for the user.
class ToolModel {
 public:
  ToolModel(models::ModelManager& models, std::shared_ptr<const settings::AppSettings> settings,
            engine::EngineHandle engine)
      : models_(models), settings_(std::move(settings)), engine_(std::move(engine)) {}

  // Without a device (its place in the engine's list) the settings decide.
  std::expected<engine::LoadedInfo, std::string> load(const std::string& id,
                                                      std::optional<std::uint64_t> device = {});
  bool is_loaded() const { return engine_->loaded_info().has_value(); }

  // The text of a recording at 16 kHz, as one line. `progress` is told after each chunk how many
  // samples are done.
  using Progress = std::function<void(std::size_t samples)>;
  std::expected<std::string, std::string> transcribe(std::span<const float> samples,
                                                     const Progress& progress);

 private:
  std::expected<engine::Transcript, std::string> hear(std::span<const float> samples);

  models::ModelManager& models_;
  const std::shared_ptr<const settings::AppSettings> settings_;
  const engine::EngineHandle engine_;
};

}  // namespace quillvox::program
