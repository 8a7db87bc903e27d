// What can be done from the tray.
#pragma once

#include <optional>
#include <string>
#include <variant>

#include "base/records.h"
#include "dictation/state/dictation_view.h"
#include "speech/pack/preparation_view.h"
#include "store/settings/app_settings.h"
#include "system/desktop/active_window.h"

namespace quillvox::commands {

// The tray's page reads its snapshot anew.
inline constexpr std::string_view kTrayRefresh = "tray-refresh";

// From the moment when the tray's window or menu opens until it closes. What a page of an earlier
// showing asks for is refused.
struct TrayShowing {
  base::Uuid session;
  std::optional<desktop::ActiveWindow> target;  // the window in front then, if it isn't our own
};

class TrayControls {
 public:
  virtual ~TrayControls() = default;
  virtual std::optional<TrayShowing> showing() = 0;
  virtual void close(const base::Uuid& session) = 0;
  virtual void open_main_window(std::string address) = 0;  // such as "#settings"; "": where it was
  virtual void quit() = 0;
};

struct TrayOpen {};
struct TrayClose {};
struct TrayQuit {};
struct TraySettings {};
struct TrayDetail {};  // the last text, in the main window
struct TrayCopy {};    // the last text, onto the clipboard
struct TrayStart {};
struct TrayStop {
  std::string job;  // the generation of the dictation
};
struct TrayCancel {
  std::string job;
};
struct TrayPrivacy {
  bool enabled = false;  // without saving
};
struct TraySpeech {
  std::string language;  // as in the settings
};
struct TrayDownload {};  // the speech model
struct TrayConfirm {     // that it is larger than it was said to be
  std::string id, revision;
};
struct TrayPause {
  std::string id;  // of the preparation
};
struct TrayResume {
  std::string id;
};
RECORD_AS(TrayStop, "TrayAction::Stop", Strict, FIELD(job))
RECORD_AS(TrayCancel, "TrayAction::Cancel", Strict, FIELD(job))
RECORD_AS(TrayPrivacy, "TrayAction::Privacy", Strict, FIELD(enabled))
RECORD_AS(TraySpeech, "TrayAction::Language", Strict, FIELD(language))
RECORD_AS(TrayConfirm, "TrayAction::Confirm", Strict, FIELD(id), FIELD(revision))
RECORD_AS(TrayPause, "TrayAction::Pause", Strict, FIELD(id))
RECORD_AS(TrayResume, "TrayAction::Resume", Strict, FIELD(id))
using TrayAction = std::variant<TrayOpen, TrayClose, TrayQuit, TraySettings, TrayDetail, TrayCopy,
                                TrayStart, TrayStop, TrayCancel, TrayPrivacy, TraySpeech,
                                TrayDownload, TrayConfirm, TrayPause, TrayResume>;
UNION(TrayAction, "kind", "open", "close", "quit", "settings", "detail", "copy", "start", "stop",
      "cancel", "privacy", "language", "download", "confirm", "pause", "resume")

// All that the tray's page shows.
struct TraySnapshot {
  std::string session;
  std::string locale;
  settings::Theme theme{};
  std::string language;              // of the dictations
  std::vector<std::string> spoken;   // which "auto" chooses from
  std::optional<std::string> key;    // of dictations
  std::optional<std::string> mouse;  // the button that does the same, such as "back"
  bool onboarding = false;           // the setup is complete
  bool without_saving = false;
  std::optional<std::string> job;  // the generation of the live dictation
  state::DictationPhase phase{};
  bool has_last = false;
  std::optional<pack::PreparationView> preparation;
};
RECORD(TraySnapshot, FIELD(session), FIELD(locale), FIELD(theme), FIELD(language), FIELD(spoken),
       FIELD(key), FIELD(mouse), FIELD(onboarding), FIELD(without_saving, "withoutSaving"),
       FIELD(job), FIELD(phase), FIELD(has_last, "hasLast"), FIELD(preparation))

struct TrayRequest {
  std::string session;
  TrayAction action;
};
RECORD(TrayRequest, FIELD(session), FIELD(action))

}  // namespace quillvox::commands
