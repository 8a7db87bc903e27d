// A connection to the X server, and its answers as values.
#pragma once

#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <expected>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace quillvox::desktop {

struct X11Error {
  std::uint8_t code = 0;  // as the X protocol numbers them (XCB_WINDOW = 3 ...); 0: no connection

  bool operator==(const X11Error&) const = default;
};

struct X11Free {
  void operator()(void* memory) const { std::free(memory); }
};
// Replies, events and errors come from XCB as memory that the receiver frees.
template <class T>
using X11Owned = std::unique_ptr<T, X11Free>;

// Without the mark of those that another program has sent.
inline std::uint8_t event_type(const xcb_generic_event_t& event) {
  return event.response_type & 0x7f;
}
template <class Event>
const Event& event_as(const xcb_generic_event_t& event) {
  return reinterpret_cast<const Event&>(event);
}

// Each thread that speaks to the X server opens one of its own and is its owner. XCB itself may be
// called from any thread; the names of atoms are kept without a lock.
class X11Connection {
 public:
  static std::expected<X11Connection, X11Error> open();  // the display named by DISPLAY

  // For the xcb_... calls.
  operator xcb_connection_t*() const { return connection_.get(); }
  const xcb_screen_t& screen() const { return *screen_; }
  xcb_window_t root() const { return screen_->root; }
  int descriptor() const { return xcb_get_file_descriptor(connection_.get()); }
  bool lost() const { return xcb_connection_has_error(connection_.get()) != 0; }

  // Asks the server once for each name; 0 when the connection is lost.
  xcb_atom_t atom(std::string_view name);

  // Waits for an answer:
  //   auto focus = x.reply(xcb_get_input_focus_reply, xcb_get_input_focus(x));
  //   if (focus) use((*focus)->focus);
  template <class Reply, class Cookie>
  std::expected<X11Owned<Reply>, X11Error> reply(Reply* (*take)(xcb_connection_t*, Cookie,
                                                                xcb_generic_error_t**),
                                                 Cookie cookie) const {
    xcb_generic_error_t* failure = nullptr;
    X11Owned<Reply> answer(take(*this, cookie, &failure));
    X11Owned<xcb_generic_error_t> error(failure);
    if (answer) return answer;
    return std::unexpected(X11Error{error ? error->error_code : std::uint8_t{0}});
  }

  // Waits until a request without answer, made with its ..._checked form, was carried out.
  std::expected<void, X11Error> check(xcb_void_cookie_t cookie) const;

  // Waits until all requests were carried out; events that came of them have then arrived.
  void synchronize() const { reply(xcb_get_input_focus_reply, xcb_get_input_focus(*this)); }

 private:
  struct Disconnect {
    // When a connection is closed, the server drops what it has yet to read of it. So it is asked
    // something first, or whoever waits for our last answer would wait forever.
    void operator()(xcb_connection_t* connection) const {
      std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
      xcb_disconnect(connection);
    }
  };
  X11Connection(std::unique_ptr<xcb_connection_t, Disconnect> connection, xcb_screen_t* screen)
      : connection_(std::move(connection)), screen_(screen) {}

  std::unique_ptr<xcb_connection_t, Disconnect> connection_;
  xcb_screen_t* screen_;  // lies in the connection
  std::map<std::string, xcb_atom_t, std::less<>> atoms_;
};

}  // namespace quillvox::desktop
