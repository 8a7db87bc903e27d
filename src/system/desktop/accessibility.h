// What programs tell assistive technology about their text fields: which one has the focus, its
// text and its caret. Many programs tell nothing; that is no error.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/watch.h"

namespace quillvox::desktop {

// A part of a program's window. Equal values: the same part.
struct AccessibleElement {
  std::string program;  // on the accessibility bus
  std::string path;

  bool operator==(const AccessibleElement&) const = default;
};

struct AccessibleWindow {
  AccessibleElement element;
  pid_t process = 0;  // 0: there is none

  bool operator==(const AccessibleWindow&) const = default;
};

enum class FocusKind : std::uint8_t {
  Untold,     // the program tells nothing, or not enough
  TextField,  // takes text
  // Takes text as well, but by keys of its own: Ctrl+V means something else there. What stands in
  // it changes all the time.
  Terminal,
  Other,  // known to take no text from us: a button, a password, a field that is read-only
};
struct Focus {
  FocusKind kind = FocusKind::Untold;
  AccessibleElement element;  // unless untold
  bool operator==(const Focus&) const = default;
};

enum class Insertion : std::uint8_t {
  Done,
  Refused,    // the field doesn't have the text
  Uncertain,  // the program hangs, and may still insert the text when it goes on
};

enum class FieldEvent : std::uint8_t { Text, Selection, State, FocusMoved };

std::size_t utf16_units(std::string_view text);  // UTF-8

// Any thread may call it (subscriptions must end first), and waits at most half a second for a
// program that hangs.
class Accessibility {
 public:
  static std::unique_ptr<Accessibility> connect();  // none: this desktop has no accessibility
  ~Accessibility();

  // The window that the user works in, on whatever display, as its program tells. The first call
  // waits for all programs.
  base::Watch<AccessibleWindow>& active_window();
  // Asks all programs again: one that starts may show its window before it tells of anything.
  AccessibleWindow look_for_active_window();

  Focus focus(pid_t program);
  FocusKind kind(const AccessibleElement& element);  // Other also when it lost the focus

  // Places in a text are counted as the program does it: in characters, or in units of UTF-16.
  // What an insertion would replace: the selection, or nothing at the caret.
  struct Range {
    int from = 0, to = 0;
  };
  std::optional<Range> selection(const AccessibleElement& field);
  std::optional<int> caret(const AccessibleElement& field);  // where that begins
  std::optional<std::string> text(const AccessibleElement& field, int from, int to);
  std::optional<int> length(const AccessibleElement& field);
  // In place of the selection, or at the caret.
  Insertion insert(const AccessibleElement& field, std::string_view text);

  // Calls back, from a thread of its own, when the user or the program changes the field, or when
  // another one of the same program gets the focus.
  [[nodiscard]] base::Subscription watch(const AccessibleElement& field,
                                         std::function<void(FieldEvent)> callback);

 private:
  struct State;
  explicit Accessibility(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::desktop
