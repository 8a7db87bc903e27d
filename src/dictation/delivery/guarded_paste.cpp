#include "dictation/delivery/guarded_paste.h"

#include <algorithm>
#include <mutex>
#include <thread>

#include "base/budget.h"
#include "base/log.h"
#include "base/thread.h"
#include "dictation/delivery/borrowed_selection.h"
#include "dictation/delivery/caret_words.h"
#include "dictation/delivery/early_copy.h"
#include "system/desktop/compositor.h"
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
constexpr auto kCompositorCopies = 50ms;         // what X programs copy, for all others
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
  desktop::WindowOwner reader;  // who fetches the text: the target's program, or the compositor
  std::optional<desktop::AccessibleElement> field;
  std::optional<int> caret;  // where the text begins in the field
  std::optional<ClipboardSnapshot>
      users;                 // what was copied; none: it isn't needed, or can't be saved
  bool in_terminal = false;  // which may fetch the text from what the user has marked
  Way way = Way::Clipboard;
  PasteOptions options;
  std::shared_ptr<keys::Typist> typist;
  MonotonicTime sent;
  std::uint64_t caret_moves = 0;  // until then
  std::shared_ptr<base::Watch<PasteLanding>> landing =
      std::make_shared<base::Watch<PasteLanding>>();

  bool is_native() const { return !target.native.empty(); }
  bool is_readable() const {
    return field && caret && utf16_units(base::as_text(text)) <= kLongestReadBack;
  }
};

// How sending a text went.
struct Sent {
  PasteOutcome outcome;
  PasteDiagnostic diagnostic = PasteDiagnostic::Unknown;
};

bool is_deliverable(std::string_view text) {
  return !text.empty() && !text.contains('\0') && utf16_units(text) <= kLongestText;
}

