// Which program a text went to: its name and picture, for the list of past dictations.
#pragma once

#include <functional>
#include <thread>

#include "base/channel.h"
#include "dictation/history/history.h"
#include "dictation/state/listener.h"
#include "system/desktop/active_window.h"

namespace quillvox::history {

// Asks a window's program on a thread of its own, which takes some milliseconds.
class TargetPrograms final : public state::Listener {
 public:
  // `changed` is called on that thread, after an entry has got its program.
  TargetPrograms(History& history, std::function<void()> changed);
  ~TargetPrograms() override;

  // Never waits; when too many do, the entry stays without.
  void pasted(const recordings::DictationId& dictation, const delivery::TargetWindow& target,
              const delivery::PasteResult& result) override;

 private:
  struct Request {
    base::Uuid operation_id;
    desktop::ActiveWindow target;
  };
  void run();

  History& history_;
  const std::function<void()> changed_;
  base::Channel<Request> requests_{16};
  std::jthread thread_;
};

// As the window tells now. Nothing: it is gone.
std::optional<Program> program_of(desktop::X11Connection& x, const desktop::ActiveWindow& target);

}  // namespace quillvox::history
