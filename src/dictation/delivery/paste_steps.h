// One text on its way into its window, and the steps that it takes: those until the keys are out
// stand in guarded_paste.cpp, the rest in settling.cpp. Private to this folder.
#pragma once

#include <mutex>
#include <thread>

#include "base/log.h"
#include "dictation/delivery/borrowed_selection.h"
#include "dictation/delivery/early_copy.h"
#include "dictation/delivery/guarded_paste.h"
#include "system/desktop/compositor.h"
#include "system/keys/typist.h"

namespace quillvox::delivery {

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
  std::optional<desktop::ClipboardSnapshot>
      users;                 // what was copied; none: it isn't needed, or can't be saved
  bool in_terminal = false;  // which may fetch the text from what the user has marked
  Way way = Way::Clipboard;
  PasteOptions options;
  std::shared_ptr<keys::Typist> typist;
  base::MonotonicTime sent;
  std::uint64_t caret_moves = 0;  // until then
  std::shared_ptr<base::Watch<PasteLanding>> landing =
      std::make_shared<base::Watch<PasteLanding>>();

  bool is_native() const { return !target.native.empty(); }
  bool is_readable() const {
    constexpr std::size_t kLongest = 4097;  // in units of UTF-16
    return field && caret && desktop::utf16_units(base::as_text(text)) <= kLongest;
  }
};

// How sending a text went.
struct Sent {
  PasteOutcome outcome;
  PasteDiagnostic diagnostic = PasteDiagnostic::Unknown;
};

inline void log(base::LogLevel level, std::string_view what, PasteDiagnostic diagnostic) {
  base::log_diagnostic(level,
                       std::string(what) + " (" + std::string(records::name_of(diagnostic)) + ")");
}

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
  std::optional<desktop::X11Connection> x;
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

  // ---- Until the keys are out (guarded_paste.cpp) ----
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
  bool borrow(const Delivery& delivery);
  Sent type(Delivery& delivery);
  void await_typed(const Delivery& delivery, std::size_t characters);
  bool wait_keys_released(const PasteRequest& request, Patience& patience);

  // ---- Afterwards (settling.cpp) ----
  PasteResult follow(Delivery delivery, PasteDiagnostic diagnostic);
  void settle(const Delivery& delivery, const std::stop_token& hurry);
  std::optional<base::MonotonicTime> last_taken(const Delivery& delivery);
  bool was_read_back(const Delivery& delivery);
  void submit(const Delivery& delivery);
  void restore(const Delivery& delivery);
  void await_new_copy(const std::stop_token& stop);
  void keep_unsettled();
};

}  // namespace quillvox::delivery
