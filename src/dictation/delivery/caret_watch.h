// Counts what the user does with keys and mouse that may move a caret or change a text. As long as
// the number stays, the caret stands where the last text has left it.
#pragma once

#include <atomic>

#include "system/keys/listener.h"

namespace quillvox::delivery {

class CaretWatch final : public keys::InputSink {
 public:
  // The listener must outlive it.
  explicit CaretWatch(keys::Listener& listener) : listener_(listener) {
    listening_ = listener_.add(*this).has_value();
  }
  ~CaretWatch() override { listener_.remove(*this); }

  std::uint64_t moves() const { return listening_ ? moves_.load() : ++moves_; }

  bool on_key(const keys::KeyEvent& event) override;
  void on_session_change(const keys::PlaceSet&) override { ++moves_; }
  void on_end() override { listening_ = false; }

 private:
  keys::Listener& listener_;
  std::atomic<bool> listening_ = false;
  mutable std::atomic<std::uint64_t> moves_ = 0;
};

}  // namespace quillvox::delivery