PasteDiagnostic diagnostic_of(ClipboardError error) {
  switch (error) {
    case ClipboardError::Changed:
      return PasteDiagnostic::SnapshotChanged;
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
  base::log_diagnostic(level,
                       std::string(what) + " (" + std::string(records::name_of(diagnostic)) + ")");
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
      : clipboard(the_clipboard),
        early(the_clipboard),
        keys(the_keys),
        observer(the_observer),
        caret(the_caret) {}

  BorrowedSelection clipboard;
  EarlyCopy early;
  // What the user has marked. Only terminals need it; elsewhere, who loses it may unmark the very
  // text that the dictation is to replace.
  std::unique_ptr<desktop::Clipboard> marked_board;
  std::optional<BorrowedSelection> marked;
  keys::KeySender& keys;
  // Key by key: on Wayland, what our keys mean is up to the compositor.
  const bool can_type = !desktop::is_wayland();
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

  void settle_last() {
    settling.request_stop();
    if (settling.joinable()) settling.join();
  }

  using Patience = std::chrono::nanoseconds;  // that is left for the user to let go of all keys
  std::expected<Delivery, PasteDiagnostic> prepare(const PasteRequest& request, Patience& patience);
  std::optional<PasteDiagnostic> obstacle(const PasteRequest& request, Patience& patience);
  Delivery describe(const PasteRequest& request);
  std::optional<PasteDiagnostic> save_clipboard(const PasteRequest& request, Delivery& delivery);
  void join_to_surroundings(const PasteRequest& request, Delivery& delivery);

  std::expected<PasteDiagnostic, PasteDiagnostic> send(const PasteRequest& request,
                                                       Delivery& delivery, Patience& patience);
  Sent dispatch(const PasteRequest& request, Delivery& delivery);
  Sent put_in(Delivery& delivery, const std::vector<keys::KeyStroke>& chord);
  Sent type(Delivery& delivery);
  bool wait_keys_released(const PasteRequest& request, Patience& patience);

  PasteResult follow(Delivery delivery, PasteDiagnostic diagnostic);
  void settle(const Delivery& delivery, const std::stop_token& hurry);
  bool was_read_back(const Delivery& delivery);
  std::optional<MonotonicTime> last_taken(const Delivery& delivery);
  void restore(const Delivery& delivery);
  void await_typed(const Delivery& delivery, std::size_t characters);
  bool borrow(const Delivery& delivery);
  void submit(const Delivery& delivery);
  void await_new_copy(const std::stop_token& stop);
  void keep_unsettled();
};

// Takes the time that it waits from `patience`.
bool GuardedPaste::State::wait_keys_released(const PasteRequest& request, Patience& patience) {
  auto end = steady_clock::now() + patience;
  while (keys::any_key_held(*x)) {
    if (request.key_is_ours()) end = steady_clock::now() + patience;
    if (steady_clock::now() >= end || request.watch->retirement_reason()) return false;
    std::this_thread::sleep_for(10ms);
  }
  patience = end - steady_clock::now();
  return true;
}

// Everything until the attempt is on record. Before that neither the clipboard is touched nor a key
// sent.
std::expected<Delivery, PasteDiagnostic> GuardedPaste::State::prepare(const PasteRequest& request,
                                                                      Patience& patience) {
  if (auto found = obstacle(request, patience)) return std::unexpected(*found);
  Delivery delivery = describe(request);
  if (delivery.way == Way::Clipboard) {
    if (auto failure = save_clipboard(request, delivery)) return std::unexpected(*failure);
    if (delivery.users || !delivery.field) keys.expect();
  }
  if (auto reserved = request.journal->reserve(delivery.backup.attempt); !reserved) {
    delivery.backup.remove();
    return std::unexpected(usual_diagnostic(reserved.error()));
  }
  return delivery;
}

std::optional<PasteDiagnostic> GuardedPaste::State::obstacle(const PasteRequest& request,
                                                             Patience& patience) {
  auto& watch = *request.watch;
  if (finished) return PasteDiagnostic::Retired;
  if (request.options.method == settings::PasteMethod::Nothing) {
    base::log_diagnostic(base::LogLevel::Info, "The settings want no text to be pasted");
    return PasteDiagnostic::Unqualified;
  }
  if (!is_deliverable(request.text)) return PasteDiagnostic::OutgoingInvalid;
  if (auto reason = watch.begin_dispatch()) {
    return watch.diagnostic().value_or(usual_diagnostic(*reason));
  }
  settle_last();
  if (!x || x->lost()) {
    auto connection = X11Connection::open();
    if (!connection) return PasteDiagnostic::ObservationFailed;
    x.emplace(std::move(*connection));
  }
  if (!wait_keys_released(request, patience)) {
    return watch.diagnostic().value_or(PasteDiagnostic::KeysDown);
  }
  if (observer.check(watch)) {
    return watch.diagnostic().value_or(PasteDiagnostic::Retired);
  }
  return {};
}

// The text, and the place that it goes to.
Delivery GuardedPaste::State::describe(const PasteRequest& request) {
  auto& watch = *request.watch;
  Delivery delivery;
  delivery.backup = {{base::Uuid::random(), {}}, request.journal, request.backups};
  delivery.text = base::secret_copy(base::as_bytes(request.text));
  delivery.target = watch.target;
  delivery.reader = delivery.is_native() ? desktop::compositor(*x).owner : watch.target.owner;
  delivery.options = request.options;
  delivery.field = watch.field();
  delivery.in_terminal = watch.focus().kind == desktop::FocusKind::Terminal;
  if (delivery.in_terminal) {
    for (const std::size_t place : request.rule_breaks) delivery.text[place] = ' ';
  }
  join_to_surroundings(request, delivery);
  // Where no text field is known, letters may be commands.
  if (request.options.method == settings::PasteMethod::Direct && delivery.field && can_type) {
    delivery.way = Way::Typing;
  }
  return delivery;
}

// In memory, and as far as it fits on disk, too: for the next start, should the program be killed.
std::optional<PasteDiagnostic> GuardedPaste::State::save_clipboard(const PasteRequest& request,
                                                                   Delivery& delivery) {
  auto saved = clipboard.save(early.take(*request.watch));
  // X may hold what was copied some time ago.
  if (saved && delivery.is_native() && !desktop::compositor(*x).tells_copies) {
    saved = std::unexpected(ClipboardError::Unreadable);
  }
  if (!saved) {
    const auto diagnostic = diagnostic_of(saved.error());
    const bool would_be_lost = saved.error() == ClipboardError::TooLarge && !delivery.field &&
                               !delivery.options.keeps_text;
    if (saved.error() == ClipboardError::Changed || would_be_lost) return diagnostic;
    log(base::LogLevel::Info, "The clipboard can't be saved before a paste", diagnostic);
    return {};
  }
  delivery.users = std::move(*saved);
  const auto& content = *delivery.users->content;
  if (!request.backups || content.empty() || is_secret(content) || delivery.options.keeps_text) {
    return {};
  }
  auto& attempt = delivery.backup.attempt;
  attempt.backup_id = base::Uuid::random();
  const auto written = request.backups->write({attempt.attempt_id, attempt.backup_id}, content);
  if (written) return {};
  attempt.backup_id = {};
  const auto diagnostic = diagnostic_of(written.error());
  if (written.error() != BackupError::Capacity) return diagnostic;
  log(base::LogLevel::Info, "What is on the clipboard is too much for a backup", diagnostic);
  return {};
}

// Answers how the text went in, or what was in the way. Then the clipboard is the user's.
std::expected<PasteDiagnostic, PasteDiagnostic> GuardedPaste::State::send(
    const PasteRequest& request, Delivery& delivery, Patience& patience) {
  std::this_thread::sleep_for(request.options.delay_before);
  Sent sent = dispatch(request, delivery);
  // The user types again, and has pressed a key since.
  while (sent.diagnostic == PasteDiagnostic::KeysDown && wait_keys_released(request, patience)) {
    sent = dispatch(request, delivery);
  }
  request.journal->settle(delivery.backup.attempt, sent.outcome);

  if (sent.outcome.kind == PasteOutcome::Kind::PasteSentUnverified) return sent.diagnostic;
  if (sent.outcome.kind != PasteOutcome::Kind::InputReported) {  // the clipboard was not touched
    delivery.backup.settle();
    return std::unexpected(sent.diagnostic);
  }
  // From here on this attempt's backup has what the last text had displaced.
  if (unsettled) std::exchange(unsettled, {})->settle();
  if (sent.outcome.events >= 2) return sent.diagnostic;
  restore(delivery);  // the key that pastes never went down
  return std::unexpected(sent.diagnostic);
}

// Sees to the rest on a thread of its own.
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
  } else if (const auto element = request.watch->focus().element; !element.path.empty()) {
    // A terminal's screen is read only if nothing else is known.
    const int place = fields->caret(element).value_or(0);
    if (place > 0) around.before = fields->text(element, place - 1, place).value_or("");
  }
  if (request.replaces_selection) return;
  const bool is_prose = !delivery.in_terminal;  // and no command
  if (is_prose) around.open = open_lines.end_of(around.before);
  delivery.lacks_stop = join(delivery.text, is_prose ? request.seams : Seams(), around);
}

