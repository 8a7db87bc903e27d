#include "delivery/guarded_paste.h"

#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/thread.h"
#include "delivery/separating_space.h"
#include "platform/keyboard_layout.h"

namespace quillvox::delivery {
namespace {

using namespace std::chrono_literals;
using base::MonotonicTime;
using platform::ClipboardContent;
using platform::ClipboardError;
using platform::ClipboardStamp;
using platform::X11Connection;
using std::chrono::steady_clock;

constexpr auto kKeysPatience = 1s;               // for the user to let go of all keys
constexpr auto kSettleTime = 1500ms;             // for the target to take the text
constexpr auto kQuietTime = 200ms;               // programs may take it twice
constexpr std::size_t kLongestText = 2'097'151;  // in units of UTF-16, as the next one
constexpr std::size_t kLongestReadBack = 4097;

// A dictated text that stands on the clipboard in place of what the user had there.
struct Restoration {
  ClipboardStamp offer;
  std::shared_ptr<const ClipboardContent> users;  // none: it could not be saved
  PasteAttempt attempt;
  std::shared_ptr<PasteJournal> journal;
  std::shared_ptr<const ClipboardBackups> backups;

  base::SecretBytes text;
  platform::WindowOwner target;
  std::optional<platform::AccessibleElement> field;
  std::optional<int> caret;  // where the text begins in the field
  MonotonicTime sent;
  std::shared_ptr<base::Watch<PasteLanding>> landing =
      std::make_shared<base::Watch<PasteLanding>>();
};

// What the user had on the clipboard before a text that nobody was seen to take.
struct Displaced {
  ClipboardStamp offer;  // of the text
  std::shared_ptr<const ClipboardContent> users;
  PasteAttempt attempt;
};

std::size_t utf16_units(std::string_view text) {
  std::size_t units = 0;
  for (unsigned char byte : text) {
    if ((byte & 0xc0) != 0x80) units += byte >= 0xf0 ? 2 : 1;
  }
  return units;
}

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

  platform::Clipboard& clipboard;
  platform::KeySender& keys;
  TargetObserver& observer;

  std::mutex mutex;  // one paste at a time
  std::optional<X11Connection> x;
  bool finished = false;
  std::optional<Displaced> displaced;  // by the last text; not touched while it is settled
  // Settles the last paste. Asked to stop, it hurries: it goes on without the rest of the settle
  // time once the text was taken.
  std::jthread settling;

  void settle_last() {
    settling.request_stop();
    if (settling.joinable()) settling.join();
  }

