/*
 * Answers the page's commands about the practice field by doing their work on the main thread,
 * where field_ lives. open() makes a field under a fresh random id, and a later call with an older
 * id changes nothing. A dictation passes through dictate(), which notes what the field holds, and
 * then insert(), which writes only if that is still so. Meanwhile follow() keeps a flag that
 * join() watches from another thread until the text is no longer on its way.
 */
#include "windows/main/practice.h"

#include "base/budget.h"
#include "windows/web/main_thread.h"

namespace quillvox::windows {

using namespace std::chrono_literals;
using profile::Refused;
using results::OwnedDeliveryOutcome;
using windows::PracticeField;

namespace {

constexpr std::string_view kEnglishExample = "Let's meet tomorrow at ten";
constexpr std::string_view kRussianExample = "Давай встретимся завтра в десять";

constexpr auto kSuperseded = Refused::Superseded;

PracticeField::Area area_of(const commands::PageArea& area) {
  return {area.x, area.y, area.width, area.height};
}

}  // namespace

template <class T>
commands::PracticeControls::Result<T> Practice::with(const base::Uuid& context,
                                                     std::function<Result<T>(Field&)> act) {
  // The id is compared in the same turn of the main thread that runs `act`, so no other field can
  // take its place in between. No answer from ask() counts as Superseded too.
  auto answer = windows::ask([this, context, act = std::move(act)]() -> Result<T> {
    if (!field_ || field_->context != context) return std::unexpected(kSuperseded);
    return act(*field_);
  });
  return answer ? std::move(*answer) : std::unexpected(kSuperseded);
}

void Practice::follow(const state::DictationView& view) {
  // Any other view sets this back to false, and that is what ends the wait in join().
  is_arriving_ = view.origin == state::DictationOrigin::OnboardingTrial &&
                 view.phase == state::DictationPhase::Publishing;
}

commands::PracticeControls::Result<base::Uuid> Practice::open() {
  const auto context = base::Uuid::random();
  const auto is_open = windows::ask([this, context] {
    // The old field has to go first: emplace() evaluates its argument before it destroys the old
    // value, so two fields would lie over the page for a moment.
    field_.reset();
    field_.emplace(Field{.context = context,
                         .shown = window_.lay_over_page(
                             {.focus =
                                  [this, context](bool focused) {
                                    events_.emit(commands::PracticeFocus{context, focused});
                                  },
                              .tab =
                                  [this, context](bool backwards) {
                                    events_.emit(commands::PracticeTab{context, backwards});
                                  },
                              .page_changed =
                                  [this] {
                                    // Makes layouts measured before the change stale. With
                                    // placement going from 1 to 2, one that still says 1 is
                                    // refused by place(), and the page is asked for another.
                                    ++field_->placement;
                                    events_.emit(commands::kPracticeLayoutWanted, "null");
                                  }}),
                         .before = {}});
    return true;
  });
  if (!is_open) return std::unexpected(kSuperseded);
  return context;
}

commands::PracticeControls::Result<void> Practice::close(const base::Uuid& context) {
  const auto closed = windows::ask([this, context] {
    // An older id leaves the present field alone and still counts as success, since the field it
    // meant is gone.
    if (field_ && field_->context == context) field_.reset();
    return true;
  });
  if (!closed) return std::unexpected(kSuperseded);
  return {};
}

commands::PracticeControls::Result<records::Counter> Practice::placement(
    const base::Uuid& context) {
  return with<records::Counter>(context,
                                [](Field& field) { return records::Counter{field.placement}; });
}

commands::PracticeControls::Result<void> Practice::place(const base::Uuid& context,
                                                         const commands::PracticeLayout& layout) {
  return with<void>(context, [layout](Field& field) -> Result<void> {
    // Layouts may arrive late or twice. After sequence 5, another 5 or a 4 is refused; the first
    // one needs at least 1. A new placement doesn't start the sequence again.
    if (layout.placement.value != field.placement || layout.sequence.value <= field.sequence)
      return std::unexpected(kSuperseded);
    // Noted before the layout is tried, so one that can't be shown has used up its number as well.
    field.sequence = layout.sequence.value;
    if (layout.hidden) {
      field.shown->hide();
      return {};
    }
    // is_placed becomes true at the first layout that can be shown, even if the window isn't in
    // front then. Later layouts therefore never pull the focus away from the page.
    if (field.shown->show({.area = area_of(layout.area),
                           .visible = area_of(layout.visible),
                           .name = layout.label,
                           .description = layout.description,
                           .placeholder = layout.placeholder,
                           .dark = layout.theme == commands::NativeTheme::Dark})) {
      // So that whoever comes to it can hold the key at once.
      if (!std::exchange(field.is_placed, true) && field.shown->is_in_front())
        field.shown->take_focus();
      return {};
    }
    return std::unexpected(kSuperseded);
  });
}

commands::PracticeControls::Result<bool> Practice::show_example(const base::Uuid& context,
                                                                bool english) {
  if (!dictation_) return std::unexpected(Refused::CoordinationRequired);
  // An example put in during a dictation would change the content that insert() compares, and the
  // dictated text would be turned away as TargetChanged.
  if (dictation_->latest_live()) return std::unexpected(kSuperseded);
  return with<bool>(context, [english](Field& field) -> Result<bool> {
    if (!field.shown->is_in_front()) return std::unexpected(kSuperseded);
    // False is no error: the field has text already, and that is kept.
    if (!field.shown->content().text.empty()) return false;
    field.shown->take_focus();
    if (!field.shown->insert(english ? kEnglishExample : kRussianExample))
      return std::unexpected(kSuperseded);
    // The next insertion replaces a selection, so the dictated text takes the example's place
    // instead of following it.
    field.shown->select_all();
    return true;
  });
}

commands::PracticeControls::Result<void> Practice::enter(const base::Uuid& context,
                                                         bool backwards) {
  return with<void>(context, [backwards](Field& field) -> Result<void> {
    if (!field.shown->take_focus_for_tab(backwards)) return std::unexpected(kSuperseded);
    return {};
  });
}

commands::PracticeControls::Result<recordings::DictationId> Practice::dictate(
    const base::Uuid& context, state::DictationStyle style) {
  if (!dictation_) return std::unexpected(Refused::CoordinationRequired);
  // Read before the start, so that whatever the user changes from then on counts as a change.
  const auto before =
      with<PracticeField::Content>(context, [](Field& field) -> Result<PracticeField::Content> {
        if (!field.shown->is_in_front()) return std::unexpected(kSuperseded);
        return field.shown->content();
      });
  if (!before) return std::unexpected(before.error());
  const auto started = dictation_->start({.style = style, .practice = context});
  if (!started) return std::unexpected(started.error());
  // Not waited for, so the id is checked again: the field may have been closed since. Until
  // `before` is set, insert() finds no match and refuses.
  windows::post([this, context, before = *before] {
    if (field_ && field_->context == context) field_->before = before;
  });
  return *started;
}

OwnedDeliveryOutcome Practice::insert(const base::Uuid& context, std::string_view text,
                                      const delivery::Seams& seams) {
  // The content includes the selection, so moving the caret is a change too: with "Hi" and the
  // caret at 2, going to 0 gives TargetChanged.
  if (!field_ || field_->context != context || field_->shown->content() != field_->before)
    return OwnedDeliveryOutcome::TargetChanged;
  base::SecretBytes written = base::secret_copy(base::as_bytes(text));
  delivery::Surroundings around = field_->shown->surroundings();
  around.open = field_->open.end_of(around.before);
  if (delivery::join(written, seams, around)) field_->open.add(base::as_text(written));
  // Uncertain covers a text too long to go in as well as one that reads differently afterwards.
  return field_->shown->insert(base::as_text(written)) ? OwnedDeliveryOutcome::Verified
                                                       : OwnedDeliveryOutcome::ReceiptUncertain;
}

commands::PracticeControls::Result<void> Practice::join(const base::Uuid& context) {
  const auto known = with<void>(context, [](Field&) { return Result<void>(); });
  // Must not run on the main thread, which insert() needs to bring the text. It looks every 20 ms,
  // about 250 times at most.
  const auto patience = base::OperationBudget::lasting(5s);
  while (known && is_arriving_ && patience.sleep_for(20ms)) {
  }
  // Says only that the field was there at the beginning, not that a text arrived; running out of
  // time changes nothing in it.
  return known;
}

}  // namespace quillvox::windows
