/*
 * Tracks who owns an X11 selection and serves what this program puts there. One connection and one
 * State behind a mutex carry it: the thread in `serve` takes in events, and calls from other
 * threads handle those that their own round trips bring. Each change of owner becomes a new stamp
 * in `handle`; `replace` takes the selection only while the expected stamp still holds, and from
 * then on `answer` hands out the Offer, whole or as a Transfer in pieces. `save` and `read` ask
 * the owner through a ClipboardReader with its own connection and without the lock, so the thread
 * can go on answering.
 */
#include "system/desktop/clipboard.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <span>
#include <thread>

#include "base/files.h"
#include "base/thread.h"
#include "system/desktop/clipboard_reader.h"

namespace quillvox::desktop {
namespace {

using namespace std::chrono_literals;
using base::MonotonicTime;
using std::chrono::steady_clock;

// A multiple of four, so no unit of 16 or 32 bits is torn between two pieces. Content of exactly
// this size still goes whole.
constexpr std::size_t kPiece = 256 * 1024;  // larger content travels in pieces of this size
constexpr auto kTransferPatience = 5s;      // a reader that asks for no further piece has died
// For this long `save` repeats its last error while the stamp is unchanged, instead of making the
// caller wait for the same owner again.
constexpr auto kFailureHolds = 10s;

constexpr std::string_view kSecretMark = "x-kde-passwordManagerHint";

struct Offer {
  struct Form {
    xcb_atom_t target, type;
    // Points into the offer's `content`, so a copied Form is good only as long as somebody holds
    // that content. A Transfer therefore keeps its offer, too.
    const ClipboardItem* item;
  };
  std::shared_ptr<const ClipboardContent> content;
  std::vector<Form> forms;
  // The server's time at which we took the selection; readers get it when they ask for TIMESTAMP.
  xcb_timestamp_t since = 0;
};

// Content on its way to a reader, piece by piece. It goes on after somebody else copied.
struct Transfer {
  xcb_window_t reader;
  xcb_atom_t property;
  std::shared_ptr<const Offer> offer;
  Offer::Form form;
  WindowOwner program;
  std::size_t sent = 0;
  bool complete = false;  // the empty last piece is on its way
  MonotonicTime last_sign = steady_clock::now();
};

}  // namespace

// The mark's presence is enough; its bytes aren't looked at.
bool is_secret(const ClipboardContent& content) {
  return std::ranges::find(content, kSecretMark, &ClipboardItem::target) != content.end();
}

ClipboardContent lasting_text(std::string_view text) {
  auto bytes = base::secret_copy(base::as_bytes(text));
  // "STRING" is Latin-1, so only plain ASCII can go under that name as it is.
  bool ascii = std::ranges::none_of(bytes, [](std::uint8_t byte) { return byte >= 0x80; });
  ClipboardContent content;
  content.push_back({"UTF8_STRING", "UTF8_STRING", 8, bytes});
  content.push_back({"text/plain;charset=utf-8", "text/plain;charset=utf-8", 8, bytes});
  // "hi" gets three forms. "hé" gets two, since its é is the bytes C3 A9 in UTF-8, which a reader
  // of Latin-1 would show as two wrong characters.
  if (ascii) content.push_back({"STRING", "STRING", 8, bytes});
  return content;
}

ClipboardContent passing_text(std::string_view text) {
  auto content = lasting_text(text);
  content.insert(content.begin(), {std::string(kSecretMark), "STRING", 8,
                                   base::secret_copy(base::as_bytes("secret"))});
  return content;
}

// Zero means unknown, so it matches nothing: two owners of which neither number is known count as
// different, even if all their fields are equal.
bool same_program(const WindowOwner& a, const WindowOwner& b) {
  return (a.client != 0 && a.client == b.client) || (a.process != 0 && a.process == b.process);
}

struct Clipboard::State {
  State(X11Connection connection, std::string_view selection)
      : name(selection), x(std::move(connection)), window(make_hidden_window(x)) {}

  const std::string name;

