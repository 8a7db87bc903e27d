// The clipboard. Its content stays in the program that copied it, which hands it out on request. So
// putting something there means serving it from then on, to every program that asks.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/time.h"
#include "system/desktop/active_window.h"

namespace quillvox::desktop {

// One form of what was copied, exactly as its program hands it out.
struct ClipboardItem {
  std::string target;       // what readers ask for, as in "UTF8_STRING" or "image/png"
  std::string type;         // what the answer is called; mostly the same
  std::uint8_t format = 8;  // bits of a unit: 8, 16 or 32
  base::SecretBytes bytes;

  bool operator==(const ClipboardItem&) const = default;
};
using ClipboardContent = std::vector<ClipboardItem>;  // without items: an empty clipboard

// What can be kept of a clipboard: more would take too much memory, and too long to read.
inline constexpr std::size_t kMostClipboardForms = 255;
inline constexpr std::size_t kMostClipboardBytes = 256 * 1024 * 1024;

// Password managers mark what they copy: it is for this moment and not for any disk.
bool is_secret(const ClipboardContent& content);

// The forms in which programs take a text. Clipboard managers are asked to keep it out of their
// histories.
ClipboardContent passing_text(std::string_view text);
// The same for a text that stays: managers may keep it.
ClipboardContent lasting_text(std::string_view text);

// Who owns the clipboard, and how often it was copied to. Equal stamps: nobody copied in between.
struct ClipboardStamp {
  xcb_window_t owner = 0;  // 0: the clipboard is empty
  std::uint64_t changes = 0;

  bool operator==(const ClipboardStamp&) const = default;
};

enum class ClipboardError : std::uint8_t {
  Changed,     // somebody copied meanwhile
  NoAnswer,    // the owner hangs, or the connection to the X server is lost
  Unreadable,  // the owner offers something and hands out nothing
  TooLarge,    // there is more than can be kept
};

struct ClipboardSnapshot {
  ClipboardStamp stamp;
  std::shared_ptr<const ClipboardContent> content;
};

// Serves what was put on the clipboard from a thread of its own, which never waits for anybody. Any
// thread may call it; only `save` and `read` wait for the program that owns the clipboard. The main
// thread must not call these two: that program may be this one.
class Clipboard {
 public:
  // "PRIMARY" is what the user has marked: the middle button pastes it, and terminals do so at
  // Shift+Insert, too.
  static std::expected<std::unique_ptr<Clipboard>, X11Error> open(
      std::string_view selection = "CLIPBOARD");
  ~Clipboard();  // what it serves is gone with it

  std::optional<ClipboardStamp> stamp();  // nothing: the connection is lost

  // Everything that can be put back later. Takes five seconds at most, and no longer than
  // `patience` if the owner hands out nothing at all. What couldn't be saved isn't asked for again
  // at once.
  std::expected<ClipboardSnapshot, ClipboardError> save(
      std::chrono::milliseconds patience = std::chrono::seconds(1));
  std::expected<ClipboardItem, ClipboardError> read(std::string_view target);

  // Puts the content there, unless somebody copied since `expected`: then nothing happens.
  std::optional<ClipboardStamp> replace(const ClipboardStamp& expected,
                                        std::shared_ptr<const ClipboardContent> content);

  bool serves(const ClipboardStamp& stamp) const;  // that content was ours

  // When the program last took what has been served since `offer`. Asking which forms there are
  // doesn't count.
  std::optional<base::MonotonicTime> last_taken(const ClipboardStamp& offer,
                                                const WindowOwner& program);

  // The program that owns the clipboard, and the one that keeps what others copied. Either may be
  // none.
  WindowOwner owner();
  WindowOwner manager();

  base::MonotonicTime last_change();  // when somebody copied last
  // Returns true when somebody copied after `stamp`, false when asked to stop before.
  bool wait_until_changed(const ClipboardStamp& stamp, const std::stop_token& stop);

  // Returns when somebody else copied and all who read our content have got it.
  void wait_until_replaced();

 private:
  struct State;
  explicit Clipboard(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// Two windows of one program may come from different connections, or from a machine that tells no
// process.
bool same_program(const WindowOwner& a, const WindowOwner& b);

}  // namespace quillvox::desktop