  PasteResult paste(const PasteRequest& request);
  PasteDiagnostic dispatch(const PasteRequest& request, Restoration& restoration,
                           const std::optional<ClipboardStamp>& saved,
                           OrdinaryTerminalOutcome& outcome);
  bool wait_keys_released(const OrdinaryObservation& observation,
                          std::chrono::nanoseconds& patience);
  void settle(const Restoration& restoration, std::stop_token hurry);
  bool was_read_back(const Restoration& restoration);
  void restore(const Restoration& restoration);
  bool took_over(const Restoration& restoration);
  void settle_backup(const Restoration& restoration, const PasteAttempt& attempt);
  void drop_backup(const Restoration& restoration, const PasteAttempt& attempt);
};

// Takes the time that it waits from `patience`.
bool GuardedPaste::State::wait_keys_released(const OrdinaryObservation& observation,
                                             std::chrono::nanoseconds& patience) {
  const auto end = steady_clock::now() + patience;
  while (platform::any_key_held(*x)) {
    if (steady_clock::now() >= end || observation.retirement_reason()) return false;
    std::this_thread::sleep_for(10ms);
  }
  patience = end - steady_clock::now();
  return true;
}

PasteResult GuardedPaste::State::paste(const PasteRequest& request) {
  auto& observation = *request.observation;
  auto refuse = [&](std::optional<PasteDiagnostic> diagnostic) {
    return PasteResult{false, diagnostic.value_or(PasteDiagnostic::Retired), nullptr};
  };
  if (finished) return refuse(PasteDiagnostic::Retired);
  if (!is_deliverable(request.text)) return refuse(PasteDiagnostic::OutgoingInvalid);
  if (auto reason = observation.begin_dispatch()) {
    return refuse(observation.diagnostic().value_or(usual_diagnostic(*reason)));
  }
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
  if (observer.check(observation)) return refuse(observation.diagnostic());

  Restoration restoration;
  restoration.attempt.attempt_id = base::Uuid::random();
  restoration.journal = request.journal;
  restoration.backups = request.backups;
  restoration.text = base::secret_copy(base::as_bytes(request.text));
  restoration.target = observation.target.owner;
  restoration.field = observation.field();
  if (restoration.field) {
    auto* fields = observer.accessibility();
    restoration.caret = fields->caret(*restoration.field);
    if (restoration.caret.value_or(0) > 0) {
      auto before = fields->text(*restoration.field, *restoration.caret - 1, *restoration.caret);
      insert_separating_space(restoration.text, last_character(before.value_or("")));
    }
  }

  auto saved = clipboard.save();
  if (!saved) {
    auto diagnostic = diagnostic_of(saved.error());
    if (saved.error() == ClipboardError::Changed) return refuse(diagnostic);
    log(base::LogLevel::Info, "The clipboard can't be saved before a paste", diagnostic);
  }
  // The last text still stands there: the user gets back what it has replaced.
  const bool replaces_text = saved && displaced && saved->stamp == displaced->offer;
  if (replaces_text) saved->content = displaced->users;
  if (saved) {
    restoration.users = saved->content;
    if (!saved->content->empty()) {
      restoration.attempt.backup_id = base::Uuid::random();
      auto written = request.backups->write(
          {restoration.attempt.attempt_id, restoration.attempt.backup_id}, *saved->content);
      if (!written) return refuse(diagnostic_of(written.error()));
    }
  }

  if (auto reserved = request.journal->reserve(restoration.attempt); !reserved) {
    drop_backup(restoration, restoration.attempt);
    return refuse(usual_diagnostic(reserved.error()));
  }
  OrdinaryTerminalOutcome outcome{OrdinaryTerminalOutcome::Kind::InputNotCalled};
  const auto stamp = saved ? std::optional(saved->stamp) : std::nullopt;
  auto diagnostic = dispatch(request, restoration, stamp, outcome);
  // The user types again, and has pressed a key since.
  while (diagnostic == PasteDiagnostic::KeysDown && wait_keys_released(observation, patience)) {
    diagnostic = dispatch(request, restoration, stamp, outcome);
  }
  request.journal->settle(restoration.attempt, outcome);

  switch (outcome.kind) {
    case OrdinaryTerminalOutcome::Kind::PasteSentUnverified:
      restoration.landing->set(PasteLanding::Landed);
      return {true, diagnostic, restoration.landing};
    case OrdinaryTerminalOutcome::Kind::InputReported:
      break;
    default:  // the clipboard was not touched
      settle_backup(restoration, restoration.attempt);
      return refuse(diagnostic);
  }
  // From here on this attempt's backup has it.
  if (replaces_text) settle_backup(restoration, displaced->attempt);
  displaced.reset();
  if (outcome.events < 2) {  // the key that pastes never went down
    restore(restoration);
    return refuse(diagnostic);
  }
  PasteResult result{true, diagnostic, restoration.landing};
  settling = base::start_thread(
      "paste-settling",
      [this, pending = std::make_shared<const Restoration>(std::move(restoration))](
          std::stop_token hurry) { settle(*pending, hurry); });
  return result;
}

// Everything that must not be torn apart: the last look, the text on the clipboard, the keys.
PasteDiagnostic GuardedPaste::State::dispatch(const PasteRequest& request, Restoration& restoration,
                                              const std::optional<ClipboardStamp>& saved,
                                              OrdinaryTerminalOutcome& outcome) {
  using Kind = OrdinaryTerminalOutcome::Kind;
  auto& observation = *request.observation;
  auto diagnostic = PasteDiagnostic::Unknown;
  auto chord = platform::paste_chord();
  auto content = std::make_shared<const ClipboardContent>(
      platform::passing_text(base::as_text(restoration.text)));

  auto allowed = request.journal->dispatch(restoration.attempt, [&] {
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
    if (!saved && restoration.field) {
      auto inserted =
          observer.accessibility()->insert(*restoration.field, base::as_text(restoration.text));
      if (inserted != platform::Insertion::Refused) {
        bool done = inserted == platform::Insertion::Done;
        outcome = {done ? Kind::PasteSentUnverified : Kind::DispatchUncertain};
        diagnostic = done ? PasteDiagnostic::ViaEdit : PasteDiagnostic::DispatchIncomplete;
        return true;
      }
    }
    auto before = saved ? saved : clipboard.stamp();
    auto offer = before ? clipboard.replace(*before, content) : std::nullopt;
    if (!offer) {
      outcome = {Kind::ClipboardUnavailable};
      diagnostic = PasteDiagnostic::ClipboardReplaced;
      return true;
    }
    restoration.offer = *offer;
    restoration.sent = steady_clock::now();
    outcome = {Kind::InputReported, static_cast<std::uint32_t>(keys.send(*chord))};
    diagnostic = outcome.events == chord->size() ? PasteDiagnostic::ViaClipboard
                                                 : PasteDiagnostic::DispatchIncomplete;
    return true;
  });
  return allowed ? diagnostic : usual_diagnostic(allowed.error());
}

// Finds out whether the text arrived, and gives the user's clipboard back if it did.
void GuardedPaste::State::settle(const Restoration& restoration, std::stop_token hurry) {
  const auto end = restoration.sent + kSettleTime;
  std::optional<MonotonicTime> landed;
  for (int round = 0;; ++round, std::this_thread::sleep_for(10ms)) {
    auto taken = clipboard.last_taken(restoration.offer, restoration.target);
    bool known = landed.has_value();
    if (taken && *taken >= restoration.sent) {
      landed = taken;
    } else if (!known && round % 7 == 6 && was_read_back(restoration)) {
      landed = steady_clock::now();
    }
    auto now = steady_clock::now();
    if (landed && !known) {
      restoration.landing->set(PasteLanding::Landed);
      log(base::LogLevel::Info, "A pasted text has arrived", PasteDiagnostic::Confirmed);
    }
    if (landed && now >= *landed + kQuietTime && (now >= end || hurry.stop_requested())) break;
    if (!landed && now >= end) {
      // A slow program may still come for it; it must not get the user's old clipboard instead.
      if (restoration.users) {
        displaced = {restoration.offer, restoration.users, restoration.attempt};
      }
      restoration.landing->set(PasteLanding::Unseen);
      log(base::LogLevel::Info, "A pasted text was not taken and stays on the clipboard",
          PasteDiagnostic::RestoreSkipped);
      return;
    }
  }
  restore(restoration);
}

bool GuardedPaste::State::was_read_back(const Restoration& restoration) {
  if (!restoration.field || !restoration.caret ||
      utf16_units(base::as_text(restoration.text)) > kLongestReadBack) {
    return false;
  }
  auto* fields = observer.accessibility();
  auto end = fields->caret(*restoration.field);
  if (!end || *end <= *restoration.caret) return false;
  return fields->text(*restoration.field, *restoration.caret, *end) ==
         base::as_text(restoration.text);
}

void GuardedPaste::State::restore(const Restoration& restoration) {
  if (!restoration.users) return;
  auto now = clipboard.stamp();
  // Without an owner the clipboard is empty: whoever took the text over has ended since.
  bool ours = now && (*now == restoration.offer || now->owner == 0 || took_over(restoration));
  if (!ours) {
    log(base::LogLevel::Info, "The clipboard was copied to after a paste and stays as it is",
        PasteDiagnostic::RestoreChanged);
    return;
  }
  if (!clipboard.replace(*now, restoration.users)) {
    log(base::LogLevel::Warn, "Ordinary clipboard restoration was not confirmed",
        PasteDiagnostic::RestoreFailed);
    return;
  }
  log(base::LogLevel::Info, "The clipboard is the user's again",
      PasteDiagnostic::ClipboardRestored);
  settle_backup(restoration, restoration.attempt);
}

// Some editors copy what was pasted into them, and some clipboard managers what anybody copied. The
// user didn't.
bool GuardedPaste::State::took_over(const Restoration& restoration) {
  auto owner = clipboard.owner();
  if (!platform::same_program(owner, restoration.target) &&
      !platform::same_program(owner, clipboard.manager())) {
    return false;
  }
  auto text = clipboard.read("UTF8_STRING");
  return text && text->bytes == restoration.text;
}

// Nobody needs the attempt's backup any more.
void GuardedPaste::State::settle_backup(const Restoration& restoration,
                                        const PasteAttempt& attempt) {
  if (attempt.backup_id.is_nil()) return;
  if (restoration.journal->restored(attempt)) {
    drop_backup(restoration, attempt);
  } else {
    base::log_diagnostic(base::LogLevel::Warn,
                         "Verified clipboard restoration remains unresolved in the journal");
  }
}

void GuardedPaste::State::drop_backup(const Restoration& restoration, const PasteAttempt& attempt) {
  if (attempt.backup_id.is_nil()) return;
  restoration.backups->remove({attempt.attempt_id, attempt.backup_id});
}

GuardedPaste::GuardedPaste(platform::Clipboard& clipboard, platform::KeySender& keys,
                           TargetObserver& observer)
    : state_(std::make_unique<State>(clipboard, keys, observer)) {}

GuardedPaste::~GuardedPaste() {
  finish();
}

PasteResult GuardedPaste::paste(const PasteRequest& request) {
  std::lock_guard lock(state_->mutex);
  auto result = state_->paste(request);
  log(base::LogLevel::Info, result.sent ? "Pasted a text" : "A text was not pasted",
      result.diagnostic);
  return result;
}

void GuardedPaste::finish() {
  std::lock_guard lock(state_->mutex);
  state_->finished = true;
  state_->settle_last();
}

}  // namespace quillvox::delivery
