// What the pages are told while a dictation or a file is being transcribed.
#pragma once

#include "base/records.h"

namespace quillvox::commands {

enum class ModelEvent : std::uint8_t { LoadingStarted, LoadingCompleted, LoadingFailed, Unloaded };
TEXTS(ModelEvent, {LoadingStarted, "loading_started"}, {LoadingCompleted, "loading_completed"},
      {LoadingFailed, "loading_failed"}, {Unloaded, "unloaded"})

struct ModelStateChanged {
  static constexpr std::string_view event_name = "model-state-changed";
  ModelEvent event_type{};
  std::optional<std::string> model_id;
  std::optional<std::string> model_name;
  std::optional<std::string> error;
};
RECORD(ModelStateChanged, FIELD(event_type), FIELD(model_id), FIELD(model_name), FIELD(error))

struct StreamTextEvent {
  static constexpr std::string_view event_name = "stream-text-event";
  std::string committed;  // only ever grows
  std::string tentative;  // the rest, which the model may still rewrite
};
RECORD(StreamTextEvent, FIELD(committed), FIELD(tentative))

enum class StreamPhase : std::uint8_t { Listening, Working };
TEXTS(StreamPhase, {Listening, "listening"}, {Working, "working"})
enum class StreamWorkKind : std::uint8_t { Transcribing, Polishing };
TEXTS(StreamWorkKind, {Transcribing, "transcribing"}, {Polishing, "polishing"})

struct StreamPhaseEvent {
  static constexpr std::string_view event_name = "stream-phase-event";
  StreamPhase phase{};
  std::optional<StreamWorkKind> kind;  // only while working
};
RECORD(StreamPhaseEvent, FIELD(phase), FIELD(kind, Omit))

}  // namespace quillvox::commands