// Everything that must not be torn apart: the last look, the text on the clipboard, the keys.
Sent GuardedPaste::State::dispatch(const PasteRequest& request, Delivery& delivery) {
  using Kind = PasteOutcome::Kind;
  auto& watch = *request.watch;
  const auto chord = keys::strokes_of(paste_shortcut(request.options.method, delivery.in_terminal));
  Sent sent{{Kind::InputNotCalled}};
  const auto allowed = request.journal->dispatch(delivery.backup.attempt, [&] {
    if (watch.retirement_reason() || observer.window_in_front() != watch.target) {
      sent = {{Kind::TargetChanged}, watch.diagnostic().value_or(PasteDiagnostic::Changed)};
      return true;
    }
    if (!chord || keys::any_key_held(*x)) {
      sent.diagnostic = chord ? PasteDiagnostic::KeysDown : PasteDiagnostic::ObservationFailed;
      return false;
    }
    sent = put_in(delivery, *chord);
    return true;
  });
  if (!allowed) sent.diagnostic = usual_diagnostic(allowed.error());
  return sent;
}

Sent GuardedPaste::State::put_in(Delivery& delivery, const std::vector<keys::KeyStroke>& chord) {
  using Kind = PasteOutcome::Kind;
  delivery.sent = steady_clock::now();
  delivery.caret_moves = caret ? caret->moves() : 0;
  // What can't be put back is better left alone, where the program takes the text another way.
  const bool is_clean = delivery.users && keys.is_allowed();
  if (delivery.way == Way::Clipboard && !is_clean && delivery.field) {
    const auto inserted =
        observer.accessibility()->insert(*delivery.field, base::as_text(delivery.text));
    if (inserted != desktop::Insertion::Refused) delivery.way = Way::Insertion;
    if (inserted == desktop::Insertion::Done) {
      return {{Kind::PasteSentUnverified}, PasteDiagnostic::ViaEdit};
    }
    if (inserted == desktop::Insertion::Uncertain) {
      return {{Kind::DispatchUncertain}, PasteDiagnostic::DispatchIncomplete};
    }
    if (can_type) delivery.way = Way::Typing;
  }
  if (!keys.is_allowed()) return {{Kind::InputNotCalled}, PasteDiagnostic::Environment};
  if (delivery.way == Way::Typing) return type(delivery);
  if (!borrow(delivery)) return {{Kind::ClipboardUnavailable}, PasteDiagnostic::ClipboardReplaced};
  if (delivery.is_native()) std::this_thread::sleep_for(kCompositorCopies);
  delivery.sent = steady_clock::now();  // who takes it earlier wasn't asked to paste
  const auto count = keys.send(chord);
  // The ledger knows the four strokes of Ctrl+V.
  return {
      {Kind::InputReported, static_cast<std::uint32_t>(count * 4 / chord.size())},
      count == chord.size() ? PasteDiagnostic::ViaClipboard : PasteDiagnostic::DispatchIncomplete};
}