  // The lock is held for every use of the connection, and whoever holds it handles all events that
  // his own calls brought along. So the thread that waits for events misses none.
  std::mutex mutex;
  // The `_any` variant, because `wait_until_changed` has to wake up for a stop token as well.
  std::condition_variable_any changed;
  // Stands before the window and the atoms, whose initializers already use it; members are set up
  // in the order of their declaration.
  X11Connection x;
  const xcb_window_t window;
  const xcb_atom_t clipboard = x.atom(name), targets = x.atom("TARGETS"),
                   multiple = x.atom("MULTIPLE"), timestamp = x.atom("TIMESTAMP"),
                   incr = x.atom("INCR"), atom_pair = x.atom("ATOM_PAIR"),
                   clock = x.atom("QUILLVOX_CLOCK");
  // The server gives out the event numbers of extensions at run time, so they are counted from
  // this one.
  std::uint8_t first_xfixes_event = 0;

  ClipboardStamp stamp;
  MonotonicTime last_change;
  struct Failure {
    ClipboardStamp stamp;
    ClipboardError error;
    MonotonicTime time;
  };
  std::optional<Failure> failure;  // of the last attempt to save it
  // Taken from the latest property event of our own window; `replace` provokes one to bring it up
  // to date.
  xcb_timestamp_t server_time = 0;
  std::shared_ptr<const Offer> offer;  // none: the clipboard is not ours
  std::vector<Transfer> transfers;
  // When each program last got content of our latest offer. It outlives the offer, so `last_taken`
  // can still answer after somebody else copied; the next successful `replace` empties it.
  std::vector<std::pair<WindowOwner, MonotonicTime>> taken;

  base::FileDescriptor wake{eventfd(0, EFD_CLOEXEC)};
  std::jthread thread;

  bool listen() {
    auto* extension = xcb_get_extension_data(x, &xcb_xfixes_id);
    if (!extension || !extension->present) return false;
    first_xfixes_event = extension->first_event;
    // The server refuses everything until it was told our version.
    if (!x.reply(xcb_xfixes_query_version_reply, xcb_xfixes_query_version(x, 5, 0))) return false;
    // Asks for events before looking at the owner: the other way round, a change between the two
    // would go unnoticed. Destroyed windows and closed connections are included, as they too leave
    // the selection without the owner we know.
    xcb_xfixes_select_selection_input(x, window, clipboard,
                                      XCB_XFIXES_SELECTION_EVENT_MASK_SET_SELECTION_OWNER |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_WINDOW_DESTROY |
                                          XCB_XFIXES_SELECTION_EVENT_MASK_SELECTION_CLIENT_CLOSE);
    auto owner = selection_owner(clipboard);
    if (!owner) return false;
    stamp.owner = *owner;
    handle_events();
    return true;
  }

  std::optional<xcb_window_t> selection_owner(xcb_atom_t selection) {
    auto owner = x.reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(x, selection));
    if (!owner) return {};
    return (*owner)->owner;
  }

  // After a round trip every event of earlier changes has arrived.
  std::optional<ClipboardStamp> current() {
    if (!selection_owner(clipboard)) return {};
    handle_events();
    return stamp;
  }

  void serve(std::stop_token stop) {
    while (!stop.stop_requested() && !x.lost()) {
      bool busy;
      {
        std::lock_guard lock(mutex);
        handle_events();
        busy = !transfers.empty();
      }
      // Waits without the lock, so that other threads can use the connection. While transfers run,
      // it wakes after a second even if no event comes, since `handle_events` must get the chance
      // to drop readers that went silent.
      pollfd ready[]{{x.descriptor(), POLLIN, 0}, {wake.get(), POLLIN, 0}};
      ::poll(ready, std::size(ready), busy ? 1000 : -1);
    }
    std::lock_guard lock(mutex);
    // Nobody will be served any more, whether we were stopped or the connection broke. Emptying
    // both and waking everybody lets `wait_until_replaced` return instead of waiting forever.
    offer = nullptr;
    transfers.clear();
    changed.notify_all();
  }

