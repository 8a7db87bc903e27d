#include "system/keys/key_sender.h"

#include <xcb/xinput.h>
#include <xcb/xtest.h>

#include <algorithm>
#include <array>
#include <mutex>

namespace quillvox::keys {
namespace {

class PlainKeySender final : public KeySender {
 public:
  explicit PlainKeySender(desktop::X11Connection x) : x_(std::move(x)) {}

  std::size_t send(std::span<const KeyStroke> strokes) override {
    std::lock_guard lock(mutex_);
    return send_strokes(x_, strokes).count;
  }

 private:
  std::mutex mutex_;  // two chords must not mix
  desktop::X11Connection x_;
};

}  // namespace

std::expected<std::unique_ptr<KeySender>, desktop::X11Error> plain_key_sender() {
  auto x = desktop::X11Connection::open();
  if (!x) return std::unexpected(x.error());
  return std::make_unique<PlainKeySender>(std::move(*x));
}

SentStrokes send_strokes(const desktop::X11Connection& x, std::span<const KeyStroke> strokes) {
  SentStrokes sent;
  auto send = [&](KeyStroke stroke) {
    auto type = stroke.down ? XCB_KEY_PRESS : XCB_KEY_RELEASE;
    auto request = xcb_test_fake_input_checked(x, static_cast<std::uint8_t>(type), stroke.key,
                                               stroke.after, XCB_NONE, 0, 0, 0);
    if (sent.first_request == 0) sent.first_request = request.sequence;
    sent.last_request = request.sequence;
    const bool done = x.check(request).has_value();
    if (done) sent.strokes.push_back(stroke);
    return done;
  };
  sent.count = send_in_order(strokes, send);
  return sent;
}

std::size_t send_in_order(std::span<const KeyStroke> strokes,
                          const std::function<bool(const KeyStroke&)>& send) {
  std::size_t count = 0;
  std::vector<std::uint8_t> held;
  for (const auto& stroke : strokes) {
    if (!send(stroke)) {
      for (auto key = held.rbegin(); key != held.rend(); ++key) send({*key, false});
      break;
    }
    ++count;
    if (stroke.down) {
      held.push_back(stroke.key);
    } else {
      std::erase(held, stroke.key);
    }
  }
  return count;
}

void release_sent_keys(const desktop::X11Connection& x, std::uint8_t device) {
  const auto opened = x.reply(xcb_input_open_device_reply, xcb_input_open_device(x, device));
  const auto state =
      x.reply(xcb_input_query_device_state_reply, xcb_input_query_device_state(x, device));
  if (!opened || !state) return;
  for (auto part = xcb_input_query_device_state_classes_iterator(state->get()); part.rem > 0;
       xcb_input_input_state_next(&part)) {
    if (part.data->class_id != XCB_INPUT_INPUT_CLASS_KEY) continue;
    const auto& keys = reinterpret_cast<const xcb_input_key_state_t&>(*part.data).keys;
    for (unsigned key = 8; key < 256; ++key) {
      if (keys[key / 8] >> key % 8 & 1) {
        send_strokes(x, std::array{KeyStroke{static_cast<std::uint8_t>(key), false}});
      }
    }
  }
}

}  // namespace quillvox::keys