Sent GuardedPaste::State::type(Delivery& delivery) {
  using Kind = PasteOutcome::Kind;
  delivery.typist = std::make_shared<keys::Typist>(keys);
  const bool done =
      delivery.typist->type(base::as_text(delivery.text),
                            [&](std::size_t characters) { await_typed(delivery, characters); });
  delivery.sent = steady_clock::now();
  if (!done) return {{Kind::DispatchUncertain}, PasteDiagnostic::DispatchIncomplete};
  return {{Kind::PasteSentUnverified}, PasteDiagnostic::ViaUnicode};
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
bool GuardedPaste::State::borrow(const Delivery& delivery) {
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
  if (clipboard.offer(content, delivery.users)) return true;
  if (delivery.in_terminal) marked->give_back(delivery.reader);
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

GuardedPaste::GuardedPaste(desktop::Clipboard& clipboard, keys::KeySender& keys,
                           TargetObserver& observer, const CaretWatch* caret)
    : state_(std::make_unique<State>(clipboard, keys, observer, caret)) {}

GuardedPaste::~GuardedPaste() {
  finish();
}

void GuardedPaste::expect(const std::shared_ptr<TargetWatch>& watch) {
  state_->early.begin(watch);
}

PasteResult GuardedPaste::paste(const PasteRequest& request) {
  std::lock_guard lock(state_->mutex);
  auto& state = *state_;
  std::chrono::nanoseconds patience = kKeysPatience;
  auto delivery = state.prepare(request, patience);
  const auto sent =
      delivery ? state.send(request, *delivery, patience) : std::unexpected(delivery.error());
  const auto result =
      sent ? state.follow(std::move(*delivery), *sent) : PasteResult{false, sent.error()};
  state.keep_unsettled();
  log(base::LogLevel::Info, result.sent ? "Pasted a text" : "A text was not pasted",
      result.diagnostic);
  return result;
}

std::optional<BackupReturn> GuardedPaste::return_clipboard() {
  std::lock_guard lock(state_->mutex);
  state_->settle_last();
  if (!state_->unsettled) return {};
  using enum BorrowedSelection::Return;
  const auto returned = state_->clipboard.give_back({});
  if (returned == Failed || returned == Nothing) {
    state_->keep_unsettled();
    return BackupReturn::Unreadable;
  }
  std::exchange(state_->unsettled, {})->settle();
  return returned == Done ? BackupReturn::Done : BackupReturn::ClipboardChanged;
}

void GuardedPaste::finish() {
  std::lock_guard lock(state_->mutex);
  state_->finished = true;
  state_->early.stop();
  state_->settle_last();
}

}  // namespace quillvox::delivery
