/*
 * Turns each state of the dictation into what the recording window does: whether it is in sight,
 * on which monitor, and whether it takes the mouse. Calls are posted to the main thread with a
 * weak pointer to the shared state, so one that arrives after the destruction does nothing.
 * Revisions hold it together: follow() publishes the newest one at once, apply() records the one
 * shown on the main thread, and what the page asks for is compared with both. A learning notice
 * borrows the same window while no dictation holds it.
 */
#include "windows/indicator/indicator.h"

#include <atomic>
#include <utility>

#include "base/log.h"
#include "windows/web/main_thread.h"

namespace quillvox::windows {

using state::DictationPhase;

// An ordinary dictation in phase Manual without buttons gives both click_through and
// awaiting_user: the mouse goes through until the page asks for it by copy_surface(). Idle hides
// the window only when there is no feedback left to read.
IndicatorUpdate indicator_update(const state::DictationView& view) {
  const bool ordinary = view.kind == state::DictationKind::Dictation &&
                        view.origin == state::DictationOrigin::Ordinary;
  const bool feedback = view.indicator_feedback.has_value();
  const bool has_buttons = view.can_finish || view.can_request_original ||
                           view.indicator_feedback == state::IndicatorFeedback::Mic;
  IndicatorUpdate update;
  update.revision = view.revision.value;
  update.hidden = view.phase == DictationPhase::Idle && !feedback;
  update.click_through = !has_buttons && (feedback || ordinary);
  update.awaiting_user =
      ordinary && (view.phase == DictationPhase::Manual || view.phase == DictationPhase::Opening);
  if (view.token) update.dictation = view.token->id;
  return update;
}

struct Indicator::State {
  std::unique_ptr<windows::IndicatorSurface> surface;
  Core core;
  std::atomic<std::uint64_t> newest = 0;  // the revision that was published last

  // The rest belongs to the main thread.
  std::uint64_t shown = 0;                  // the revision that was applied last
  // Kept only for a revision that is ahead of the shown one; apply() takes it out.
  std::optional<std::uint64_t> asked;       // the page wants the mouse once this one is applied
  std::optional<windows::Monitor> monitor;  // where it stands; none while it is hidden
  std::optional<base::Uuid> dictation;      // for which the monitor was chosen
  bool awaiting_user = false;
  bool interactive = false;
  std::optional<base::Uuid> learned;  // the notice that the window shows instead

