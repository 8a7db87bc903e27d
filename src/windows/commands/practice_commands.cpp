// The practice's field, as the setup's last page asks for it.
#include "windows/commands/practice_controls.h"

#include <cmath>

#include "text/cleanup/text.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {
namespace {

using profile::Refused;

// Hands the practice page's requests on to PracticeControls, which owns the field.
// open_trial_context comes first, since it yields the context that the other commands must name.
// The is_sound overloads check a layout from its numbers and texts up to the whole, and
// trial_host_layout asks them before the field gets to see it. Whatever PracticeControls refuses
// goes back to the page unchanged.
bool is_sound(const PageArea& area) {
  const auto fits = [](double length) { return std::abs(length) <= 32768; };  // not NaN either
  return fits(area.x) && fits(area.y) && fits(area.width) && fits(area.height) && area.width >= 0 &&
         area.height >= 0;
}
// An empty text passes here; the layout decides where one is allowed. The limit counts characters,
// not bytes, and exactly 1024 still pass.
bool is_sound(const std::string& text) {
  return !text.contains('\0') && cleanup::count_characters(text) <= 1024;
}
bool is_sound(const PracticeLayout& layout) {
  // Both counters start at 0, so a layout that never set them is refused. The label must say
  // something, while description and placeholder may be empty.
  return layout.sequence.value > 0 && layout.placement.value > 0 && is_sound(layout.area) &&
         is_sound(layout.visible) && !layout.label.empty() && is_sound(layout.label) &&
         is_sound(layout.description) && is_sound(layout.placeholder);
}

std::expected<base::Uuid, Refused> open_trial_context(PracticeControls& practice) {
  return practice.open();
}

std::expected<void, Refused> close_trial_context(PracticeControls& practice, base::Uuid context) {
  return practice.close(context);
}

std::expected<records::Counter, Refused> trial_host_epoch(PracticeControls& practice,
                                                          base::Uuid context) {
  return practice.placement(context);
}

std::expected<void, Refused> trial_host_layout(PracticeControls& practice, base::Uuid context,
                                               PracticeLayout layout) {
  // Refused before PracticeControls is asked, so a malformed layout is answered as Malformed even
  // when its context is outdated.
  if (!is_sound(layout)) return std::unexpected(Refused::Malformed);
  return practice.place(context, layout);
}

std::expected<bool, Refused> trial_host_example(PracticeControls& practice, base::Uuid context,
                                                bool english) {
  return practice.show_example(context, english);
}

std::expected<void, Refused> trial_host_traverse(PracticeControls& practice, base::Uuid context,
                                                 bool backwards) {
  return practice.enter(context, backwards);
}

std::expected<recordings::DictationId, Refused> begin_trial_dictation(PracticeControls& practice,
                                                                      state::DictationStyle style,
                                                                      base::Uuid context) {
  return practice.dictate(context, style);
}

std::expected<void, Refused> trial_host_join_completion(PracticeControls& practice,
                                                        base::Uuid context) {
  return practice.join(context);
}

}  // namespace

// These run on the pool because PracticeControls waits for the GTK thread and must not be called
// from it.
void add_practice_commands(Commands& c) {
  c.add(kProduct, "open_trial_context", From::Main, On::Pool, &open_trial_context);
  c.add(kProduct, "close_trial_context", From::Main, On::Pool, &close_trial_context,
        "contextToken");
  c.add(kProduct, "trial_host_epoch", From::Main, On::Pool, &trial_host_epoch, "contextToken");
  c.add(kProduct, "trial_host_layout", From::Main, On::Pool, &trial_host_layout, "contextToken",
        "layout");
  c.add(kProduct, "trial_host_example", From::Main, On::Pool, &trial_host_example, "contextToken",
        "english");
  c.add(kProduct, "trial_host_traverse", From::Main, On::Pool, &trial_host_traverse, "contextToken",
        "backwards");
  // The keys follow the order of the function's own parameters, so the style comes before the
  // context here, although dictate() takes them the other way round.
  c.add(kProduct, "begin_trial_dictation", From::Main, On::Pool, &begin_trial_dictation, "style",
        "contextToken");
  c.add(kProduct, "trial_host_join_completion", From::Main, On::Pool, &trial_host_join_completion,
        "contextToken");
}

}  // namespace quillvox::commands