  // Whatever speaks to the server may take in events, sending included. So this comes last, and
  // ends only when there was nothing left to send and nothing came.
  void handle_events() {
    drop_transfers([now = steady_clock::now()](const Transfer& transfer) {
      return now - transfer.last_sign > kTransferPatience;
    });
    for (;;) {
      xcb_flush(x);
      X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x)};
      if (!event) return;
      handle(*event);
    }
  }

  // The program behind a selection; none when it has no owner.
  WindowOwner selection_program(xcb_atom_t selection) {
    auto owner = selection_owner(selection);
    auto program = owner && *owner != 0 ? window_owner(x, *owner) : WindowOwner{};
    handle_events();
    return program;
  }

  // Nothing called from here calls `handle_events` again: what further round trips bring in is
  // picked up by the loop there.
  void handle(const xcb_generic_event_t& event) {
    auto type = event_type(event);
    if (type == first_xfixes_event + XCB_XFIXES_SELECTION_NOTIFY) {
      auto& change = event_as<xcb_xfixes_selection_notify_event_t>(event);
      // A program that copies twice may keep its window, so only the count tells the two apart:
      // {W, 4} becomes {W, 5}. Our own changes count as well.
      stamp = {change.owner, stamp.changes + 1};
      last_change = steady_clock::now();
      // Only the offer goes; transfers hold on to it themselves and run to their end.
      if (change.owner != window) offer = nullptr;
      changed.notify_all();
    } else if (type == XCB_SELECTION_REQUEST) {
      answer(event_as<xcb_selection_request_event_t>(event));
    } else if (type == XCB_PROPERTY_NOTIFY) {
      auto& change = event_as<xcb_property_notify_event_t>(event);
      if (change.window == window) server_time = change.time;
      if (change.state == XCB_PROPERTY_DELETE) send_next_piece(change.window, change.atom);
    } else if (type == XCB_DESTROY_NOTIFY) {
      reader_died(event_as<xcb_destroy_notify_event_t>(event).window);
    } else if (type == 0) {
      // The next program may get the same window number: nothing of a dead one may be left.
      auto& error = event_as<xcb_generic_error_t>(event);
      if (error.error_code == XCB_WINDOW) reader_died(error.resource_id);
    }
  }

  // The content is written before the notice goes out, because the reader fetches the property as
  // soon as it is told. A refusal is also announced, with no property in it, so that the reader
  // needn't wait in vain.
  void answer(const xcb_selection_request_event_t& request) {
    // Old programs name no property and mean the target's.
    auto property = request.property != XCB_NONE ? request.property : request.target;
    bool done = false;
    if (offer && request.selection == clipboard) {
      auto program = window_owner(x, request.requestor);
      done = request.target == multiple
                 ? provide_several(request.requestor, property, program)
                 : provide(request.requestor, request.target, property, program);
    }
    xcb_selection_notify_event_t notice{};
    notice.response_type = XCB_SELECTION_NOTIFY;
    notice.time = request.time;
    notice.requestor = request.requestor;
    notice.selection = request.selection;
    notice.target = request.target;
    notice.property = done ? property : xcb_atom_t{XCB_NONE};
    xcb_send_event(x, false, request.requestor, 0, reinterpret_cast<const char*>(&notice));
  }

  void write(xcb_window_t reader, xcb_atom_t property, xcb_atom_t type, std::uint8_t format,
             const void* data, std::size_t bytes) {
    // The server counts in units, not bytes: 1024 bytes of format 32 are 256 units.
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, reader, property, type, format,
                        static_cast<std::uint32_t>(bytes / (format / 8u)), data);
  }

  bool provide(xcb_window_t reader, xcb_atom_t target, xcb_atom_t property,
               const WindowOwner& program) {
    if (target == targets) {
      std::vector<xcb_atom_t> list{targets, multiple, timestamp};
      for (auto& form : offer->forms) list.push_back(form.target);
      write(reader, property, XCB_ATOM_ATOM, 32, list.data(), list.size() * sizeof list[0]);
      return true;
    }
    if (target == timestamp) {
      write(reader, property, XCB_ATOM_INTEGER, 32, &offer->since, sizeof offer->since);
      return true;
    }
    // If two items share a target, the first one is served.
    auto form = std::ranges::find(offer->forms, target, &Offer::Form::target);
    if (form == offer->forms.end()) return false;
    // A reader that asks again for the same property starts afresh; with the old transfer still
    // there, `send_next_piece` would find that one first. This must come before the event mask is
    // set below, as dropping may clear it.
    drop_transfers([&](const Transfer& transfer) {
      return transfer.reader == reader && transfer.property == property;
    });
    auto& bytes = form->item->bytes;
    if (bytes.size() <= kPiece) {
      write(reader, property, form->type, form->item->format, bytes.data(), bytes.size());
      // Small content counts as taken once it is written, large content only when the reader has
      // removed the empty last piece. Lists of targets and times don't count at all.
      note_taken(program);
      return true;
    }
    // From here on we must hear of each piece that the reader took, and of its death.
    std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(x, reader, XCB_CW_EVENT_MASK, &events);
    auto size = static_cast<std::uint32_t>(bytes.size());
    // Announces the transfer and its size. The reader deletes this property to say that it is
    // ready, and that event brings the first piece.
    write(reader, property, incr, 32, &size, sizeof size);
    transfers.push_back({reader, property, offer, *form, program});
    return true;
  }

  // The property lists pairs of a target and the property for it; what can't be had is struck out.
  bool provide_several(xcb_window_t reader, xcb_atom_t property, const WindowOwner& program) {
    // Reads up to 256 atoms, which makes 128 pairs. The span below lies in this reply's memory, so
    // the reply has to live until the list is written back.
    auto wanted = x.reply(xcb_get_property_reply,
                          xcb_get_property(x, false, reader, property, atom_pair, 0, 256));
    if (!wanted || (*wanted)->format != 32) return false;
    auto* first = static_cast<xcb_atom_t*>(xcb_get_property_value(wanted->get()));
    auto length = static_cast<std::size_t>(xcb_get_property_value_length(wanted->get()));
    std::span pairs(first, length / sizeof(xcb_atom_t));
    // With a text on offer, {UTF8_STRING, A, image/png, B} goes back as {UTF8_STRING, A,
    // image/png, None}, and the request as a whole still succeeds. A single atom left at the end
    // is passed over.
    for (std::size_t at = 0; at + 1 < pairs.size(); at += 2) {
      if (pairs[at] == multiple || !provide(reader, pairs[at], pairs[at + 1], program)) {
        pairs[at + 1] = XCB_NONE;
      }
    }
    write(reader, property, atom_pair, 32, pairs.data(), pairs.size_bytes());
    return true;
  }

  // Runs whenever a reader deletes a property. 600 KiB go out as 256, 256, 88 and 0 KiB; when the
  // empty piece is deleted too, the transfer is over. Deletions that belong to no transfer are
  // ignored.
  void send_next_piece(xcb_window_t reader, xcb_atom_t property) {
    auto transfer = std::ranges::find_if(transfers, [&](const Transfer& one) {
      return one.reader == reader && one.property == property;
    });
    if (transfer == transfers.end()) return;
    if (transfer->complete) {
      // Before the drop, which leaves `transfer` dangling.
      note_taken(transfer->program);
      drop_transfers([&](const Transfer& one) {
        return one.complete && one.reader == reader && one.property == property;
      });
      return;
    }
    auto& item = *transfer->form.item;
    auto piece = std::min(kPiece, item.bytes.size() - transfer->sent);
    write(reader, property, transfer->form.type, item.format, item.bytes.data() + transfer->sent,
          piece);
    transfer->sent += piece;
    transfer->complete = piece == 0;
    transfer->last_sign = steady_clock::now();
  }

  // Removes the transfers that `which` picks, stops listening to their readers and wakes
  // `wait_until_replaced`, which may have waited for the last of them.
  template <class Which>
  void drop_transfers(Which which) {
    std::vector<xcb_window_t> readers;
    std::erase_if(transfers, [&](const Transfer& transfer) {
      if (!which(transfer)) return false;
      readers.push_back(transfer.reader);
      return true;
    });
    for (auto reader : readers) {
      // The event mask belongs to the window, not to one transfer: a reader that is still fetching
      // something else must stay watched.
      if (std::ranges::find(transfers, reader, &Transfer::reader) != transfers.end()) continue;
      std::uint32_t events = XCB_EVENT_MASK_NO_EVENT;
      xcb_change_window_attributes(x, reader, XCB_CW_EVENT_MASK, &events);
    }
    if (!readers.empty()) changed.notify_all();
  }

  void reader_died(xcb_window_t reader) {
    // Without drop_transfers: any request about the dead window would only bring the next error.
    if (std::erase_if(transfers, [&](auto& one) { return one.reader == reader; }) > 0) {
      changed.notify_all();
    }
  }

  void note_taken(const WindowOwner& program) {
    auto known = std::ranges::find_if(
        taken, [&](const auto& entry) { return same_program(entry.first, program); });
    if (known == taken.end()) known = taken.insert(taken.end(), {program, {}});
    known->second = steady_clock::now();
  }
};

