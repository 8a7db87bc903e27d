// Typing for the user: how the program sends key strokes to the window in front.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "system/desktop/x11_connection.h"

namespace quillvox::keys {

struct KeyStroke {
  std::uint8_t key = 0;  // the X key code
  bool down = false;
  std::uint32_t after = 0;  // milliseconds after the one before

  bool operator==(const KeyStroke&) const = default;
};

// Where the program listens to the dictation key, keys must be sent through the listener (see
// keys/listener.h), which so tells them from the user's. Any thread may call it.
class KeySender {
 public:
  virtual ~KeySender() = default;

  // False: the user hasn't allowed the program to type, so nothing would be sent.
  virtual bool is_allowed() const { return true; }
  // Keys will follow within a moment, and what takes time before may be done now. Waits for
  // nothing.
  virtual void expect() {}

  // Must not be called while the caller has grabbed the X server: it would wait for ever.
  //
  // Sends the strokes in their order and answers how many of them went out. When one is refused,
  // the rest is not sent, and keys that were pressed and not yet released are released again in
  // reverse order.
  virtual std::size_t send(std::span<const KeyStroke> strokes) = 0;
};

// For programs without a listener.
std::expected<std::unique_ptr<KeySender>, desktop::X11Error> plain_key_sender();

// What every sender does: `send` tells whether that stroke went out.
std::size_t send_in_order(std::span<const KeyStroke> strokes,
                          const std::function<bool(const KeyStroke&)>& send);

// The same on a connection to the X server, which the caller owns. The requests that sent keys have
// numbers from `first_request` to `last_request`.
struct SentStrokes {
  std::size_t count = 0;           // of those that were wanted
  std::vector<KeyStroke> strokes;  // all that went out, also releases after one that was refused
  std::uint32_t first_request = 0, last_request = 0;
};
SentStrokes send_strokes(const desktop::X11Connection& x, std::span<const KeyStroke> strokes);

// Releases all that programs have sent and not released. The device is the one that it comes from.
void release_sent_keys(const desktop::X11Connection& x, std::uint8_t device);

}  // namespace quillvox::keys
