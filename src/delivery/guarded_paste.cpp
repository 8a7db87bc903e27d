/*
 * Pastes a text into another program through the clipboard and the paste keys, then gives the
 * user's clipboard back. Before anything is touched, paste() checks the target, saves the
 * clipboard, backs it up on disk where it may, and reserves the attempt in the journal; dispatch()
 * then does the sending. A thread watches for the text to arrive and restores the clipboard. If no
 * arrival is seen, the text stays there and its backup waits in `unsettled`. Each new paste first
 * joins that thread, since both use the same state.
 */
#include "delivery/guarded_paste.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/thread.h"
#include "delivery/borrowed_selection.h"
#include "delivery/separating_space.h"
#include "platform/keyboard_layout.h"

namespace quillvox::delivery {
namespace {

using namespace std::chrono_literals;
using base::MonotonicTime;
using platform::ClipboardContent;
using platform::ClipboardError;
using platform::ClipboardSnapshot;
using platform::utf16_units;
using platform::X11Connection;
using std::chrono::steady_clock;

// One budget for the whole paste, shared by the first wait and all retries.
constexpr auto kKeysPatience = 1s;               // for the user to let go of all keys
constexpr auto kSettleTime = 1500ms;             // for the target to take the text
constexpr auto kQuietTime = 200ms;               // programs may take it twice
constexpr std::size_t kLongestText = 2'097'151;  // in units of UTF-16, as the next one
// Longer texts are never compared with the field; for them only a take from the clipboard shows
// the arrival.
constexpr std::size_t kLongestReadBack = 4097;

// What the user had on the clipboard, on disk, for as long as a text stands there in its place.
struct Backup {
  // A nil backup_id means that nothing was written to disk, and then remove() and settle() do
  // nothing.
  PasteAttempt attempt;
  std::shared_ptr<PasteJournal> journal;
  std::shared_ptr<const ClipboardBackups> backups;

  void remove() const {
    if (!attempt.backup_id.is_nil()) backups->remove({attempt.attempt_id, attempt.backup_id});
  }
  // Nobody needs it any more.
  void settle() const {
    if (attempt.backup_id.is_nil()) return;
    // The journal comes first: if it can't record the restoration, the file stays, so that an
    // unresolved entry still has its backup.
    if (journal->restored(attempt)) {
      remove();
    } else {
      base::log_diagnostic(base::LogLevel::Warn,
                           "Verified clipboard restoration remains unresolved in the journal");
    }
  }
};

// A text on its way into its target.
struct Delivery {
  Backup backup;
  // May begin with a separating space that the request didn't have.
  base::SecretBytes text;
  platform::WindowOwner target;
  std::optional<platform::AccessibleElement> field;
  std::optional<int> caret;  // where the text begins in the field
  MonotonicTime sent;
  // Shared with the PasteResult, so the caller can go on watching after paste() has returned.
  std::shared_ptr<base::Watch<PasteLanding>> landing =
      std::make_shared<base::Watch<PasteLanding>>();
};

// Password managers mark what they copy: it is for this moment and not for any disk.
bool is_secret(const ClipboardContent& content) {
  // The presence of the mark is enough; its value isn't read.
  return std::ranges::find(content, "x-kde-passwordManagerHint",
                           &platform::ClipboardItem::target) != content.end();
}

// The limit counts UTF-16 units and not bytes: an emoji of four bytes in UTF-8 usually counts as
// two. A text of exactly kLongestText still passes.
bool is_deliverable(std::string_view text) {
  return !text.empty() && !text.contains('\0') && utf16_units(text) <= kLongestText;
}

PasteDiagnostic diagnostic_of(ClipboardError error) {
  switch (error) {
    case ClipboardError::Changed:
      return PasteDiagnostic::SnapshotChanged;
    case ClipboardError::TooMany:
      return PasteDiagnostic::InventoryFailed;
    case ClipboardError::TooLarge:
      return PasteDiagnostic::SnapshotInvalid;
    // These two have no code of their own and share ReadFailed.
    case ClipboardError::NoAnswer:
    case ClipboardError::Unreadable:
      break;
  }
  return PasteDiagnostic::ReadFailed;
}

PasteDiagnostic diagnostic_of(BackupError error) {
  switch (error) {
    case BackupError::Capacity:
      return PasteDiagnostic::BackupCapacity;
    case BackupError::Format:
      return PasteDiagnostic::BackupFormat;
    case BackupError::Integrity:
      return PasteDiagnostic::BackupIntegrity;
    case BackupError::Protection:
      return PasteDiagnostic::BackupProtection;
    case BackupError::Storage:
      break;
  }
  return PasteDiagnostic::BackupStorage;
}

void log(base::LogLevel level, std::string_view what, PasteDiagnostic diagnostic) {
  base::log_diagnostic(level, std::string(what) + " (paste code " +
                                  std::to_string(static_cast<int>(diagnostic)) + ")");
}

}  // namespace

struct GuardedPaste::State {
  State(platform::Clipboard& the_clipboard, platform::KeySender& the_keys,
        TargetObserver& the_observer)
      : clipboard(the_clipboard), keys(the_keys), observer(the_observer) {}

