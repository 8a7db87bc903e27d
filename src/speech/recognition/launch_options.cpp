/*
 * Translates the accelerator settings into a ModelSpec, whose own defaults stand wherever the
 * settings choose nothing.
 */
#include "speech/recognition/launch_options.h"

namespace quillvox::recognition {

engine::ModelSpec engine_launch_options(const settings::AppSettings& settings,
                                        std::filesystem::path model) {
  using Accelerator = settings::TranscribeAcceleratorSetting;
  engine::ModelSpec spec{.path = std::move(model)};
  if (settings.transcribe_accelerator == Accelerator::Cpu) {
    spec.backend = engine::EngineBackend::Cpu;
  }
  const auto& gpu = settings.transcribe_gpu_device.name;
  // A device name has no effect unless Gpu is chosen; it may still be set beside another choice.
  if (settings.transcribe_accelerator == Accelerator::Gpu && gpu) {
    spec.device = engine::PreferredDevice{*gpu};
  }
  return spec;
}

}  // namespace quillvox::recognition
