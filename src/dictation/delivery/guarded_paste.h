// Puts a finished text into the window it was dictated for: saves the user's clipboard, offers the
// text there, sends the paste keys and gives the clipboard back once the text was taken.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "base/watch.h"
#include "dictation/delivery/caret_watch.h"
#include "dictation/delivery/clipboard_backup.h"
#include "dictation/delivery/correction.h"
#include "dictation/delivery/join.h"
#include "dictation/delivery/paste_journal.h"
#include "dictation/delivery/paste_options.h"
#include "dictation/delivery/target_observer.h"
#include "system/desktop/clipboard.h"
#include "system/keys/key_sender.h"

namespace quillvox::delivery {

// Whether the text has arrived. Known by reading it back, or because the target's program took it
// from the clipboard after the paste keys.
enum class PasteLanding : std::uint8_t {
  Waiting,
  Landed,
  // Not seen to arrive: the text stays on the clipboard, so that the user can paste it by hand.
  Unseen,
};

struct PasteRequest {
  std::shared_ptr<TargetWatch> watch;  // with the delivery claimed
  std::string_view text;               // UTF-8
  std::shared_ptr<PasteJournal> journal;
  std::shared_ptr<const ClipboardBackups> backups;  // may be none
  PasteOptions options = {};
  Seams seams = {};
  // It takes the place of a selection that it was made from, as it is.
  bool replaces_selection = false;
  // The user holds the dictation key again and speaks: they will let go of it, however late.
  std::function<bool()> key_is_ours = [] { return false; };
  // Line breaks in the text that nobody spoke. A terminal would run what stands before them.
  std::vector<std::size_t> rule_breaks = {};
};

struct PasteResult {
  // False: no key was sent. The text waits for copying by hand, and the clipboard is the user's.
  bool sent = false;
  PasteDiagnostic diagnostic = PasteDiagnostic::Unknown;  // how it went, or what was in the way
  // Only when it was sent. Ends as Landed or Unseen, as a rule within 2.5 seconds after the keys.
  std::shared_ptr<const base::Watch<PasteLanding>> landing;
  // Where the text can be read again.
  std::shared_ptr<const PastedText> pasted = {};
};

// One for the program; any thread but the main one may call it. The tools must outlive it.
class GuardedPaste {
 public:
  // Without a watch for the caret, a text may stick to the one before it in programs that don't
  // tell what stands in their fields.
  GuardedPaste(desktop::Clipboard& clipboard, keys::KeySender& keys, TargetObserver& observer,
               const CaretWatch* caret = nullptr);
  ~GuardedPaste();  // like finish

  // A dictation begins. Large copies take their program seconds to hand out, so the clipboard is
  // saved while the user still speaks. Waits for nothing.
  void expect(const std::shared_ptr<TargetWatch>& watch);

  // Returns as soon as the keys are out, after 0.1 seconds as a rule. It may wait one second for
  // the user to let go of all keys.
  PasteResult paste(const PasteRequest& request);

  // Gives the clipboard back although the last text was not seen to arrive. Nothing: there is no
  // such text there.
  std::optional<BackupReturn> return_clipboard();

  // At exit: gives the clipboard back as soon as the last text was taken. Afterwards nothing is
  // pasted any more. What the clipboard then serves goes to a keeper (see clipboard_keeper.h).
  void finish();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::delivery
