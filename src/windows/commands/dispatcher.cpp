/*
 * Checks whether the calling window may use a command, queues it on one of two pools, and sees
 * that the caller gets one answer. A refusal is answered at once, on the caller's thread.
 * Otherwise the reply travels with the queued task: the command's answer uses it up, and if the
 * task is dropped unrun, its destructor sends the crash text.
 */
#include "windows/commands/dispatcher.h"

#include <memory>
#include <optional>
#include <utility>

#include "base/product.h"

namespace quillvox::commands {
namespace {

// Answers also when its command was dropped before it ran.
class Reply {
 public:
  Reply(std::function<void(Answer)> send, std::string_view crash)
      : send_(std::move(send)), crash_(crash) {}
  // A moved-from std::function may still hold its target. The exchange empties it, or both objects
  // would answer.
  Reply(Reply&& other) noexcept
      : send_(std::exchange(other.send_, nullptr)), crash_(other.crash_) {}
  ~Reply() {
    if (send_) send_({false, std::string(crash_)});
  }
  void operator()(Answer answer) { std::exchange(send_, nullptr)(std::move(answer)); }

 private:
  std::function<void(Answer)> send_;
  std::string_view crash_;
};

// Why this window may not call the command, if it may not.
std::optional<std::string> refuse(std::string_view window, const std::string& name,
                                  const Command* command) {
  const bool main = window == base::kMainWindow;
  const bool indicator = window == base::kIndicatorWindow;
  if (!main && !indicator) {
    const bool tray = window == base::kTrayWindow;
    if (tray && command && command->from == From::Tray) return {};
    return std::string(Refusals().window);
  }
  // An unknown name counts as Nobody, so it gets the same "not found" as an OnlyMain command
  // called from the indicator.
  const From from = command ? command->from : From::Nobody;
  if (from == From::Pages || (main && from == From::OnlyMain)) return {};
  if (from == From::Main || from == From::Indicator) {
    if (main == (from == From::Main)) return {};
    return std::string(command->refusals.window);
  }
  return records::to_json("Command " + name + " not found");
}

}  // namespace

void Dispatcher::call(Caller caller, const std::string& name, std::string arguments,
                      std::function<void(Answer)> reply) {
  const Command* command = commands_.find(name);
  if (auto refusal = refuse(caller.window, name, command)) return reply({false, *refusal});
  auto once = std::make_shared<Reply>(std::move(reply), command->refusals.crash);
  (command->on == On::Turn ? turn_ : pool_)
      .post([this, command, once, caller = std::move(caller), arguments = std::move(arguments)] {
        (*once)(command->run(app_, caller, arguments));
      });
}

void Dispatcher::stop() {
  turn_.stop();
  pool_.stop();
}

}  // namespace quillvox::commands
