// The practice at the end of the setup: a text field of the program's own, laid over the page, that
// the user dictates into. "Trial" in the names that travel means this practice.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "base/records.h"
#include "dictation/state/dictation_view.h"
#include "store/profile/refused.h"

namespace quillvox::commands {

// In CSS pixels of the page.
struct PageArea {
  double x = 0, y = 0, width = 0, height = 0;
};
RECORD_AS(PageArea, "Rect", Strict | NoArray, FIELD(x), FIELD(y), FIELD(width), FIELD(height))

enum class NativeTheme : std::uint8_t { Light, Dark };
TEXTS(NativeTheme, {Light, "light"}, {Dark, "dark"})

// Where the page wants the field, and what the field says. `sequence` grows with each.
struct PracticeLayout {
  records::Counter sequence;
  records::Counter placement;  // the field's, when the page measured
  PageArea area;               // of the element that the field covers
  PageArea visible;            // what scrolling leaves in sight around it
  bool hidden = false;
  std::string label;  // for screen readers, as the description
  std::string description;
  std::string placeholder;  // shown while the field is empty
  NativeTheme theme{};
};
RECORD_AS(PracticeLayout, "TrialLayout", Strict | NoArray, FIELD(sequence),
          FIELD(placement, "placementEpoch"), FIELD(area, "rectCss"), FIELD(visible, "clipCss"),
          FIELD(hidden), FIELD(label), FIELD(description), FIELD(placeholder), FIELD(theme))

// ---- What the page hears ----

// The field stands elsewhere than the page wants it: it is to send its layout again.
inline constexpr std::string_view kPracticeLayoutWanted = "tamsel-trial-layout";

struct PracticeFocus {
  static constexpr std::string_view event_name = "tamsel-trial-focus";
  base::Uuid context;
  bool focused = false;
};
RECORD(PracticeFocus, FIELD(context, "contextToken"), FIELD(focused))

// Tab was pressed in the field: the page takes the focus, at the element before or after it.
struct PracticeTab {
  static constexpr std::string_view event_name = "tamsel-trial-tab";
  base::Uuid context;
  bool backwards = false;
};
RECORD(PracticeTab, FIELD(context, "contextToken"), FIELD(backwards))

// The dictated text stands in the field, or was lost.
struct PracticeFinished {
  static constexpr std::string_view event_name = "tamsel-trial-finished";
  base::Uuid context;
  bool verified = false;
};
RECORD(PracticeFinished, FIELD(context, "contextToken"), FIELD(verified))

// ---- What it may ask ----

// There is one field at a time, which has a name, and goes with the page that opened it. Whatever
// is asked of another one is Superseded. Any thread may call it but the GTK thread, for which it
// waits.
class PracticeControls {
 public:
  template <class T>
  using Result = std::expected<T, profile::Refused>;

  virtual ~PracticeControls() = default;
  virtual Result<base::Uuid> open() = 0;  // an older field goes
  virtual Result<void> close(const base::Uuid& context) = 0;
  // Rises when the page's size or zoom changes: what was measured before is refused.
  virtual Result<records::Counter> placement(const base::Uuid& context) = 0;
  virtual Result<void> place(const base::Uuid& context, const PracticeLayout& layout) = 0;
  // Writes an example into the field. False: it isn't empty.
  virtual Result<bool> show_example(const base::Uuid& context, bool english) = 0;
  // The user pressed Tab beside the field, which gets the focus.
  virtual Result<void> enter(const base::Uuid& context, bool backwards) = 0;
  virtual Result<recordings::DictationId> dictate(const base::Uuid& context,
                                                  state::DictationStyle style) = 0;
  // Waits while a text is on its way into the field, for as long as that may take.
  virtual Result<void> join(const base::Uuid& context) = 0;
};

}  // namespace quillvox::commands