// The first stamp is known before the thread starts, so `listen` needs no lock. The State lives on
// the heap, so the pointer that the thread holds stays good when the unique_ptr moves.
std::expected<std::unique_ptr<Clipboard>, X11Error> Clipboard::open(std::string_view selection) {
  auto x = X11Connection::open();
  if (!x) return std::unexpected(x.error());
  auto state = std::make_unique<State>(std::move(*x), selection);
  if (!state->listen()) return std::unexpected(X11Error{});
  return std::unique_ptr<Clipboard>(new Clipboard(std::move(state)));
}

Clipboard::Clipboard(std::unique_ptr<State> state) : state_(std::move(state)) {
  state_->thread = base::start_thread(
      "clipboard", [state = state_.get()](std::stop_token stop) { state->serve(stop); });
}

Clipboard::~Clipboard() {
  state_->thread.request_stop();
  // The thread may be blocked in poll, which knows nothing of stop tokens. Nobody reads the
  // counter back, so it stays readable and the wake-up can't be lost if it comes just before the
  // poll.
  eventfd_write(state_->wake.get(), 1);
  state_->thread.join();
}

std::optional<ClipboardStamp> Clipboard::stamp() {
  std::lock_guard lock(state_->mutex);
  return state_->current();
}

std::expected<ClipboardSnapshot, ClipboardError> Clipboard::save(
    std::chrono::milliseconds patience) {
  std::optional<ClipboardStamp> before;
  {
    std::lock_guard lock(state_->mutex);
    before = state_->current();
    if (!before) return std::unexpected(ClipboardError::NoAnswer);
    // What we serve ourselves needs no reading: the content is shared as it is.
    if (state_->offer) return ClipboardSnapshot{*before, state_->offer->content};
    const auto& failure = state_->failure;
    if (failure && failure->stamp == *before &&
        steady_clock::now() < failure->time + kFailureHolds) {
      return std::unexpected(failure->error);
    }
  }
  if (before->owner == 0) {
    return ClipboardSnapshot{*before, std::make_shared<const ClipboardContent>()};
  }
  auto reader = ClipboardReader::open(state_->name);
  if (!reader) return std::unexpected(ClipboardError::NoAnswer);
  auto content = reader->read_all(patience);
  // Compared with `before`, this tells whether the content belongs to one and the same copy. A
  // lost connection gives no stamp and so counts as a change.
  const auto now = stamp();
  if (!content && now == before) {
    std::lock_guard lock(state_->mutex);
    state_->failure = {*before, content.error(), steady_clock::now()};
    return std::unexpected(content.error());
  }
  // File managers give what was cut to the first who asks, and then to nobody.
  const bool given_away = content && now && now->owner == 0 && !is_secret(*content);
  if (now != before && !given_away) return std::unexpected(ClipboardError::Changed);
  // There is content by now: a failed read has returned above, either with its own error or as
  // Changed.
  auto kept = std::make_shared<const ClipboardContent>(std::move(*content));
  if (now == before) return ClipboardSnapshot{*before, std::move(kept)};
  const auto ours = replace(*now, kept);
  if (!ours) return std::unexpected(ClipboardError::Changed);
  return ClipboardSnapshot{*ours, std::move(kept)};
}

