/*
 * Hands the clipboard to a child process that goes on serving it, since under X11 the content is
 * gone once its owner ends. hand_over_clipboard() runs in the ending program and sends its window
 * and the content through the child's input; run_clipboard_keeper() is the child's side, which
 * takes the clipboard over, answers with one byte and stays until somebody copies.
 */
#include "dictation/delivery/clipboard_keeper.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>

#include "base/child_process.h"
#include "base/log.h"
#include "dictation/delivery/clipboard_items.h"

namespace quillvox::delivery {

using desktop::kMostClipboardBytes;
using desktop::kMostClipboardForms;

namespace {

constexpr int kPatience = 3000;  // milliseconds
constexpr char kTaken = 1;
constexpr std::size_t kLongestMessage =
    sizeof(xcb_window_t) + longest_form(kMostClipboardForms, kMostClipboardBytes);

bool give_to_keeper(const desktop::ClipboardSnapshot& served) {
  // First the window that serves the clipboard now: the keeper takes it from nobody else.
  auto* owner = reinterpret_cast<const std::uint8_t*>(&served.stamp.owner);
  base::SecretBytes message(owner, owner + sizeof served.stamp.owner);
  if (!append_items(message, *served.content, kMostClipboardForms, kMostClipboardBytes))
    return false;

  base::ChildOptions options;
  options.arguments = {kClipboardKeeperArgument};
  options.folder = "/";
  options.outlives = true;
  auto keeper = base::ChildProcess::start(options);
  if (!keeper) return false;
  auto input = keeper->take_input();
  if (!base::write_all(input.get(), message)) return false;
  // The end of the input is the end of the message. Left open, the keeper would go on reading and
  // the wait below would run out.
  input.close();

  auto output = keeper->take_output();
  pollfd ready{output.get(), POLLIN, 0};
  char answer = 0;
  // A keeper that ends without an answer closes its output: poll() wakes at once and read() gets 0
  // bytes.
  return ::poll(&ready, 1, kPatience) == 1 && ::read(output.get(), &answer, 1) == 1 &&
         answer == kTaken;
}

}  // namespace

bool hand_over_clipboard(desktop::Clipboard& clipboard) {
  auto stamp = clipboard.stamp();
  if (!stamp || !clipboard.serves(*stamp)) return true;
  auto served = clipboard.save();
  if (served && give_to_keeper(*served)) {
    clipboard.wait_until_replaced();  // a program may still be reading it from us
    return true;
  }
  // Somebody who copied in between took it off our hands.
  stamp = clipboard.stamp();
  // Also true when the keeper took the clipboard but answered too late.
  if (!stamp || !clipboard.serves(*stamp)) return true;
  base::log_diagnostic(base::LogLevel::Warn, "The clipboard could not be kept beyond the exit");
  return false;
}

int run_clipboard_keeper() {
  signal(SIGPIPE, SIG_IGN);  // our parent may be gone before it reads the answer
  auto message = base::read_all(STDIN_FILENO, kLongestMessage);
  xcb_window_t predecessor;
  if (!message || message->size() < sizeof predecessor) return 1;
  std::memcpy(&predecessor, message->data(), sizeof predecessor);
  auto content = read_items(base::ByteView(*message).subspan(sizeof predecessor));
  // read_items() has made its own copies by now.
  base::wipe(message->data(), message->size());
  auto clipboard = desktop::Clipboard::open();
  if (!content || !clipboard) return 1;

  auto stamp = (*clipboard)->stamp();
  // Another owner means that somebody copied since, and keeps that. replace() gets this same
  // stamp, which covers the moment after the check.
  if (!stamp || stamp->owner != predecessor) return 1;
  auto shared = std::make_shared<const desktop::ClipboardContent>(std::move(*content));
  if (!(*clipboard)->replace(*stamp, std::move(shared))) return 1;
  // Only after the replacement, because the parent stops serving on this answer.
  [[maybe_unused]] auto written = ::write(STDOUT_FILENO, &kTaken, 1);
  ::close(STDOUT_FILENO);
  (*clipboard)->wait_until_replaced();
  return 0;
}

}  // namespace quillvox::delivery
