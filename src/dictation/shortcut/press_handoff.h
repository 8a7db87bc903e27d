// Carries what the presses of the dictation key mean to the job coordinator.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "base/channel.h"
#include "base/time.h"
#include "dictation/job/dictation_control.h"

namespace quillvox::shortcut {

using job::DictationControl;

// A press that starts a dictation.
struct StartedPress {
  const job::StartRequest request;
  std::atomic<bool> over = false;  // the dictation has ended, or didn't begin
};

struct PressMessage {
  enum Kind : std::uint8_t {
    Start,
    End,    // the user is done speaking
    Abort,  // the user doesn't want the dictation
    AbortIfSilent,
    KeyLost,  // nobody hears the dictation key any more, although it is still wanted
  };
  Kind kind;
  std::shared_ptr<StartedPress> press = {};  // not of KeyLost
};

// The coordinator may make it wait for the disk, while the key must be heard at once: so this has a
// thread of its own. It stays with a dictation until the coordinator has accepted its end.
class PressHandoff {
 public:
  // `key_lost` is called on the hand-off's thread.
  PressHandoff(DictationControl& control, std::function<void()> key_lost);
  ~PressHandoff() { stop(); }

  void send(PressMessage message) { messages_.try_send(std::move(message)); }  // from any thread

  // The program ends: the dictation stops recording, and what was said is kept.
  void stop();

 private:
  struct Running {
    job::DictationId dictation;
    std::shared_ptr<StartedPress> press;
    std::optional<PressMessage::Kind> wanted_end = {};  // that isn't accepted yet
    base::MonotonicTime next_attempt = {};
  };

  void run(const std::stop_token& stop);
  void handle(const PressMessage& message);
  void start(const std::shared_ptr<StartedPress>& press);
  bool is_over(Running& running);

  DictationControl& control_;
  const std::function<void()> key_lost_;
  base::Channel<PressMessage> messages_;
  std::optional<Running> running_;
  std::jthread thread_;
};

}  // namespace quillvox::shortcut
