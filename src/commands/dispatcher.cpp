/*
 * Takes a window's call of a command by name, decides whether that window may make it, checks the
 * arguments and runs the command on one of two thread pools. A refusal is answered at once on the
 * caller's thread, so the reply may come before call() returns. An accepted call travels in a task
 * together with its Reply, which answers with the command's result or, if none came, with the
 * command's crash text. The task points into the command table, which therefore must not change
 * while calls run.
 */
#include "commands/dispatcher.h"

#include <algorithm>
#include <exception>
#include <memory>
#include <optional>
#include <utility>

#include "base/log.h"
#include "base/product.h"

namespace quillvox::commands {
namespace {

// Some commands wait for a second or two, for instance until a paste has shown.
constexpr unsigned kPoolThreads = 8;

constexpr char kAccessDenied[] = R"({"code":"access_denied"})";

// Answers also when its command was dropped before it ran.
class Reply {
 public:
  // Only a view of the crash text is kept, so the text must outlive the Reply.
  Reply(std::function<void(Answer)> send, std::string_view crash)
      : send_(std::move(send)), crash_(crash) {}
  // A moved-from std::function may still hold its target. The exchange empties it for certain;
  // otherwise the destructor of the old object could answer too.
  Reply(Reply&& other) noexcept
      : send_(std::exchange(other.send_, nullptr)), crash_(other.crash_) {}
  ~Reply() {
    if (send_) send_({false, std::string(crash_)});
  }
  // Empties send_ before the call, so the destructor doesn't answer again. It may be used only
  // once, as calling an empty std::function throws.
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
  const std::string unknown = records::to_json("Command " + name + " not found");
  if (!main && !indicator) {
    // The tray window may call its own commands and nothing else. Even an unknown name gets
    // access_denied here, not "not found".
    const bool tray = window == base::kTrayWindow;
    if (tray && command && command->from == From::Tray) return {};
    return kAccessDenied;
  }
  if (!command) return unknown;
  switch (command->from) {
    case From::Pages:
      return {};
    case From::Main:
      return main ? std::nullopt : std::optional<std::string>(kAccessDenied);
    // The indicator gets the same answer as for a name that doesn't exist, whereas From::Main
    // tells it that access is denied.
    case From::OnlyMain:
      return main ? std::nullopt : std::optional(unknown);
    case From::Indicator:
      return indicator ? std::nullopt : std::optional<std::string>(kAccessDenied);
    case From::Tray:
      return unknown;
  }
  return unknown;
}

}  // namespace

// With its one thread, turn_ runs commands one at a time; pool_ runs up to eight side by side.
Dispatcher::Dispatcher(const Commands& commands, App& app)
    : commands_(commands), app_(app), turn_(1, "commands"), pool_(kPoolThreads, "command") {}

void Dispatcher::call(Caller caller, const std::string& name, const std::string& arguments,
                      std::function<void(Answer)> reply) {
  auto found = commands_.all().find(name);
  const Command* command = found == commands_.all().end() ? nullptr : &found->second;
  if (auto refusal = refuse(caller.window, name, command)) return reply({false, *refusal});

  // No text at all counts as an empty object. Unknown keys are refused only for commands whose
  // refusals are `exact`.
  auto value = records::parse(arguments.empty() ? "{}" : arguments);
  const bool object = value && value->kind == records::Value::Kind::Object;
  const bool known = object && std::ranges::all_of(value->members, [&](const auto& member) {
                       return std::ranges::any_of(command->arguments, [&](const auto& argument) {
                         return argument.key == member.key;
                       });
                     });
  if (!object || (command->refusals.exact && !known)) {
    const std::string_view fixed = command->refusals.arguments;
    return reply({false, fixed.empty() ? records::to_json("invalid args for command `" + name + "`")
                                       : std::string(fixed)});
  }
  records::sort_keys(*value);

  // Shared, so that copies of the task have one Reply between them. If the command throws or the
  // task is dropped, the last copy to go destroys the Reply, which then sends the crash text.
  auto once = std::make_shared<Reply>(std::move(reply), command->refusals.crash);
  (command->on == On::Turn ? turn_ : pool_)
      .post([this, command, once, name, caller = std::move(caller), value = std::move(*value)] {
        try {
          (*once)(command->run({app_, caller, name, *command, value}));
        } catch (const std::exception& error) {
          // Its text may quote what the user said; the name must do.
          base::log_diagnostic(base::LogLevel::Error, "Command " + name + " failed abnormally");
          base::log_developer(base::LogLevel::Error, "commands", error.what());
        }
      });
}

}  // namespace quillvox::commands
