/*
 * Keeps the table of commands and carries a page's call to its function. `Command::run` checks the
 * JSON as a whole, then calls the body made by `Commands::add`, which fills the parameters through
 * `Request::read` and `Request::miss_service`. The first of these to return false leaves its
 * reason in `refusal`, and the function isn't called.
 */
#include "windows/commands/command.h"

#include <algorithm>
#include <cstdlib>
#include <exception>

#include "base/log.h"

namespace quillvox::commands {
namespace {

using Kind = records::Value::Kind;

// A fixed answer is JSON already and goes out as it is; the other is plain text and must be
// encoded first.
std::string text_or(std::string_view fixed, const std::string& otherwise) {
  return fixed.empty() ? records::to_json(otherwise) : std::string(fixed);
}

}  // namespace

void Commands::add_command(Command command) {
  // Copied first, since the command is moved away below while its name is still needed as key and
  // for the log.
  const std::string name = command.name;
  if (commands_.emplace(name, std::move(command)).second) return;
  base::log_diagnostic(base::LogLevel::Error, "declared twice: " + name);
  std::abort();
}

const Command* Commands::find(std::string_view name) const {
  const auto found = commands_.find(name);
  return found == commands_.end() ? nullptr : &found->second;
}

Answer Command::run(App& app, const Caller& caller, std::string_view sent) const {
  // A page may send nothing for a command without arguments; that counts as an empty object.
  auto value = records::parse(sent.empty() ? "{}" : sent);
  const bool object = value && value->kind == Kind::Object;
  const auto is_known = [&](const records::Member& member) {
    return std::ranges::find(arguments, member.key, &Argument::key) != arguments.end();
  };
  // With `exact`, {"email":"a","x":1} is refused for a command that knows only "email"; otherwise
  // "x" is ignored.
  if (!object || (refusals.exact && !std::ranges::all_of(value->members, is_known))) {
    return {false, text_or(refusals.arguments, "invalid args for command `" + name + "`")};
  }
  records::sort_keys(*value);
  try {
    return body({app, caller, *this, *value});
  } catch (const std::exception& error) {
    // Its text may quote what the user said; the name must do.
    base::log_diagnostic(base::LogLevel::Error, "Command " + name + " failed abnormally");
    base::log_developer(base::LogLevel::Error, "commands", error.what());
    return {false, std::string(refusals.crash)};
  }
}

bool Request::read(const records::Type& type, void* argument) {
  const Refusals& refusals = command.refusals;
  // Moves on even if the key turns out to be absent, so that the next parameter gets its own key.
  // It relies on one call for each argument, in declared order.
  const std::string& key = command.arguments[next++].key;
  const records::Value* value = arguments.find(key);
  if (!value) {
    // The parameter keeps its initial value, an empty optional.
    if (type.kind == records::Type::Kind::Optional) return true;
    refusal =
        text_or(refusals.arguments, "command " + command.name + " missing required key " + key);
    return false;
  }
  // Identifiers and revisions must be written exactly as we write them.
  const bool text = value->kind == Kind::Text;
  // Types are compared by address. Only text gets this far: a number sent as an identifier is left
  // to `records::read`, and its refusal is that for arguments.
  if (text && &type == &records::type_of<base::Uuid>() &&
      !records::parse_canonical_uuid(value->text)) {
    refusal = text_or(refusals.identifier, "invalid identifier `" + key + "`");
    return false;
  }
  if (auto done = records::read(type, argument, *value); !done) {
    // Likewise, only a revision sent as text gets the refusal for revisions.
    const bool revision = text && &type == &records::type_of<records::Counter>();
    refusal = text_or(
        revision ? refusals.revision : refusals.arguments,
        "invalid args `" + key + "` for command `" + command.name + "`: " + done.error().message);
    return false;
  }
  return true;
}

// Returns false so that `fill` can hand it on and stop at this parameter.
bool Request::miss_service() {
  refusal = text_or(command.refusals.service,
                    "a part of the program that " + command.name + " needs is not running");
  return false;
}

}  // namespace quillvox::commands
