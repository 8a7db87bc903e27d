// What recognises as a test tells it to.
#pragma once

#include <fstream>
#include <stdexcept>

#include "speech/engine/supervisor.h"
#include "speech/engine/voice_activity.h"
#include "speech/pack/pack_builder.h"
#include "speech/pack/speech_pack.h"
#include "support/eventually.h"
#include "support/scripted_model.h"

namespace quillvox::tests {

// A speech pack of a scripted recogniser and the real speech detector.
class ScriptedPack {
 public:
  ScriptedPack(const std::filesystem::path& folder, const Script& script)
      : speech_pack(build(folder, script)) {
    if (!eventually([&] { return speech_pack.ready().has_value(); })) {
      throw std::runtime_error("the speech pack isn't ready");
    }
  }

 private:
  static pack::SpeechPack::Places build(const std::filesystem::path& folder, const Script& script) {
    const ScriptedModel model(script);
    const auto sources = model.path().parent_path();
    std::ofstream(sources / "LICENSE") << "free";
    std::ofstream(folder / "vad.txt") << "free as well";
    const auto pack = folder / "speech-pack", deployment = folder / "deployment.json";
    const auto built = pack::build_pack(
        {sources, engine::default_vad_weights(), folder / "vad.txt", folder / "key"}, pack,
        deployment);
    if (!built) throw std::runtime_error(built.error());
    return {deployment, pack, "0.12.16"};
  }

 public:
  pack::SpeechPack speech_pack;
};

inline engine::EngineHandle start_scripted_engine() {
  auto engine = engine::EngineSupervisor::start({.worker = scripted_worker()});
  if (!engine) throw std::runtime_error(engine.error());
  return *engine;
}

}  // namespace quillvox::tests