// Asks the owner even if that is this program; then our own thread answers, which is why the lock
// isn't held here.
std::expected<ClipboardItem, ClipboardError> Clipboard::read(std::string_view target) {
  auto reader = ClipboardReader::open(state_->name);
  if (!reader) return std::unexpected(ClipboardError::NoAnswer);
  return reader->read_one(target);
}

std::optional<ClipboardStamp> Clipboard::replace(const ClipboardStamp& expected,
                                                 std::shared_ptr<const ClipboardContent> content) {
  std::lock_guard lock(state_->mutex);
  auto& state = *state_;
  auto next = std::make_shared<Offer>();
  for (auto& item : *content) {
    // The address stays right when `content` is moved below, since only the pointer moves and not
    // the items.
    next->forms.push_back({state.x.atom(item.target), state.x.atom(item.type), &item});
  }
  next->content = std::move(content);

  // Without the grab another program could copy between our look and our taking, unseen.
  xcb_grab_server(state.x);
  // Touching a property of our own brings the server's time along: with an older one the server
  // would ignore us.
  xcb_change_property(state.x, XCB_PROP_MODE_APPEND, state.window, state.clock, XCB_ATOM_INTEGER,
                      32, 0, nullptr);
  bool taken = false;
  // Its round trip also brings in the event of the property touched above, so `server_time` is
  // fresh when the selection is taken.
  if (state.current() == expected) {
    // Content without items means an empty clipboard, so the selection is left with no owner.
    auto owner = next->forms.empty() ? xcb_window_t{XCB_NONE} : state.window;
    xcb_set_selection_owner(state.x, owner, state.clipboard, state.server_time);
    // The server reports no failure when it ignores the request, so we ask who owns the selection
    // now. This also makes sure that the event of our change has arrived.
    taken = state.selection_owner(state.clipboard) == owner;
  }
  if (taken) {
    next->since = state.server_time;
    state.offer = next->forms.empty() ? nullptr : std::move(next);
    state.taken.clear();
    state.handle_events();  // our own change; nobody else's can follow it yet
  }
  // Copied before the grab ends: the events handled after it may already hold somebody else's
  // copy, and the caller needs the stamp of ours.
  auto now = state.stamp;
  xcb_ungrab_server(state.x);
  state.handle_events();
  if (!taken || state.x.lost()) return {};
  return now;
}

