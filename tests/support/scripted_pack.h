// What recognises as a test tells it to.
#pragma once

#include <fstream>
#include <stdexcept>

#include "speech/engine/supervisor.h"
#include "speech/engine/voice_activity.h"
#include "speech/pack/pack_builder.h"
#include "speech/pack/place.h"
#include "speech/pack/speech_pack.h"
#include "support/scripted_model.h"

namespace quillvox::tests {

// A speech pack of a scripted recogniser and the real speech detector.
class ScriptedPack final : public pack::SpeechPack {
 public:
  // Builds a pack in the folder, which must exist already, and opens it. A failure leaves as an
  // exception, so there is no half-made object.
  ScriptedPack(const std::filesystem::path& folder, const Script& script)
      : pack_(build(folder, script)) {
    // The pack is complete by now, so whoever looks at the preparation finds it Ready from the
    // start.
    view_.change([](pack::PreparationView& view) {
      view.phase = pack::PreparationPhase::Ready;
      return true;
    });
  }

  std::expected<std::shared_ptr<const pack::VerifiedPack>, pack::PreparationError> ready()
      override {
    // Checked anew at each call, so a pack that no longer passes is answered with the error
    // instead of the pointer kept since the start.
    if (const auto checked = pack_->recheck(); !checked) return std::unexpected(checked.error());
    return pack_;
  }

 private:
  static std::shared_ptr<const pack::VerifiedPack> build(const std::filesystem::path& folder,
                                                         const Script& script) {
    // Its folder goes when this function returns, together with the LICENSE added below, so
    // build_pack has to run while it is alive.
    const ScriptedModel model(script);
    const auto sources = model.path().parent_path();
    std::ofstream(sources / "LICENSE") << "free";
    std::ofstream(folder / "vad.txt") << "free as well";
    const auto place = pack::program_place(folder, folder);
    const auto built = pack::build_pack(
        {sources, engine::default_vad_weights(), folder / "vad.txt", folder / "key"}, place.shipped,
        place.deployment);
    if (!built) throw std::runtime_error(built.error());
    const auto version = pack::versions_of(place, "0.12.16").at(0);
    return pack::VerifiedPack::open(version.index, version.folder / "files",
                                    version.publisher.roles)
        .value();
  }

  const std::shared_ptr<const pack::VerifiedPack> pack_;
};

// A failed start throws, so a test gets no empty handle to go on with.
inline engine::EngineHandle start_scripted_engine() {
  auto engine = engine::EngineSupervisor::start({.worker = scripted_worker()});
  if (!engine) throw std::runtime_error(engine.error());
  return *engine;
}

}  // namespace quillvox::tests
