#include "system/desktop/clipboard_reader.h"

#include <poll.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>

namespace quillvox::desktop {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr std::size_t kLongestList = 16 * 1024;  // bytes, of the forms that an owner offers
constexpr auto kAnswerPatience = 500ms;          // for the list of forms, or for one form alone
// Programs put a form together only when somebody asks: a picture, or a long document.
constexpr auto kFormPatience = 3s;  // for each, and for each piece of a large one
constexpr auto kSavePatience = 5s;  // for everything together

// These say how to serve a selection, or do something when they are asked for.
bool is_content(std::string_view target) {
  static constexpr std::array<std::string_view, 7> kOthers{
      "TARGETS", "MULTIPLE",         "TIMESTAMP",       "SAVE_TARGETS",
      "DELETE",  "INSERT_SELECTION", "INSERT_PROPERTY",
  };
  return std::ranges::find(kOthers, target) == kOthers.end();
}

// Which no program takes long for.
bool is_text(std::string_view target) {
  return target == "UTF8_STRING" || target == "STRING" || target.starts_with("text/plain");
}

// A program with a picture offers it in every format it can write, each encoded anew.
std::vector<std::string> worth_keeping(std::vector<std::string> targets) {
  bool has_png = std::ranges::find(targets, "image/png") != targets.end();
  std::erase_if(targets, [&](const std::string& target) {
    return !is_content(target) ||
           (has_png && target != "image/png" && target.starts_with("image/"));
  });
  return targets;
}

}  // namespace

xcb_window_t make_hidden_window(const X11Connection& x) {
  auto window = xcb_generate_id(x);
  std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
  xcb_create_window(x, XCB_COPY_FROM_PARENT, window, x.root(), -1, -1, 1, 1, 0,
                    XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK,
                    &events);
  return window;
}

std::optional<ClipboardReader> ClipboardReader::open(std::string_view selection) {
  auto x = X11Connection::open();
  if (!x) return {};
  return ClipboardReader(std::move(*x), selection);
}

ClipboardReader::ClipboardReader(X11Connection x, std::string_view selection)
    : end_(steady_clock::now() + kSavePatience),
      x_(std::move(x)),
      selection_(x_.atom(selection)),
      window_(make_hidden_window(x_)),
      property_(x_.atom("QUILLVOX_CONTENT")) {}

std::expected<ClipboardContent, ClipboardError> ClipboardReader::read_all(
    std::chrono::milliseconds patience) {
  auto offered = read(x_.atom("TARGETS"), kLongestList, kAnswerPatience);
  if (!offered) return std::unexpected(offered.error());
  // Some programs answer with their text, whatever they are asked for.
  if (offered->format != 32) return std::unexpected(ClipboardError::Unreadable);
  const auto targets = worth_keeping(names(offered->bytes));
  if (targets.size() > kMostClipboardForms) return std::unexpected(ClipboardError::TooLarge);

  std::map<std::size_t, ClipboardItem> items;  // by their places in the list
  std::size_t room = kMostClipboardBytes;
  bool answers = false;
  for (const bool texts : {true, false}) {
    for (std::size_t place = 0; place < targets.size(); ++place) {
      if (is_text(targets[place]) != texts) continue;
      auto item = read(x_.atom(targets[place]), room, answers ? kFormPatience : patience);
      if (item) {
        answers = true;
        room -= item->bytes.size();
        item->target = targets[place];
        items.emplace(place, std::move(*item));
      } else if (item.error() == ClipboardError::NoAnswer && answers && !x_.lost()) {
        window_ = make_hidden_window(x_);  // what still comes goes to the old one
      } else if (item.error() == ClipboardError::Unreadable) {
        answers = true;  // programs may offer a form and then refuse it, also to whoever pastes
      } else {
        return std::unexpected(item.error());
      }
    }
  }
  if (items.empty()) return std::unexpected(ClipboardError::Unreadable);
  ClipboardContent content;
  for (auto& [place, item] : items) content.push_back(std::move(item));
  return content;
}

std::expected<ClipboardItem, ClipboardError> ClipboardReader::read_one(std::string_view target) {
  auto item = read(x_.atom(target), kMostClipboardBytes, kAnswerPatience);
  if (item) item->target = target;
  return item;
}

std::vector<std::string> ClipboardReader::names(base::ByteView atoms) {
  std::vector<xcb_get_atom_name_cookie_t> questions;
  for (std::size_t at = 0; at + sizeof(xcb_atom_t) <= atoms.size(); at += sizeof(xcb_atom_t)) {
    xcb_atom_t atom;
    std::memcpy(&atom, &atoms[at], sizeof atom);
    questions.push_back(xcb_get_atom_name(x_, atom));
  }
  std::vector<std::string> result;
  for (auto question : questions) {
    auto name = x_.reply(xcb_get_atom_name_reply, question);
    if (!name) continue;
    std::string text(xcb_get_atom_name_name(name->get()),
                     static_cast<std::size_t>(xcb_get_atom_name_name_length(name->get())));
    if (std::ranges::find(result, text) == result.end()) result.push_back(std::move(text));
  }
  return result;
}

