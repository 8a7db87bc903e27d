/*
 * Puts a text into the target window by the clipboard and a paste shortcut, by the field's own
 * insertion or by typed keys, and keeps a way back to what the user had copied. GuardedPaste holds
 * one mutex for a whole paste and leads State through prepare, send and follow. prepare finds
 * obstacles, describes the delivery, saves the clipboard and reserves the attempt in the journal;
 * send dispatches it and records the outcome. The Delivery carries the text and the saved
 * clipboard from step to step. A backup can stay `unsettled` after the call, until
 * return_clipboard or a later paste settles it.
 */
#include "dictation/delivery/guarded_paste.h"

#include <algorithm>

#include "base/thread.h"
#include "dictation/delivery/caret_words.h"
#include "dictation/delivery/paste_steps.h"
#include "system/keys/keyboard_layout.h"

namespace quillvox::delivery {
namespace {

using namespace std::chrono_literals;
using desktop::ClipboardContent;
using desktop::ClipboardError;
using desktop::utf16_units;
using desktop::X11Connection;
using std::chrono::steady_clock;

constexpr auto kKeysPatience = 1s;               // for the user to let go of all keys
constexpr auto kTypingPatience = 1s;             // for the target to read what was typed
constexpr auto kCompositorCopies = 50ms;         // what X programs copy, for all others
constexpr std::size_t kLongestText = 2'097'151;  // in units of UTF-16

bool is_deliverable(std::string_view text) {
  // The limit counts UTF-16 units, so a character beyond the first plane uses up two.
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

keys::Shortcut paste_shortcut(settings::PasteMethod method, bool in_terminal) {
  using enum settings::PasteMethod;
  if (method == ShiftInsert) return keys::Shortcut::ShiftInsert;
  if (method == CtrlShiftV) return keys::Shortcut::CtrlShiftV;
  // Many terminals don't paste on Ctrl+V but do on Shift+Insert, often from PRIMARY, which is why
  // borrow puts the text there as well.
  return in_terminal ? keys::Shortcut::ShiftInsert : keys::Shortcut::CtrlV;
}

}  // namespace

// Takes the time that it waits from `patience`.
bool GuardedPaste::State::wait_keys_released(const PasteRequest& request, Patience& patience) {
  auto end = steady_clock::now() + patience;
  // A key that is still held would mix with the shortcut: with Shift down, Ctrl+V arrives as
  // Ctrl+Shift+V.
  while (keys::any_key_held(*x)) {
    // As long as the held key is our own, the time starts again, so holding it long doesn't cost
    // the user the text.
    if (request.key_is_ours()) end = steady_clock::now() + patience;
    if (steady_clock::now() >= end || request.watch->retirement_reason()) return false;
    std::this_thread::sleep_for(10ms);
  }
  // Of one second, 300 ms of waiting leave 700 ms for the waits in send. The rest can fall
  // slightly below zero; then the next wait fails at once if a key is down.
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
    // Without a saved clipboard but with a known field, put_in tries the field's own insertion
    // first, so keys aren't expected yet.
    if (delivery.users || !delivery.field) keys.expect();
  }
  if (auto reserved = request.journal->reserve(delivery.backup.attempt); !reserved) {
    // save_clipboard may have written a backup already, and without a reserved attempt nothing
    // would refer to it.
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
  // Where the watch knows a more exact diagnostic, it goes before the usual one for the reason.
  // The same holds for the later checks.
  if (auto reason = watch.begin_dispatch()) {
    return watch.diagnostic().value_or(usual_diagnostic(*reason));
  }
  // What the last delivery left open is settled before save_clipboard looks at the clipboard for
  // this one.
  settle_last();
  // The connection is kept from paste to paste and opened again once lost. This must come before
  // the wait for the keys, which uses it, as do describe, save_clipboard and dispatch.
  if (!x || x->lost()) {
    auto connection = X11Connection::open();
    if (!connection) return PasteDiagnostic::ObservationFailed;
    x.emplace(std::move(*connection));
  }
  if (!wait_keys_released(request, patience)) {
    return watch.diagnostic().value_or(PasteDiagnostic::KeysDown);
  }
  // Looked at after the wait, because the user may have gone elsewhere in the meantime.
  if (observer.check(watch)) {
    return watch.diagnostic().value_or(PasteDiagnostic::Retired);
  }
  return {};
}

// The text, and the place that it goes to.
Delivery GuardedPaste::State::describe(const PasteRequest& request) {
  auto& watch = *request.watch;
  Delivery delivery;
  // The attempt gets its id now; the backup's id stays empty until save_clipboard has something to
  // write.
  delivery.backup = {{base::Uuid::random(), {}}, request.journal, request.backups};
  delivery.text = base::secret_copy(base::as_bytes(request.text));
  delivery.target = watch.target;
  // A native target gets the text by way of the compositor, which therefore counts as the one that
  // reads the clipboard.
  delivery.reader = delivery.is_native() ? desktop::compositor(*x).owner : watch.target.owner;
  delivery.options = request.options;
  delivery.field = watch.field();
  delivery.in_terminal = watch.focus().kind == desktop::FocusKind::Terminal;
  if (delivery.in_terminal) {
    // The places count in the text as requested, so this must happen before join_to_surroundings,
    // which may shift them.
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
    // A clipboard too large to save stops the paste only where no field offers another way in and
    // the text isn't meant to stay on the clipboard anyway. A clipboard that changed meanwhile
    // always stops it; other errors let it go on with `users` empty.
    const bool would_be_lost = saved.error() == ClipboardError::TooLarge && !delivery.field &&
                               !delivery.options.keeps_text;
    if (saved.error() == ClipboardError::Changed || would_be_lost) return diagnostic;
    log(base::LogLevel::Info, "The clipboard can't be saved before a paste", diagnostic);
    return {};
  }
  delivery.users = std::move(*saved);
  const auto& content = *delivery.users->content;
  // Secret content is kept in memory only. Where the text is to stay on the clipboard, no backup
  // is written either.
  if (!request.backups || content.empty() || is_secret(content) || delivery.options.keeps_text) {
    return {};
  }
  auto& attempt = delivery.backup.attempt;
  attempt.backup_id = base::Uuid::random();
  const auto written = request.backups->write({attempt.attempt_id, attempt.backup_id}, content);
  if (written) return {};
  // The journal must not name a backup that was never written.
  attempt.backup_id = {};
  const auto diagnostic = diagnostic_of(written.error());
  // Too little room is no obstacle, since the copy in memory is still there. Any other failure
  // ends the attempt before a key is sent.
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
  // An uncertain dispatch ends here too: it comes from insertion or typing, and neither borrows
  // the clipboard.
  if (sent.outcome.kind != PasteOutcome::Kind::InputReported) {  // the clipboard was not touched
    delivery.backup.settle();
    return std::unexpected(sent.diagnostic);
  }
  // From here on this attempt's backup has what the last text had displaced.
  if (unsettled) std::exchange(unsettled, {})->settle();
  // Of the four strokes of Ctrl+V the second pushes V down. From then on the target may be
  // fetching the text, so the clipboard can't be given back yet, even if the later strokes failed.
  if (sent.outcome.events >= 2) return sent.diagnostic;
  restore(delivery);  // the key that pastes never went down
  return std::unexpected(sent.diagnostic);
}

void GuardedPaste::State::join_to_surroundings(const PasteRequest& request, Delivery& delivery) {
  auto* fields = observer.accessibility();
  // `fields` is used only where a field or an element's path is known.
  const auto sides =
      delivery.field ? read_sides(*fields, *delivery.field, OpenLines::kLongest, 8) : std::nullopt;
  Surroundings around;
  if (sides) {
    // await_typed counts from here.
    delivery.caret = sides->place.from;
    around = {sides->before, sides->after};
  } else if (last_text && last_text->target == delivery.target && caret &&
             last_text->caret_moves == caret->moves()) {
    // The caret hasn't moved since the last text went into this same target, so that text is what
    // stands before it.
    around.before = base::as_text(last_text->text);
  } else if (const auto element = request.watch->focus().element; !element.path.empty()) {
    // A terminal's screen is read only if nothing else is known.
    const int place = fields->caret(element).value_or(0);
    // One character is enough to tell how the text must join: with the caret at 80, this reads
    // from 79 to 80.
    if (place > 0) around.before = fields->text(element, place - 1, place).value_or("");
  }
  // A text in place of a selection goes in as it is, but the caret's place has been noted above.
  if (request.replaces_selection) return;
  const bool is_prose = !delivery.in_terminal;  // and no command
  if (is_prose) around.open = open_lines.end_of(around.before);
  // In a terminal the text is joined with empty seams.
  delivery.lacks_stop = join(delivery.text, is_prose ? request.seams : Seams(), around);
}

// Everything that must not be torn apart: the last look, the text on the clipboard, the keys.
Sent GuardedPaste::State::dispatch(const PasteRequest& request, Delivery& delivery) {
  using Kind = PasteOutcome::Kind;
  auto& watch = *request.watch;
  const auto chord = keys::strokes_of(paste_shortcut(request.options.method, delivery.in_terminal));
  Sent sent{{Kind::InputNotCalled}};
  const auto allowed = request.journal->dispatch(delivery.backup.attempt, [&] {
    // Looked at once more, because the delay before the paste and the waits for keys have passed
    // since obstacle checked it.
    if (watch.retirement_reason() || observer.window_in_front() != watch.target) {
      sent = {{Kind::TargetChanged}, watch.diagnostic().value_or(PasteDiagnostic::Changed)};
      return true;
    }
    if (!chord || keys::any_key_held(*x)) {
      sent.diagnostic = chord ? PasteDiagnostic::KeysDown : PasteDiagnostic::ObservationFailed;
      // Nothing was touched, and `false` tells the journal so. send relies on this to dispatch the
      // same attempt again after KeysDown.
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
    // Only a refusal leaves the other ways open. After an uncertain insertion a second way might
    // put the text in twice.
    if (inserted != desktop::Insertion::Refused) delivery.way = Way::Insertion;
    if (inserted == desktop::Insertion::Done) {
      return {{Kind::PasteSentUnverified}, PasteDiagnostic::ViaEdit};
    }
    if (inserted == desktop::Insertion::Uncertain) {
      return {{Kind::DispatchUncertain}, PasteDiagnostic::DispatchIncomplete};
    }
    // Typing spares the clipboard that couldn't be saved. Where it isn't possible, the shortcut is
    // used all the same.
    if (can_type) delivery.way = Way::Typing;
  }
  // Asked only now, because the field's own insertion needs no keys.
  if (!keys.is_allowed()) return {{Kind::InputNotCalled}, PasteDiagnostic::Environment};
  if (delivery.way == Way::Typing) return type(delivery);
  if (!borrow(delivery)) return {{Kind::ClipboardUnavailable}, PasteDiagnostic::ClipboardReplaced};
  if (delivery.is_native()) std::this_thread::sleep_for(kCompositorCopies);
  delivery.sent = steady_clock::now();  // who takes it earlier wasn't asked to paste
  // The count is scaled to four strokes: of a shortcut with six, three sent are reported as 3 * 4
  // / 6 = 2, and two as 1.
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
  // Some letters may have arrived before typing broke off, so the outcome is uncertain and the
  // text isn't sent again.
  if (!done) return {{Kind::DispatchUncertain}, PasteDiagnostic::DispatchIncomplete};
  return {{Kind::PasteSentUnverified}, PasteDiagnostic::ViaUnicode};
}

void GuardedPaste::State::await_typed(const Delivery& delivery, std::size_t characters) {
  const auto end = steady_clock::now() + kTypingPatience;
  while (steady_clock::now() < end) {
    std::this_thread::sleep_for(10ms);
    // With the caret at 120 before and 40 characters typed, the wait ends once it stands at 160 or
    // beyond. After a second without that, typing simply goes on. The field is known here, since
    // Way::Typing is chosen only with one.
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
    // PRIMARY is opened at the first paste into a terminal and kept for later ones.
    if (!marked) {
      auto opened = desktop::Clipboard::open("PRIMARY");
      if (!opened) return false;
      marked_board = std::move(*opened);
      marked.emplace(*marked_board);
    }
    auto saved = marked->save();
    // If what was marked can't be saved, the text is offered all the same, with nothing to give
    // back.
    if (!marked->offer(content, saved ? std::optional(*saved) : std::nullopt)) return false;
  }
  if (clipboard.offer(content, delivery.users)) return true;
  // The paste fails as a whole, so PRIMARY must not go on holding its text.
  if (delivery.in_terminal) marked->give_back(delivery.reader);
  return false;
}

GuardedPaste::GuardedPaste(desktop::Clipboard& clipboard, keys::KeySender& keys,
                           TargetObserver& observer, const CaretWatch* caret)
    : state_(std::make_unique<State>(clipboard, keys, observer, caret)) {}

GuardedPaste::~GuardedPaste() {
  // This may be the second call, as UsersDesk::finish makes one before.
  finish();
}

void GuardedPaste::expect(const std::shared_ptr<TargetWatch>& watch) {
  // Takes no lock of the paste: EarlyCopy has its own, so a new dictation needn't wait for a text
  // that is still going in.
  state_->early.begin(watch);
}

PasteResult GuardedPaste::paste(const PasteRequest& request) {
  std::lock_guard lock(state_->mutex);
  auto& state = *state_;
  // One allowance for all waits for keys within this paste.
  std::chrono::nanoseconds patience = kKeysPatience;
  auto delivery = state.prepare(request, patience);
  const auto sent =
      delivery ? state.send(request, *delivery, patience) : std::unexpected(delivery.error());
  const auto result =
      sent ? state.follow(std::move(*delivery), *sent) : PasteResult{false, sent.error()};
  // Reached after failures as well, so a backup that is still open is kept whichever way the paste
  // ended.
  state.keep_unsettled();
  log(base::LogLevel::Info, result.sent ? "Pasted a text" : "A text was not pasted",
      result.diagnostic);
  return result;
}

std::optional<BackupReturn> GuardedPaste::return_clipboard() {
  std::lock_guard lock(state_->mutex);
  state_->settle_last();
  // Checked after settle_last, which may change what is open.
  if (!state_->unsettled) return {};
  using enum BorrowedSelection::Return;
  const auto returned = state_->clipboard.give_back({});
  if (returned == Failed || returned == Nothing) {
    // The backup stays, so the user can ask again.
    state_->keep_unsettled();
    return BackupReturn::Unreadable;
  }
  std::exchange(state_->unsettled, {})->settle();
  // What is left here means that the clipboard has gone to something newer, which isn't
  // overwritten; the old backup is settled all the same.
  return returned == Done ? BackupReturn::Done : BackupReturn::ClipboardChanged;
}

void GuardedPaste::finish() {
  std::lock_guard lock(state_->mutex);
  // Set under the lock, so a running paste ends first and a later one is turned away by obstacle.
  state_->finished = true;
  state_->early.stop();
  state_->settle_last();
}

}  // namespace quillvox::delivery
