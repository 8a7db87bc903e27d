// What follows a paste: whether the text has arrived, and the clipboard, which the user gets back.
#include <algorithm>

#include "base/thread.h"
#include "dictation/delivery/paste_steps.h"
#include "system/keys/keyboard_layout.h"

namespace quillvox::delivery {

using namespace std::chrono_literals;
using base::MonotonicTime;
using std::chrono::steady_clock;

namespace {

constexpr auto kSettleTime = 1500ms;      // for the target to take the text
constexpr auto kReliableSettleTime = 8s;  // the same, for programs that are known as slow
constexpr auto kQuietTime = 200ms;        // programs may take it twice

keys::Shortcut submit_shortcut(settings::AutoSubmitKey key) {
  using enum settings::AutoSubmitKey;
  if (key == CtrlEnter) return keys::Shortcut::CtrlEnter;
  return key == CmdEnter ? keys::Shortcut::SuperEnter : keys::Shortcut::Enter;
}

}  // namespace

// On a thread of its own.
PasteResult GuardedPaste::State::follow(Delivery delivery, PasteDiagnostic diagnostic) {
  PasteResult result{true, diagnostic, delivery.landing};
  if (delivery.is_readable()) {
    result.pasted = std::make_shared<const PastedText>(
        PastedText{*delivery.field, *delivery.caret, delivery.text});
  }
  settling = base::start_thread(
      "paste-settling", [this, pending = std::make_shared<const Delivery>(std::move(delivery))](
                            const std::stop_token& hurry) mutable {
        settle(*pending, hurry);
        pending.reset();  // with the keys that were lent to its characters
        await_new_copy(hurry);
      });
  return result;
}

// Finds out whether the text arrived, and gives the user's clipboard back if it did.
void GuardedPaste::State::settle(const Delivery& delivery, const std::stop_token& hurry) {
  const auto& options = delivery.options;
  const auto usual_end =
      delivery.sent + std::max<std::chrono::milliseconds>(kSettleTime, options.delay_after);
  const auto end = options.reliable ? delivery.sent + kReliableSettleTime : usual_end;
  const auto earliest_return = options.reliable ? delivery.sent + options.delay_after : usual_end;
  std::optional<MonotonicTime> landed;
  bool submitted = false;
  for (int round = 0;; ++round, std::this_thread::sleep_for(10ms)) {
    const bool known = landed.has_value();
    if (delivery.way == Way::Clipboard) {
      landed = std::max(landed, last_taken(delivery));
    } else if (delivery.way == Way::Insertion) {
      landed = delivery.sent;  // it was looked at
    }
    if (!landed && round % 7 == 6 && was_read_back(delivery)) landed = steady_clock::now();
    const auto now = steady_clock::now();
    // All keys went out, and nobody can know more.
    if (!landed && delivery.way == Way::Typing && !delivery.is_readable() && now >= usual_end) {
      landed = now;
    }
    if (landed && !known) {
      last_text = {delivery.target, delivery.text, delivery.caret_moves};
      if (delivery.lacks_stop) open_lines.add(base::as_text(delivery.text));
      delivery.landing->set(PasteLanding::Landed);
      log(base::LogLevel::Info, "A pasted text has arrived", PasteDiagnostic::Confirmed);
    }
    const bool hurried = hurry.stop_requested();
    if (landed && now >= *landed + kQuietTime) {
      if (!std::exchange(submitted, true)) submit(delivery);
      if (delivery.way != Way::Clipboard) return;
      if (hurried || now >= earliest_return) return restore(delivery);
    }
    if (!landed && now >= (hurried ? usual_end : end)) break;
  }
  if (delivery.way == Way::Clipboard) {
    // A slow program may still come for it; it must not get the user's old clipboard instead.
    log(base::LogLevel::Info,
        clipboard.holds_text() ? "A pasted text was not taken and stays on the clipboard"
                               : "A pasted text was not taken before something else was copied",
        PasteDiagnostic::RestoreSkipped);
    unsettled = delivery.backup;
  }
  delivery.landing->set(PasteLanding::Unseen);
}

std::optional<MonotonicTime> GuardedPaste::State::last_taken(const Delivery& delivery) {
  auto taken = clipboard.last_taken(delivery.reader);
  if (delivery.in_terminal) taken = std::max(taken, marked->last_taken(delivery.reader));
  if (taken && *taken < delivery.sent) return {};
  return taken;
}

void GuardedPaste::State::submit(const Delivery& delivery) {
  if (!delivery.options.submit) return;
  const auto strokes = keys::strokes_of(submit_shortcut(*delivery.options.submit));
  if (strokes && observer.window_in_front() == delivery.target && !keys::any_key_held(*x)) {
    keys.send(*strokes);
    last_text.reset();  // it was sent away, or a new line has begun
  } else {
    base::log_diagnostic(base::LogLevel::Warn,
                         "[reliable-paste] skipping auto-submit: input state busy");
  }
}

void GuardedPaste::State::await_new_copy(const std::stop_token& stop) {
  if (unsettled && clipboard.wait_until_replaced(stop)) std::exchange(unsettled, {})->settle();
}

// Nothing was pasted since that would see to the last text.
void GuardedPaste::State::keep_unsettled() {
  if (settling.joinable() || !unsettled) return;
  settling = base::start_thread("paste-settling",
                                [this](const std::stop_token& stop) { await_new_copy(stop); });
}

bool GuardedPaste::State::was_read_back(const Delivery& delivery) {
  if (!delivery.is_readable()) return false;
  auto* fields = observer.accessibility();
  auto end = fields->caret(*delivery.field);
  if (!end || *end <= *delivery.caret) return false;
  return fields->text(*delivery.field, *delivery.caret, *end) == base::as_text(delivery.text);
}

void GuardedPaste::State::restore(const Delivery& delivery) {
  if (delivery.in_terminal) marked->give_back(delivery.reader);
  if (delivery.options.keeps_text) return clipboard.keep_text();
  using enum BorrowedSelection::Return;
  switch (clipboard.give_back(delivery.reader)) {
    case Done:
      log(base::LogLevel::Info, "The clipboard is the user's again",
          PasteDiagnostic::ClipboardRestored);
      return delivery.backup.settle();
    case Replaced:
      log(base::LogLevel::Info, "The clipboard was copied to after a paste and stays as it is",
          PasteDiagnostic::RestoreChanged);
      return delivery.backup.settle();
    case Failed:
      log(base::LogLevel::Warn, "Ordinary clipboard restoration was not confirmed",
          PasteDiagnostic::RestoreFailed);
      return;
    case Nothing:
      return;
  }
}

}  // namespace quillvox::delivery