std::expected<ClipboardItem, ClipboardError> ClipboardReader::read(
    xcb_atom_t target, std::size_t room, std::chrono::milliseconds patience) {
  xcb_delete_property(x_, window_, property_);
  xcb_convert_selection(x_, window_, selection_, target, property_, XCB_CURRENT_TIME);
  auto answered = wait(patience, [&](const xcb_generic_event_t& event) {
    return event_type(event) == XCB_SELECTION_NOTIFY &&
           event_as<xcb_selection_notify_event_t>(event).requestor == window_ &&
           event_as<xcb_selection_notify_event_t>(event).target == target;
  });
  if (!answered) return std::unexpected(ClipboardError::NoAnswer);
  if (event_as<xcb_selection_notify_event_t>(*answered).property == XCB_NONE) {
    return std::unexpected(ClipboardError::Unreadable);
  }
  queued_.clear();  // what the property went through until here

  ClipboardItem item;
  if (auto whole = take_property(item, room); !whole) return std::unexpected(whole.error());
  if (item.type == "INCR") return read_pieces(room, patience);
  return item;
}

// Each time we delete the property, the owner writes the next piece; an empty one is the last.
std::expected<ClipboardItem, ClipboardError> ClipboardReader::read_pieces(
    std::size_t room, std::chrono::milliseconds patience) {
  ClipboardItem item;
  for (;;) {
    auto written = wait(patience, [&](const xcb_generic_event_t& event) {
      if (event_type(event) != XCB_PROPERTY_NOTIFY) return false;
      auto& change = event_as<xcb_property_notify_event_t>(event);
      return change.window == window_ && change.atom == property_ &&
             change.state == XCB_PROPERTY_NEW_VALUE;
    });
    if (!written) {
      const bool was_flowing = !item.bytes.empty() && steady_clock::now() >= end_;
      return std::unexpected(was_flowing ? ClipboardError::TooLarge : ClipboardError::NoAnswer);
    }
    auto piece = take_property(item, room);
    if (!piece) return std::unexpected(piece.error());
    if (*piece == 0) return item;
  }
}

// Appends the property to the item and deletes it; answers how many bytes it held.
std::expected<std::size_t, ClipboardError> ClipboardReader::take_property(ClipboardItem& item,
                                                                          std::size_t room) {
  auto property = x_.reply(xcb_get_property_reply,
                           xcb_get_property(x_, true, window_, property_, XCB_GET_PROPERTY_TYPE_ANY,
                                            0, std::uint32_t(kMostClipboardBytes / 4 + 1)));
  if (!property) return std::unexpected(ClipboardError::NoAnswer);
  if ((*property)->type == XCB_NONE) return std::unexpected(ClipboardError::Unreadable);
  auto length = static_cast<std::size_t>(xcb_get_property_value_length(property->get()));
  if ((*property)->bytes_after > 0 || item.bytes.size() + length > room) {
    return std::unexpected(ClipboardError::TooLarge);
  }
  if (item.type.empty()) {
    auto name = x_.reply(xcb_get_atom_name_reply, xcb_get_atom_name(x_, (*property)->type));
    if (!name) return std::unexpected(ClipboardError::NoAnswer);
    item.type.assign(xcb_get_atom_name_name(name->get()),
                     static_cast<std::size_t>(xcb_get_atom_name_name_length(name->get())));
    item.format = (*property)->format;
  }
  auto* bytes = static_cast<std::uint8_t*>(xcb_get_property_value(property->get()));
  item.bytes.insert(item.bytes.end(), bytes, bytes + length);
  base::wipe(bytes, length);
  return length;
}

template <class Wanted>
X11Owned<xcb_generic_event_t> ClipboardReader::wait(std::chrono::milliseconds patience,
                                                    Wanted wanted) {
  const auto end = std::min(end_, steady_clock::now() + patience);
  for (;;) {
    xcb_flush(x_);  // first, as it may take in events itself
    while (X11Owned<xcb_generic_event_t> event{xcb_poll_for_event(x_)}) {
      queued_.push_back(std::move(event));
    }
    while (!queued_.empty()) {
      auto event = std::move(queued_.front());
      queued_.pop_front();
      if (wanted(*event)) return event;
    }
    auto left = std::chrono::ceil<std::chrono::milliseconds>(end - steady_clock::now());
    if (left <= 0ms || x_.lost()) return {};
    pollfd ready{x_.descriptor(), POLLIN, 0};
    ::poll(&ready, 1, static_cast<int>(left.count()));
  }
}

}  // namespace quillvox::desktop