  void learn(const commands::LearningNotice& notice);
  void forget_learned();
  void apply(const IndicatorUpdate& update);
  void place_again();
  void copy_surface(std::uint64_t revision, bool active);
  void set_interactive(bool wanted);
  // Needs a monitor, which it dereferences. The window may grow for the words, but clicks stay
  // within the indicator's own rectangle.
  bool place() {
    const auto size = learned ? windows::IndicatorSize::Large : windows::IndicatorSize::Small;
    const std::string position = core.position();
    const double text = surface->text_scale();
    const Rectangle indicator = place_indicator(position, *monitor, text, size);
    // From the beginning: a page that grows is drawn at the wrong place for some moments.
    const bool has_words = !learned && core.wants_words();
    return surface->place(has_words ? add_words(indicator, position, *monitor, text) : indicator,
                          indicator);
  }
  // Without a monitor the next showing has to choose one anew.
  void hide() {
    surface->hide();
    monitor.reset();
    awaiting_user = interactive = false;
  }
};

void Indicator::State::apply(const IndicatorUpdate& update) {
  // If revisions 5 and 6 are published before the main thread gets here, the update for 5 finds 6
  // as the newest and is skipped.
  if (update.revision != newest) return;
  shown = update.revision;
  // An idle state leaves the notice where it is; any other takes the window from it.
  if (learned && update.hidden) return;
  if (learned) forget_learned();
  const auto wanted = std::exchange(asked, {});
  awaiting_user = interactive = false;

  const bool hidden = update.hidden || !core.is_wanted();
  // Settled before the window is shown. If the window can't do it, it is hidden rather than left
  // to catch clicks meant for what lies below.
  if (!surface->set_click_through(update.click_through || hidden)) {
    base::log_diagnostic(base::LogLevel::Error,
                         "Recording overlay native hit testing did not match the requested state");
    return hide();
  }
  if (hidden) return hide();

  // A dictation stays on its monitor, wherever the user goes meanwhile.
  if (!monitor || (update.dictation && update.dictation != dictation)) {
    monitor = surface->working_monitor();
    dictation = update.dictation;
  }
  const bool placed = monitor && place();
  if (!placed || !surface->show()) {
    base::log_diagnostic(base::LogLevel::Error,
                         std::string("Could not display the recording overlay (placed=") +
                             (placed ? "true)" : "false)"));
    return hide();
  }
  awaiting_user = update.awaiting_user;
  // The page asked for the mouse before this update arrived, for instance for revision 7 while 6
  // was still shown.
  if (awaiting_user && wanted == update.revision) set_interactive(true);
}

void Indicator::State::learn(const commands::LearningNotice& notice) {
  if (learned) forget_learned();
  // A monitor means that the window is in use. An older notice has just released it, so a newer
  // one can follow.
  if (monitor || !core.is_wanted()) return;
  monitor = surface->working_monitor();
  learned = notice.id;
  // The page says when it is drawn.
  if (!monitor || !place() || !surface->set_click_through(false)) return forget_learned();
  // The window is placed but still out of sight; act() shows it when the page answers Ready.
  core.show_learned(notice);
}

void Indicator::State::forget_learned() {
  learned.reset();
  hide();
  surface->set_click_through(true);
  core.show_learned({});
}

void Indicator::State::set_interactive(bool wanted) {
  if (wanted == interactive) return;
  // Holds what the window confirmed, not what was wanted. Giving the mouse back goes through the
  // next line, and so does a failure; if that fails too, the window is hidden.
  interactive = wanted && surface->set_click_through(false) && surface->show();
  if (!interactive && (!surface->set_click_through(true) || !surface->show())) hide();
}

void Indicator::State::place_again() {
  if (!monitor) return;
  // The old description may no longer fit after a change of monitors, so the window's present one
  // is preferred.
  if (auto now = surface->monitor()) monitor = now;
  if (place()) return;
  asked.reset();
  surface->set_click_through(true);
  hide();
}

// A request ahead of the shown revision waits, and one for the current revision acts at once. With
// 4 shown and 5 already published, only giving up the mouse for 4 counts, and it hides the window.
// Anything older is ignored.
void Indicator::State::copy_surface(std::uint64_t revision, bool active) {
  if (!active && asked == revision) asked.reset();
  if (revision > shown) {
    if (active) asked = revision;  // the page was faster
  } else if (revision == shown && revision == newest) {
    if (awaiting_user) set_interactive(active);
  } else if (revision == shown && interactive && !active) {
    hide();
  }
}

Indicator::Indicator(std::unique_ptr<windows::IndicatorSurface> surface, Core core)
    : state_(std::make_shared<State>()) {
  state_->surface = std::move(surface);
  state_->core = std::move(core);
  // A plain pointer, because the state owns the surface; a shared one stored there would keep both
  // alive for ever.
  state_->surface->when_monitors_change([self = state_.get()] { self->place_again(); });
}

Indicator::~Indicator() = default;

void Indicator::follow(const state::DictationView& view) {
  const IndicatorUpdate update = indicator_update(view);
  // Written before the post, so that updates still waiting can see that they are overtaken.
  state_->newest = update.revision;
  windows::post([weak = std::weak_ptr(state_), update] {
    if (auto state = weak.lock()) state->apply(update);
  });
}

void Indicator::place_again() {
  windows::post([weak = std::weak_ptr(state_)] {
    if (auto state = weak.lock()) state->place_again();
  });
}

void Indicator::copy_surface(std::uint64_t revision, bool active) {
  state_->core.offers_result(revision);
  windows::post([weak = std::weak_ptr(state_), revision, active] {
    if (auto state = weak.lock()) state->copy_surface(revision, active);
  });
}

void Indicator::act(std::uint64_t revision, commands::IndicatorAction action) {
  // A click on feedback that is no longer current opens nothing.
  if (state_->core.answer(revision, action) && action == commands::IndicatorAction::Settings)
    state_->core.open_settings();
}

void Indicator::learned(const commands::LearningNotice& notice) {
  windows::post([weak = std::weak_ptr(state_), notice] {
    if (auto state = weak.lock()) state->learn(notice);
  });
}

void Indicator::act(const base::Uuid& notice, commands::LearningAction action) {
  using enum commands::LearningAction;
  if (action == Undo) state_->core.undo_learned();
  windows::post([weak = std::weak_ptr(state_), notice, action] {
    auto state = weak.lock();
    if (!state || state->learned != notice) return;
    // Ready keeps the notice if the window can be shown. Each other action ends it.
    if (action != Ready || !state->surface->show()) state->forget_learned();
  });
}

void Indicator::dismiss_notice() {
  act(state_->newest, commands::IndicatorAction::Dismiss);
}

}  // namespace quillvox::windows
