// What the core tells the pages without being asked.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/records.h"
#include "store/settings/settings_store.h"

namespace quillvox::commands {

// A record of the log, while the program is being debugged.
struct LogRecord {
  static constexpr std::string_view event_name = "log-record";
  base::LogLevel level{};
  std::string text;
};
RECORD(LogRecord, FIELD(level), FIELD(text))

// At which of its words or sources the import of a dictionary failed.
inline constexpr std::string_view kImportRefused = "dictionary-import-refused";

struct Event {
  enum To : std::uint8_t { Main, Indicator, Both, Tray };

  std::string_view name;
  records::TypeOf payload;  // null: nothing
  To to;
};
// Every event that a page may listen to.
std::span<const Event> all_events();

// Sends each event to the windows that listen for it. Any thread may call it; nothing waits, and
// an event for a page that isn't there is lost.
class Events {
 public:
  using Send =
      std::function<void(std::string_view window, std::string_view event, std::string payload)>;
  explicit Events(Send send) : send_(std::move(send)) {}

  template <class Event>
  void emit(const Event& event) const {
    emit(Event::event_name, records::to_json(event));
  }
  void emit(std::string_view event, const std::string& payload) const;
  void emit(const settings::SettingsUpdate& update) const;  // one for each changed setting

 private:
  Send send_;
};

}  // namespace quillvox::commands
