// Everything that a recording needs, with a microphone that hears what a test gives it.
#pragma once

#include <chrono>
#include <stdexcept>
#include <thread>

#include "dictation/recording/dictation_recorder.h"
#include "microphone/scripted_backend.h"
#include "recordings/spoken.h"
#include "support/eventually.h"
#include "support/scripted_pack.h"
#include "support/temporary_folder.h"

namespace quillvox::recording {

using namespace std::chrono_literals;
using tests::eventually;
using tests::ScriptedPack;
using tests::start_scripted_engine;

// Members are built in the order of their declaration below, whatever the initializer list says:
// the folder comes first and the recorder last, because each needs those above it. They are
// destroyed the other way round.
struct Studio {
  explicit Studio(const tests::Script& script = {.text = "hello"})
      : pack(folder.path(), script),
        audio({.settings = settings,
               .speech_pack = pack,
               .models = models,
               .notices = notices,
               .machine = machine,
               .engine = start_scripted_engine(),
               .microphones = microphone}) {
    // A settings store that does not open, or does not take the change, throws here, so no test
    // runs with other settings than these two switched off.
    if (!settings.open() || !settings.update([](auto& all) {
          all.audio_feedback = all.mute_while_recording = false;
        })) {
      throw std::runtime_error("no settings");
    }
  }

  // A dictation that is ready to record.
  struct Dictation {
    recordings::JobRecord job = test::new_job();
    // The same pointer goes into the recorder's request, so a test can still set the flag once the
    // session exists.
    std::shared_ptr<std::atomic<bool>> cancelled = std::make_shared<std::atomic<bool>>(false);
    std::unique_ptr<RecordingSession> session = {};

    // Needs the session that prepare() puts in. The microphone closes before the session, whose
    // result is returned.
    auto end() const {
      session->close_microphone();
      return session->close();
    }
  };
  // Missing conditions become Unavailable; a refusal by the recorder is passed on as it is.
  std::expected<Dictation, RecordingRefusal> prepare() {
    Dictation dictation;
    const auto status = audio.conditions();
    if (!status) return std::unexpected(RecordingRefusal::Unavailable);
    auto session = audio.prepare({dictation.job.identity.dictation, *status, dictation.cancelled});
    if (!session) return std::unexpected(session.error());
    dictation.session = std::move(*session);
    return dictation;
  }
  // The job serves as its own authority here, so the check of who owns the recording finds the
  // same identity.
  std::expected<void, RecordingRefusal> open(const Dictation& dictation) {
    return dictation.session->open(*recordings::start_recording(recording_files, dictation.job,
                                                                test::owner_of(dictation.job)));
  }
  // One that records already.
  Dictation record() {
    auto dictation = prepare();
    if (!dictation || !open(*dictation)) throw std::runtime_error("nothing can be recorded");
    return std::move(*dictation);
  }
  // Each call begins with an empty cache, so nothing that an earlier read checked is taken over.
  std::expected<recordings::RecordingWindow, recordings::RecordingError> read(
      const Dictation& dictation, std::uint64_t start = 0) const {
    const auto& job = dictation.job.identity;
    recordings::RecordingWindowCache cache;
    return recordings::read_window(recording_files, test::owner_of(dictation.job), job.capture_key,
                                   job.dictation, cache, start);
  }

  // Declared first and so destroyed last, after everything that keeps files in it.
  const test::TemporaryFolder folder;
  const std::filesystem::path recording_files = folder / "spool";
  settings::SettingsStore settings{folder.path()};
  ScriptedPack pack;
  models::ModelManager models{
      {.folder = folder / "models", .hub = models::HubCache(folder / "hub")}};
  state::NoticeStore notices{[](const state::NoticesChanged&) {}};
  base::Watch<desktop::SessionState> machine;
  microphone::ScriptedBackend microphone;
  DictationRecorder audio;
};

}  // namespace quillvox::recording
