#include "dictation/delivery/guarded_paste.h"

#include <algorithm>
#include <future>
#include <mutex>
#include <thread>

#include "base/budget.h"
#include "base/log.h"
#include "base/thread.h"
#include "dictation/delivery/borrowed_selection.h"
#include "dictation/delivery/caret_words.h"
#include "system/keys/keyboard_layout.h"
#include "system/keys/typist.h"

namespace quillvox::delivery {
namespace {

using namespace std::chrono_literals;
using base::MonotonicTime;
using desktop::ClipboardContent;
using desktop::ClipboardError;
using desktop::ClipboardSnapshot;
using desktop::utf16_units;
using desktop::X11Connection;
using std::chrono::steady_clock;

constexpr auto kKeysPatience = 1s;               // for the user to let go of all keys
constexpr auto kSettleTime = 1500ms;             // for the target to take the text
constexpr auto kReliableSettleTime = 8s;         // the same, for programs that are known as slow
constexpr auto kTypingPatience = 1s;             // for the target to read what was typed
constexpr auto kQuietTime = 200ms;               // programs may take it twice
constexpr auto kShortestDictation = 1s;          // before that, it may be a key pressed by mistake
constexpr std::size_t kLongestText = 2'097'151;  // in units of UTF-16, as the next one
constexpr std::size_t kLongestReadBack = 4097;

// What the user had on the clipboard, on disk, for as long as a text stands there in its place.
struct Backup {
  PasteAttempt attempt;
  std::shared_ptr<PasteJournal> journal;
  std::shared_ptr<const ClipboardBackups> backups;

  void remove() const {
    if (!attempt.backup_id.is_nil()) backups->remove({attempt.attempt_id, attempt.backup_id});
  }
  // Nobody needs it any more.
  void settle() const {
    if (attempt.backup_id.is_nil()) return;
    if (journal->restored(attempt)) {
      remove();
    } else {
      base::log_diagnostic(base::LogLevel::Warn,
                           "Verified clipboard restoration remains unresolved in the journal");
    }
  }
};

// How a text goes in.
enum class Way : std::uint8_t { Clipboard, Insertion, Typing };

// A text on its way into its target.
struct Delivery {
  Backup backup;
  base::SecretBytes text;
  bool lacks_stop = false;  // see Seams
  TargetWindow target;
  std::optional<desktop::AccessibleElement> field;
  std::optional<int> caret;  // where the text begins in the field
  bool in_terminal = false;  // which may fetch the text from what the user has marked
  Way way = Way::Clipboard;
  PasteOptions options;
  std::shared_ptr<keys::Typist> typist;
  MonotonicTime sent;
  std::uint64_t caret_moves = 0;  // until then
  std::shared_ptr<base::Watch<PasteLanding>> landing =
      std::make_shared<base::Watch<PasteLanding>>();

  bool is_readable() const {
    return field && caret && utf16_units(base::as_text(text)) <= kLongestReadBack;
  }
};

// Password managers mark what they copy: it is for this moment and not for any disk.
bool is_secret(const ClipboardContent& content) {
  return std::ranges::find(content, "x-kde-passwordManagerHint", &desktop::ClipboardItem::target) !=
         content.end();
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

keys::Shortcut paste_shortcut(settings::PasteMethod method, bool in_terminal) {
  using enum settings::PasteMethod;
  if (method == ShiftInsert) return keys::Shortcut::ShiftInsert;
  if (method == CtrlShiftV) return keys::Shortcut::CtrlShiftV;
  return in_terminal ? keys::Shortcut::ShiftInsert : keys::Shortcut::CtrlV;
}

keys::Shortcut submit_shortcut(settings::AutoSubmitKey key) {
  using enum settings::AutoSubmitKey;
  if (key == CtrlEnter) return keys::Shortcut::CtrlEnter;
  return key == CmdEnter ? keys::Shortcut::SuperEnter : keys::Shortcut::Enter;
}

}  // namespace

struct GuardedPaste::State {
  State(desktop::Clipboard& the_clipboard, keys::KeySender& the_keys, TargetObserver& the_observer,
        const CaretWatch* the_caret)
      : board(the_clipboard),
        clipboard(board),
        keys(the_keys),
        observer(the_observer),
        caret(the_caret) {}

  desktop::Clipboard& board;
  BorrowedSelection clipboard;
  // What the user has marked. Only terminals need it; elsewhere, who loses it may unmark the very
  // text that the dictation is to replace.
  std::unique_ptr<desktop::Clipboard> marked_board;
  std::optional<BorrowedSelection> marked;
  keys::KeySender& keys;
  TargetObserver& observer;
  const CaretWatch* caret;