// Takes no lock, as the window never changes. `last_taken` calls it with the lock held.
bool Clipboard::serves(const ClipboardStamp& stamp) const {
  return stamp.owner == state_->window;
}

std::optional<MonotonicTime> Clipboard::last_taken(const ClipboardStamp& offer,
                                                   const WindowOwner& program) {
  std::lock_guard lock(state_->mutex);
  // If a later offer of ours is on the clipboard, the times belong to that one and say nothing
  // about `offer`.
  if (state_->stamp != offer && serves(state_->stamp)) return {};
  for (auto& [reader, time] : state_->taken) {
    if (same_program(reader, program)) return time;
  }
  return {};
}

WindowOwner Clipboard::owner() {
  std::lock_guard lock(state_->mutex);
  return state_->selection_program(state_->clipboard);
}

WindowOwner Clipboard::manager() {
  std::lock_guard lock(state_->mutex);
  return state_->selection_program(state_->x.atom("CLIPBOARD_MANAGER"));
}

MonotonicTime Clipboard::last_change() {
  std::lock_guard lock(state_->mutex);
  return state_->last_change;
}

bool Clipboard::wait_until_changed(const ClipboardStamp& before, const std::stop_token& stop) {
  std::unique_lock lock(state_->mutex);
  auto& state = *state_;
  state.changed.wait(lock, stop, [&] { return state.stamp != before || state.x.lost(); });
  // Asks the server once more, so a copy made just before the stop still counts. With the
  // connection lost there is no stamp, and the answer is false.
  return state.current().value_or(before) != before;
}

void Clipboard::wait_until_replaced() {
  std::unique_lock lock(state_->mutex);
  // A transfer also ends when its reader dies or falls silent, so a broken program can't hold this
  // up for good.
  state_->changed.wait(lock, [&] { return !state_->offer && state_->transfers.empty(); });
}

}  // namespace quillvox::desktop