  BorrowedSelection clipboard;
  platform::KeySender& keys;
  TargetObserver& observer;

  // Held by paste() and finish(), even while they join the settling thread. That thread must
  // therefore never lock it, or both would wait forever.
  std::mutex mutex;  // one paste at a time
  // Opened by the first paste that needs it and replaced once it is lost.
  std::optional<X11Connection> x;
  bool finished = false;
  // Of a text that was not seen to arrive and still stands on the clipboard. Belongs to the thread
  // below while that runs.
  std::optional<Backup> unsettled;
  // Settles the last paste, and then waits until the user copies something. Asked to stop, it
  // hurries: it goes on without the rest of the settle time once the text was taken.
  std::jthread settling;

  // Afterwards `unsettled` belongs to the caller. This can block for the rest of the settle time,
  // because the request to stop doesn't shorten the wait for a text that nobody has taken yet.
  void settle_last() {
    settling.request_stop();
    if (settling.joinable()) settling.join();
  }

  PasteResult paste(const PasteRequest& request);
  PasteDiagnostic dispatch(const PasteRequest& request, Delivery& delivery,
                           const std::optional<ClipboardSnapshot>& saved,
                           OrdinaryTerminalOutcome& outcome);
  bool wait_keys_released(const OrdinaryObservation& observation,
                          std::chrono::nanoseconds& patience);
  void settle(const Delivery& delivery, const std::stop_token& hurry);
  bool was_read_back(const Delivery& delivery);
  void restore(const Delivery& delivery);
  void await_new_copy(const std::stop_token& stop);
};

// Takes the time that it waits from `patience`.
bool GuardedPaste::State::wait_keys_released(const OrdinaryObservation& observation,
                                             std::chrono::nanoseconds& patience) {
  const auto end = steady_clock::now() + patience;
  while (platform::any_key_held(*x)) {
    if (steady_clock::now() >= end || observation.retirement_reason()) return false;
    std::this_thread::sleep_for(10ms);
  }
  // If the keys come up after 300 ms, 700 ms are left for later calls. The rest can fall slightly
  // below zero; the next call then fails as soon as it finds a key held.
  patience = end - steady_clock::now();
  return true;
}

PasteResult GuardedPaste::State::paste(const PasteRequest& request) {
  auto& observation = *request.observation;
  auto refuse = [&](std::optional<PasteDiagnostic> diagnostic) {
    // There is no landing to watch, as a refused text isn't on its way.
    return PasteResult{false, diagnostic.value_or(PasteDiagnostic::Retired), nullptr};
  };
  if (finished) return refuse(PasteDiagnostic::Retired);
  if (!is_deliverable(request.text)) return refuse(PasteDiagnostic::OutgoingInvalid);
  if (auto reason = observation.begin_dispatch()) {
    return refuse(observation.diagnostic().value_or(usual_diagnostic(*reason)));
  }
  // The old thread may still be restoring the clipboard, so it must end before this paste saves
  // what is there.
  settle_last();
  if (!x || x->lost()) {
    auto connection = X11Connection::open();
    if (!connection) return refuse(PasteDiagnostic::ObservationFailed);
    x.emplace(std::move(*connection));
  }
  std::chrono::nanoseconds patience = kKeysPatience;
  if (!wait_keys_released(observation, patience)) {
    return refuse(observation.diagnostic().value_or(PasteDiagnostic::KeysDown));
  }
  // Up to a second may have gone by while waiting for the keys, so the target is checked again.
  if (observer.check(observation)) return refuse(observation.diagnostic());

  Delivery delivery;
  delivery.backup = {{base::Uuid::random(), {}}, request.journal, request.backups};
  delivery.text = base::secret_copy(base::as_bytes(request.text));
  delivery.target = observation.target.owner;
  delivery.field = observation.field();
  if (delivery.field) {
    auto* fields = observer.accessibility();
    delivery.caret = fields->caret(*delivery.field);
    // At caret 12 this reads the character from 11 to 12. At 0, or with an unknown caret, there is
    // nothing before the text and no space is considered.
    if (delivery.caret.value_or(0) > 0) {
      auto before = fields->text(*delivery.field, *delivery.caret - 1, *delivery.caret);
      insert_separating_space(delivery.text, last_character(before.value_or("")));
    }
  }

  auto saved = clipboard.save();
  if (!saved) {
    auto diagnostic = diagnostic_of(saved.error());
    // Only a clipboard that changed during the save stops the paste. After other errors it goes on
    // without a snapshot, and dispatch() first tries to insert through the field.
    if (saved.error() == ClipboardError::Changed) return refuse(diagnostic);
    log(base::LogLevel::Info, "The clipboard can't be saved before a paste", diagnostic);
  }
  auto& attempt = delivery.backup.attempt;
  // A marked secret gets no file, but its snapshot still goes to dispatch() in memory.
  if (saved && !saved->content->empty() && !is_secret(*saved->content)) {
    attempt.backup_id = base::Uuid::random();
    auto written = request.backups->write({attempt.attempt_id, attempt.backup_id}, *saved->content);
    if (!written) return refuse(diagnostic_of(written.error()));
  }

  // Reserved after the file is written, so that an entry never names a backup that doesn't exist
  // yet. If this fails, the file is removed directly, as there is no entry to settle.
  if (auto reserved = request.journal->reserve(attempt); !reserved) {
    delivery.backup.remove();
    return refuse(usual_diagnostic(reserved.error()));
  }
  // Stays like this if the journal refuses or a key is held, and so leads to the default case
  // below.
  OrdinaryTerminalOutcome outcome{OrdinaryTerminalOutcome::Kind::InputNotCalled};
  const auto snapshot = saved ? std::optional(*saved) : std::nullopt;
  auto diagnostic = dispatch(request, delivery, snapshot, outcome);
  // The user types again, and has pressed a key since.
  while (diagnostic == PasteDiagnostic::KeysDown && wait_keys_released(observation, patience)) {
    // Every retry repeats the whole last look at the target. When patience runs out, KeysDown
    // remains as the diagnostic.
    diagnostic = dispatch(request, delivery, snapshot, outcome);
  }
  request.journal->settle(attempt, outcome);

  switch (outcome.kind) {
    case OrdinaryTerminalOutcome::Kind::PasteSentUnverified:
      // The field itself confirmed the insertion, so there is nothing to wait for. This happens
      // only without a snapshot, hence also without a backup file to settle.
      delivery.landing->set(PasteLanding::Landed);
      return {true, diagnostic, delivery.landing};
    case OrdinaryTerminalOutcome::Kind::InputReported:
      break;
    default:  // the clipboard was not touched
      delivery.backup.settle();
      return refuse(diagnostic);
  }
  // From here on this attempt's backup has what the last text had displaced.
  if (unsettled) std::exchange(unsettled, {})->settle();
  // With 0 or 1 events the target can't have been asked to paste, so the clipboard goes back at
  // once, without the thread.
  if (outcome.events < 2) {  // the key that pastes never went down
    restore(delivery);
    return refuse(diagnostic);
  }
  // Must be built before the delivery is moved into the thread, which would leave its landing
  // empty.
  PasteResult result{true, diagnostic, delivery.landing};
  // No thread is left here, since settle_last() joined it. The new one may use `this` because the
  // destructor joins it through finish().
  settling = base::start_thread(
      "paste-settling", [this, pending = std::make_shared<const Delivery>(std::move(delivery))](
                            const std::stop_token& hurry) { settle(*pending, hurry); });
  return result;
}

// Everything that must not be torn apart: the last look, the text on the clipboard, the keys.
PasteDiagnostic GuardedPaste::State::dispatch(const PasteRequest& request, Delivery& delivery,
                                              const std::optional<ClipboardSnapshot>& saved,
                                              OrdinaryTerminalOutcome& outcome) {
  using Kind = OrdinaryTerminalOutcome::Kind;
  auto& observation = *request.observation;
  auto diagnostic = PasteDiagnostic::Unknown;
  // Asked anew at each try.
  auto chord = platform::paste_chord();
  const auto content = std::make_shared<const ClipboardContent>(
      platform::passing_text(base::as_text(delivery.text)));

  // The callback returns false only where nothing was touched and `outcome` is unchanged; with
  // KeysDown, paste() may then try again.
  auto allowed = request.journal->dispatch(delivery.backup.attempt, [&] {
    // Captured afresh, because the focus may have moved since the check in paste().
    if (observation.retirement_reason() || observer.capture() != observation.target) {
      outcome = {Kind::TargetChanged};
      diagnostic = observation.diagnostic().value_or(PasteDiagnostic::Changed);
      return true;
    }
    if (!chord || platform::any_key_held(*x)) {
      diagnostic = chord ? PasteDiagnostic::KeysDown : PasteDiagnostic::ObservationFailed;
      return false;
    }
    // What can't be put back is better left alone, where the program takes the text another way.
    if (!saved && delivery.field) {
      auto inserted =
          observer.accessibility()->insert(*delivery.field, base::as_text(delivery.text));
      // A refused insertion falls through to the clipboard, even though there is no snapshot. Any
      // answer but Done or Refused leaves it open whether the text got in, so it isn't sent a
      // second time.
      if (inserted != platform::Insertion::Refused) {
        bool done = inserted == platform::Insertion::Done;
        outcome = {done ? Kind::PasteSentUnverified : Kind::DispatchUncertain};
        diagnostic = done ? PasteDiagnostic::ViaEdit : PasteDiagnostic::DispatchIncomplete;
        return true;
      }
    }
    // On failure no key is sent, or the target would paste something else.
    if (!clipboard.offer(content, saved)) {
      outcome = {Kind::ClipboardUnavailable};
      diagnostic = PasteDiagnostic::ClipboardReplaced;
      return true;
    }
    // Taken before the keys go out: a quick program may fetch the text before send() returns, and
    // settle() ignores any take earlier than this.
    delivery.sent = steady_clock::now();
    outcome = {Kind::InputReported, static_cast<std::uint32_t>(keys.send(*chord))};
    // If three of four events went out, the outcome is still InputReported and the paste goes on
    // to settle, but with DispatchIncomplete.
    diagnostic = outcome.events == chord->size() ? PasteDiagnostic::ViaClipboard
                                                 : PasteDiagnostic::DispatchIncomplete;
    return true;
  });
  // If the journal refuses, its error replaces whatever the callback had noted.
  return allowed ? diagnostic : usual_diagnostic(allowed.error());
}

// Finds out whether the text arrived, and gives the user's clipboard back if it did.
void GuardedPaste::State::settle(const Delivery& delivery, const std::stop_token& hurry) {
  const auto end = delivery.sent + kSettleTime;
  std::optional<MonotonicTime> landed;
  for (int round = 0;; ++round, std::this_thread::sleep_for(10ms)) {
    auto taken = clipboard.last_taken(delivery.target);
    bool known = landed.has_value();
    if (taken && *taken >= delivery.sent) {
      // A later take moves this forward and so restarts the quiet time.
      landed = taken;
    } else if (!known && round % 7 == 6 && was_read_back(delivery)) {
      // Tried in rounds 6, 13, 20 and so on, about every 70 ms, and only until the arrival is
      // known. The field doesn't tell when the text came, so the present moment stands in for it.
      landed = steady_clock::now();
    }
    auto now = steady_clock::now();
    if (landed && !known) {
      delivery.landing->set(PasteLanding::Landed);
      log(base::LogLevel::Info, "A pasted text has arrived", PasteDiagnostic::Confirmed);
    }
    // A text taken at 100 ms is normally followed by a restore at 1500 ms, or at 300 ms when
    // hurried. One taken at 1400 ms holds it back until 1600 ms.
    if (landed && now >= *landed + kQuietTime && (now >= end || hurry.stop_requested())) break;
    if (!landed && now >= end) {
      // A slow program may still come for it; it must not get the user's old clipboard instead.
      log(base::LogLevel::Info,
          clipboard.holds_text() ? "A pasted text was not taken and stays on the clipboard"
                                 : "A pasted text was not taken before something else was copied",
          PasteDiagnostic::RestoreSkipped);
      delivery.landing->set(PasteLanding::Unseen);
      // Set before the wait, which settles it from there. If the wait is stopped, it remains for
      // the next paste.
      unsettled = delivery.backup;
      return await_new_copy(hurry);
    }
  }
  restore(delivery);
}

void GuardedPaste::State::await_new_copy(const std::stop_token& stop) {
  // Needs `unsettled` to be set. A new copy makes the old content obsolete, so its backup can go;
  // on a stop it is kept.
  if (clipboard.wait_until_replaced(stop)) std::exchange(unsettled, {})->settle();
}

bool GuardedPaste::State::was_read_back(const Delivery& delivery) {
  if (!delivery.field || !delivery.caret ||
      utf16_units(base::as_text(delivery.text)) > kLongestReadBack) {
    return false;
  }
  auto* fields = observer.accessibility();
  auto end = fields->caret(*delivery.field);
  // A caret that hasn't moved past the start means that nothing was inserted yet.
  if (!end || *end <= *delivery.caret) return false;
  // With "hello" pasted at 12 and the caret at 17, the range 12 to 17 must match exactly. If the
  // user has typed on, it no longer does, and the arrival isn't confirmed this way.
  return fields->text(*delivery.field, *delivery.caret, *end) == base::as_text(delivery.text);
}

void GuardedPaste::State::restore(const Delivery& delivery) {
  using enum BorrowedSelection::Return;
  switch (clipboard.give_back(delivery.target)) {
    case Done:
      log(base::LogLevel::Info, "The clipboard is the user's again",
          PasteDiagnostic::ClipboardRestored);
      return delivery.backup.settle();
    case Replaced:
      log(base::LogLevel::Info, "The clipboard was copied to after a paste and stays as it is",
          PasteDiagnostic::RestoreChanged);
      // What the user copied since takes precedence, so the old content isn't needed and its
      // backup is settled as after a restore.
      return delivery.backup.settle();
    case Failed:
      log(base::LogLevel::Warn, "Ordinary clipboard restoration was not confirmed",
          PasteDiagnostic::RestoreFailed);
      // The backup and its journal entry are left in place, since the user's content may now exist
      // only there.
      return;
    case Nothing:
      return;
  }
}

// Keeps references to all three, so they must outlive this object.
GuardedPaste::GuardedPaste(platform::Clipboard& clipboard, platform::KeySender& keys,
                           TargetObserver& observer)
    : state_(std::make_unique<State>(clipboard, keys, observer)) {}

GuardedPaste::~GuardedPaste() {
  finish();
}

PasteResult GuardedPaste::paste(const PasteRequest& request) {
  std::lock_guard lock(state_->mutex);
  auto& state = *state_;
  auto result = state.paste(request);
  // A paste refused after settle_last() has stopped the thread that waited for a new copy, so
  // another one takes over. If it was refused earlier, that thread is still joinable, and testing
  // this first keeps `unsettled` from being read while the thread owns it.
  if (!state.settling.joinable() && state.unsettled) {
    state.settling = base::start_thread(
        "paste-settling", [&state](const std::stop_token& stop) { state.await_new_copy(stop); });
  }
  log(base::LogLevel::Info, result.sent ? "Pasted a text" : "A text was not pasted",
      result.diagnostic);
  return result;
}

// Waits for a running paste, then refuses all later ones. Calling it again does no harm, as the
// destructor does. A backup still unsettled stays on disk.
void GuardedPaste::finish() {
  std::lock_guard lock(state_->mutex);
  state_->finished = true;
  state_->settle_last();
}

}  // namespace quillvox::delivery