  std::mutex mutex;  // one paste at a time
  std::optional<X11Connection> x;
  bool finished = false;
  // Of a text that was not seen to arrive and still stands on the clipboard. Belongs to the thread
  // below while that runs.
  std::optional<Backup> unsettled;
  // Settles the last paste, and then waits until the user copies something. Asked to stop, it
  // hurries: it goes on without the rest of the settle time once the text was taken.
  std::jthread settling;
  struct LastText {
    TargetWindow target;
    base::SecretBytes text;
    std::uint64_t caret_moves;
  };
  std::optional<LastText> last_text;  // that has arrived; belongs to the same thread
  OpenLines open_lines;               // the same

  struct Early {
    base::Uuid observation_id;
    base::OperationBudget waiting;  // for the dictation to be meant
    std::future<std::optional<ClipboardSnapshot>> copy;
  };
  std::mutex early_mutex;
  std::optional<Early> early;
  base::TaskPool saving{1, "save-clipboard"};

  std::optional<ClipboardSnapshot> early_copy(const TargetWatch& observation);
  void settle_last() {
    settling.request_stop();
    if (settling.joinable()) settling.join();
  }

  PasteResult paste(const PasteRequest& request);
  void join_to_surroundings(const PasteRequest& request, Delivery& delivery);
  PasteDiagnostic dispatch(const PasteRequest& request, Delivery& delivery,
                           const std::optional<ClipboardSnapshot>& saved, PasteOutcome& outcome);
  bool wait_keys_released(const PasteRequest& request, std::chrono::nanoseconds& patience);
  void settle(const Delivery& delivery, const std::stop_token& hurry);
  bool was_read_back(const Delivery& delivery);
  std::optional<MonotonicTime> last_taken(const Delivery& delivery);
  void restore(const Delivery& delivery);
  void await_typed(const Delivery& delivery, std::size_t characters);
  bool borrow(const Delivery& delivery, const std::optional<ClipboardSnapshot>& users);
  void submit(const Delivery& delivery);
  void await_new_copy(const std::stop_token& stop);
};

// Takes the time that it waits from `patience`.
bool GuardedPaste::State::wait_keys_released(const PasteRequest& request,
                                             std::chrono::nanoseconds& patience) {
  auto end = steady_clock::now() + patience;
  while (keys::any_key_held(*x)) {
    if (request.key_is_ours()) end = steady_clock::now() + patience;
    if (steady_clock::now() >= end || request.observation->retirement_reason()) return false;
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
  if (request.options.method == settings::PasteMethod::Nothing) {
    base::log_diagnostic(base::LogLevel::Info,
                         "PasteMethod::None selected - skipping paste action");
    return refuse(PasteDiagnostic::Unqualified);
  }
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
  if (!wait_keys_released(request, patience)) {
    return refuse(observation.diagnostic().value_or(PasteDiagnostic::KeysDown));
  }
  if (observer.check(observation)) return refuse(observation.diagnostic());

  Delivery delivery;
  delivery.backup = {{base::Uuid::random(), {}}, request.journal, request.backups};
  delivery.text = base::secret_copy(base::as_bytes(request.text));
  delivery.target = observation.target;
  delivery.options = request.options;
  delivery.field = observation.field();
  const auto focus = observation.focus();
  delivery.in_terminal = focus.kind == desktop::FocusKind::Terminal;
  join_to_surroundings(request, delivery);
  // Where no text field is known, letters may be commands.
  const bool is_typed = request.options.method == settings::PasteMethod::Direct && delivery.field;
  if (is_typed) delivery.way = Way::Typing;
  std::optional<ClipboardSnapshot> users;
  auto& attempt = delivery.backup.attempt;
  if (!is_typed) {
    auto saved = clipboard.save(early_copy(observation));
    if (saved) {
      users = std::move(*saved);
    } else {
      auto diagnostic = diagnostic_of(saved.error());
      if (saved.error() == ClipboardError::Changed) return refuse(diagnostic);
      log(base::LogLevel::Info, "The clipboard can't be saved before a paste", diagnostic);
    }
  }
  if (request.backups && users && !users->content->empty() && !is_secret(*users->content) &&
      !request.options.keeps_text) {
    attempt.backup_id = base::Uuid::random();
    auto written = request.backups->write({attempt.attempt_id, attempt.backup_id}, *users->content);
    if (!written) return refuse(diagnostic_of(written.error()));
  }

  if (auto reserved = request.journal->reserve(attempt); !reserved) {
    delivery.backup.remove();
    return refuse(usual_diagnostic(reserved.error()));
  }
  std::this_thread::sleep_for(request.options.delay_before);
  PasteOutcome outcome{PasteOutcome::Kind::InputNotCalled};
  auto diagnostic = dispatch(request, delivery, users, outcome);
  // The user types again, and has pressed a key since.
  while (diagnostic == PasteDiagnostic::KeysDown && wait_keys_released(request, patience)) {
    diagnostic = dispatch(request, delivery, users, outcome);
  }
  request.journal->settle(attempt, outcome);

  using enum PasteOutcome::Kind;
  if (outcome.kind == InputReported) {
    // From here on this attempt's backup has what the last text had displaced.
    if (unsettled) std::exchange(unsettled, {})->settle();
    if (outcome.events < 2) {  // the key that pastes never went down
      restore(delivery);
      return refuse(diagnostic);
    }
  } else if (outcome.kind != PasteSentUnverified) {  // the clipboard was not touched
    delivery.backup.settle();
    return refuse(diagnostic);
  }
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

void GuardedPaste::State::join_to_surroundings(const PasteRequest& request, Delivery& delivery) {
  auto* fields = observer.accessibility();
  const auto sides =
      delivery.field ? read_sides(*fields, *delivery.field, OpenLines::kLongest, 8) : std::nullopt;
  Surroundings around;
  if (sides) {
    delivery.caret = sides->place.from;
    around = {sides->before, sides->after};
  } else if (last_text && last_text->target == delivery.target && caret &&
             last_text->caret_moves == caret->moves()) {
    around.before = base::as_text(last_text->text);
  } else if (const auto element = request.observation->focus().element; !element.path.empty()) {
    // A terminal's screen is read only if nothing else is known.
    const int place = fields->caret(element).value_or(0);
    if (place > 0) around.before = fields->text(element, place - 1, place).value_or("");
  }
  const bool is_prose = !delivery.in_terminal;  // and no command
  if (is_prose) around.open = open_lines.end_of(around.before);
  delivery.lacks_stop = join(delivery.text, is_prose ? request.seams : Seams(), around);
}

// Everything that must not be torn apart: the last look, the text on the clipboard, the keys.
PasteDiagnostic GuardedPaste::State::dispatch(const PasteRequest& request, Delivery& delivery,
                                              const std::optional<ClipboardSnapshot>& users,
                                              PasteOutcome& outcome) {
  using Kind = PasteOutcome::Kind;
  auto& observation = *request.observation;
  auto diagnostic = PasteDiagnostic::Unknown;
  const auto chord = keys::strokes_of(paste_shortcut(request.options.method, delivery.in_terminal));
  const auto text = base::as_text(delivery.text);

  auto allowed = request.journal->dispatch(delivery.backup.attempt, [&] {
    if (observation.retirement_reason() || observer.capture() != observation.target) {
      outcome = {Kind::TargetChanged};
      diagnostic = observation.diagnostic().value_or(PasteDiagnostic::Changed);
      return true;
    }
    if (!chord || keys::any_key_held(*x)) {
      diagnostic = chord ? PasteDiagnostic::KeysDown : PasteDiagnostic::ObservationFailed;
      return false;
    }
    delivery.sent = steady_clock::now();
    delivery.caret_moves = caret ? caret->moves() : 0;
    // What can't be put back is better left alone, where the program takes the text another way.
    if (delivery.way == Way::Clipboard && !users && delivery.field) {
      const auto inserted = observer.accessibility()->insert(*delivery.field, text);
      delivery.way = inserted == desktop::Insertion::Refused ? Way::Typing : Way::Insertion;
      if (delivery.way == Way::Insertion) {
        const bool done = inserted == desktop::Insertion::Done;
        outcome = {done ? Kind::PasteSentUnverified : Kind::DispatchUncertain};
        diagnostic = done ? PasteDiagnostic::ViaEdit : PasteDiagnostic::DispatchIncomplete;
        return true;
      }
    }
    if (delivery.way == Way::Typing) {
      delivery.typist = std::make_shared<keys::Typist>(keys);
      const bool done = delivery.typist->type(
          text, [&](std::size_t characters) { await_typed(delivery, characters); });
      delivery.sent = steady_clock::now();
      outcome = {done ? Kind::PasteSentUnverified : Kind::DispatchUncertain};
      diagnostic = done ? PasteDiagnostic::ViaUnicode : PasteDiagnostic::DispatchIncomplete;
      return true;
    }
    if (!borrow(delivery, users)) {
      outcome = {Kind::ClipboardUnavailable};
      diagnostic = PasteDiagnostic::ClipboardReplaced;
      return true;
    }
    delivery.sent = steady_clock::now();  // who takes it earlier wasn't asked to paste
    const auto sent = keys.send(*chord);
    // The ledger knows the four strokes of Ctrl+V.
    outcome = {Kind::InputReported, static_cast<std::uint32_t>(sent * 4 / chord->size())};
    diagnostic =
        sent == chord->size() ? PasteDiagnostic::ViaClipboard : PasteDiagnostic::DispatchIncomplete;
    return true;
  });
  return allowed ? diagnostic : usual_diagnostic(allowed.error());
}

void GuardedPaste::State::await_typed(const Delivery& delivery, std::size_t characters) {
  const auto end = steady_clock::now() + kTypingPatience;
  while (steady_clock::now() < end) {
    std::this_thread::sleep_for(10ms);
    const auto place = observer.accessibility()->caret(*delivery.field);
    // Characters beyond the first plane may count as two.
    if (place && *place >= delivery.caret.value_or(0) + static_cast<int>(characters)) return;
  }
}

// Puts the text where the target will fetch it.
bool GuardedPaste::State::borrow(const Delivery& delivery,
                                 const std::optional<ClipboardSnapshot>& users) {
  const auto text = base::as_text(delivery.text);
  const auto content = std::make_shared<const ClipboardContent>(
      delivery.options.keeps_text ? desktop::lasting_text(text) : desktop::passing_text(text));
  if (delivery.in_terminal) {
    if (!marked) {
      auto opened = desktop::Clipboard::open("PRIMARY");
      if (!opened) return false;
      marked_board = std::move(*opened);
      marked.emplace(*marked_board);
    }
    auto saved = marked->save();
    if (!marked->offer(content, saved ? std::optional(*saved) : std::nullopt)) return false;
  }
  if (clipboard.offer(content, users)) return true;
  if (delivery.in_terminal) marked->give_back(delivery.target.owner);
  return false;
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
  auto taken = clipboard.last_taken(delivery.target.owner);
  if (delivery.in_terminal) taken = std::max(taken, marked->last_taken(delivery.target.owner));
  if (taken && *taken < delivery.sent) return {};
  return taken;
}

void GuardedPaste::State::submit(const Delivery& delivery) {
  if (!delivery.options.submit) return;
  const auto strokes = keys::strokes_of(submit_shortcut(*delivery.options.submit));
  if (strokes && observer.capture() == delivery.target && !keys::any_key_held(*x)) {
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

bool GuardedPaste::State::was_read_back(const Delivery& delivery) {
  if (!delivery.is_readable()) return false;
  auto* fields = observer.accessibility();
  auto end = fields->caret(*delivery.field);
  if (!end || *end <= *delivery.caret) return false;
  return fields->text(*delivery.field, *delivery.caret, *end) == base::as_text(delivery.text);
}

void GuardedPaste::State::restore(const Delivery& delivery) {
  if (delivery.in_terminal) marked->give_back(delivery.target.owner);
  if (delivery.options.keeps_text) return clipboard.keep_text();
  using enum BorrowedSelection::Return;
  switch (clipboard.give_back(delivery.target.owner)) {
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

std::optional<ClipboardSnapshot> GuardedPaste::State::early_copy(const TargetWatch& observation) {
  std::unique_lock lock(early_mutex);
  auto last = std::exchange(early, {});
  lock.unlock();
  if (!last) return {};
  last->waiting.stop();
  if (last->observation_id != observation.id) return {};
  return last->copy.get();
}

GuardedPaste::GuardedPaste(desktop::Clipboard& clipboard, keys::KeySender& keys,
                           TargetObserver& observer, const CaretWatch* caret)
    : state_(std::make_unique<State>(clipboard, keys, observer, caret)) {}

GuardedPaste::~GuardedPaste() {
  finish();
}

void GuardedPaste::expect(const std::shared_ptr<TargetWatch>& observation) {
  base::OperationBudget waiting;
  auto save = std::make_shared<std::packaged_task<std::optional<ClipboardSnapshot>()>>(
      [waiting, observed = std::weak_ptr(observation),
       &board = state_->board]() -> std::optional<ClipboardSnapshot> {
        if (!waiting.sleep_for(kShortestDictation) || observed.expired()) return {};
        auto saved = board.save();
        return saved ? std::optional(std::move(*saved)) : std::nullopt;
      });
  std::lock_guard lock(state_->early_mutex);
  if (state_->early) state_->early->waiting.stop();
  state_->early = {observation->id, waiting, save->get_future()};
  state_->saving.post([save] { (*save)(); });
}

PasteResult GuardedPaste::paste(const PasteRequest& request) {
  std::lock_guard lock(state_->mutex);
  auto& state = *state_;
  auto result = state.paste(request);
  if (!state.settling.joinable() && state.unsettled) {
    state.settling = base::start_thread(
        "paste-settling", [&state](const std::stop_token& stop) { state.await_new_copy(stop); });
  }
  log(base::LogLevel::Info, result.sent ? "Pasted a text" : "A text was not pasted",
      result.diagnostic);
  return result;
}

void GuardedPaste::finish() {
  std::lock_guard lock(state_->mutex);
  state_->finished = true;
  {
    std::lock_guard early(state_->early_mutex);
    if (state_->early) state_->early->waiting.stop();
  }
  state_->settle_last();
}

}  // namespace quillvox::delivery
