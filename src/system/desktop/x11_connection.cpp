#include "system/desktop/x11_connection.h"

#include <fcntl.h>

#include <mutex>

namespace quillvox::desktop {

std::expected<X11Connection, X11Error> X11Connection::open() {
  // The library that finds the key to the server puts the file's name together in one buffer for
  // all threads.
  static std::mutex one_at_a_time;
  std::unique_lock lock(one_at_a_time);
  int wanted_screen = 0;
  std::unique_ptr<xcb_connection_t, Disconnect> connection(xcb_connect(nullptr, &wanted_screen));
  lock.unlock();
  if (xcb_connection_has_error(connection.get())) return std::unexpected(X11Error{});
  fcntl(xcb_get_file_descriptor(connection.get()), F_SETFD, FD_CLOEXEC);

  auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection.get()));
  while (wanted_screen-- > 0 && screens.rem > 1) xcb_screen_next(&screens);
  return X11Connection(std::move(connection), screens.data);
}

xcb_atom_t X11Connection::atom(std::string_view name) {
  if (auto known = atoms_.find(name); known != atoms_.end()) return known->second;
  auto answer =
      reply(xcb_intern_atom_reply,
            xcb_intern_atom(*this, false, static_cast<std::uint16_t>(name.size()), name.data()));
  if (!answer) return XCB_ATOM_NONE;
  return atoms_.emplace(name, (*answer)->atom).first->second;
}

std::expected<void, X11Error> X11Connection::check(xcb_void_cookie_t cookie) const {
  X11Owned<xcb_generic_error_t> error(xcb_request_check(*this, cookie));
  if (error) return std::unexpected(X11Error{error->error_code});
  if (lost()) return std::unexpected(X11Error{});
  return {};
}

}  // namespace quillvox::desktop
