// When the machine sleeps and when the user's session is locked: the program's one source.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <thread>

#include "base/watch.h"

namespace quillvox::desktop {

struct SessionState {
  bool asleep = false;       // from the announcement of the sleep until the machine is awake again
  std::uint64_t sleeps = 0;  // how often it went to sleep since the program's start
  bool locked = false;
  bool active = true;  // false: another session is in front

  bool operator==(const SessionState&) const = default;
};

// Lives as long as the program; its state may be read and subscribed to from any thread. A
// subscriber is called for each change, and also when the session is merely asked to lock or
// unlock, as some screen lockers never tell more.
//
// Watching can't be refused: where there is no logind, as in containers, or a sleep isn't
// announced, the sleep is noticed from the clocks within a second after it.
class SessionWatch {
 public:
  SessionWatch();
  // For tests: `time_slept` is how long the machine has slept since it was started.
  explicit SessionWatch(std::function<std::chrono::nanoseconds()> time_slept);

  base::Watch<SessionState>& state() { return state_; }

 private:
  base::Watch<SessionState> state_;
  std::jthread thread_;
};

}  // namespace quillvox::desktop
