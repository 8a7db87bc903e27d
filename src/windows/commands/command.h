// The commands that the pages may call. Each is a plain function and one row:
//
//   c.add(kProduct, "stop_capture", From::Pages, On::Pool, &stop_capture, "token");
//   std::expected<void, Refused> stop_capture(DictationControl&, base::DictationId token);
//
// A parameter taken by reference is a part of the core, or the caller; taken by pointer, it may be
// a part that could not start. One taken by value comes from the page, under the next key. They are
// filled from left to right and the first fault is the answer, so the order of the parameters is
// the order of the checks. How the answer travels, and what the pages know of the command, follow
// from the function's type.
#pragma once

#include <expected>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "base/records.h"
#include "windows/commands/app.h"
#include "windows/commands/errors.h"

namespace quillvox::commands {

enum class From : std::uint8_t {
  Pages,      // the main window and the indicator
  Main,       // others are refused
  OnlyMain,   // for others the command doesn't exist
  Indicator,  // others are refused
  Tray,       // for others the command doesn't exist; the tray may call nothing else
  Nobody,     // for every window the command doesn't exist; tests can run it
};

enum class On : std::uint8_t {
  Turn,  // one after the other, as they come
  Pool,  // at once, beside others; it may take as long as it likes
};

struct Caller {
  std::string window;
};

// The result, or the error that the page gets to see.
struct Answer {
  bool ok = false;
  std::string body;
  std::string type = "application/json";
};

// A result that isn't JSON, such as a recording. The page gets it as a Blob.
struct Bytes {
  std::string type;  // "audio/wav"
  std::string content;
};
inline const records::Type& describe(records::Tag<Bytes>) {
  static constexpr records::Type type{
      .kind = records::Type::Kind::Leaf, .name = "bytes", .front_end = "z.instanceof(Blob)"};
  return type;
}

// The answers of a family of commands when the call fails outside their functions, as JSON. An
// empty one stands for the text that tells what is wrong.
struct Refusals {
  std::string_view arguments = {};
  std::string_view identifier = arguments;  // one that isn't written as we write them
  std::string_view revision = arguments;    // the same
  std::string_view service = {};            // a part of the core that could not start
  std::string_view crash = "\"command failed\"";
  std::string_view window = R"({"code":"access_denied"})";  // one that may not call it
  bool exact = false;  // arguments with unknown keys are refused
};

struct Command;

// One call on its way to the command's function.
struct Request {
  App& app;
  const Caller& caller;
  const Command& command;
  const records::Value& arguments;  // an object
  std::size_t next = 0;             // which argument is read next
  std::string refusal = {};         // why the function can't be called

  bool read(const records::Type& type, void* argument);
  bool miss_service();
};

struct Command {
  struct Argument {
    std::string key;
    records::TypeOf type;
  };

  // On this thread, whoever the caller is. The arguments are JSON, as a page sends them.
  Answer run(App& app, const Caller& caller, std::string_view sent) const;

  std::string name;
  From from;
  On on;
  Refusals refusals;
  std::vector<Argument> arguments;
  records::TypeOf result = nullptr;  // null: nothing
  std::function<Answer(Request)> body;
};

class Commands {
 public:
  template <class R, class... P, class... Keys>
  void add(const Refusals& refusals, std::string_view name, From from, On on, R (*body)(P...),
           Keys... keys) {
    static_assert(sizeof...(Keys) == (0 + ... + !kFromCore<P>),
                  "one key for each argument that the page sends");
    Command command{std::string(name), from, on, refusals, {}, result_type<R>(), {}};
    [[maybe_unused]] const std::string names[] = {keys..., ""};
    [[maybe_unused]] std::size_t next = 0;
    (
        [&] {
          if constexpr (!kFromCore<P>)
            command.arguments.push_back({names[next++], &records::type_of<P>});
        }(),
        ...);
    command.body = [body](Request request) {
      std::tuple<Slot<P>...> slots{};
      return std::apply(
          [&](auto&... slot) {
            if (!(fill<P>(request, slot) && ...)) return Answer{false, std::move(request.refusal)};
            return answer([&] { return body(pass<P>(slot)...); });
          },
          slots);
    };
    add_command(std::move(command));
  }

  const Command* find(std::string_view name) const;
  const std::map<std::string, Command, std::less<>>& all() const { return commands_; }

 private:
  template <class P>
  static constexpr bool kFromCore = std::is_reference_v<P> || std::is_pointer_v<P>;
  template <class P>
  using Slot = std::conditional_t<std::is_reference_v<P>, std::remove_reference_t<P>*, P>;

  template <class P>
  static bool fill(Request& request, Slot<P>& slot) {
    if constexpr (std::is_same_v<P, const Caller&>) {
      slot = &request.caller;
      return true;
    } else if constexpr (std::is_reference_v<P>) {
      slot = request.app.find<std::remove_reference_t<P>>();
      return slot || request.miss_service();
    } else if constexpr (std::is_pointer_v<P>) {
      slot = request.app.find<std::remove_pointer_t<P>>();
      return true;
    } else {
      return request.read(records::type_of<P>(), &slot);
    }
  }

  template <class P>
  static decltype(auto) pass(Slot<P>& slot) {
    if constexpr (std::is_reference_v<P>)
      return *slot;
    else
      return std::move(slot);
  }

  template <class R>
  static constexpr records::TypeOf result_type() {
    if constexpr (std::is_void_v<R>)
      return nullptr;
    else if constexpr (requires { typename R::error_type; })
      return result_type<typename R::value_type>();
    else
      return &records::type_of<R>;
  }

  template <class Call>
  static Answer answer(Call call) {
    using R = decltype(call());
    if constexpr (std::is_void_v<R>) {
      call();
      return {true, "null"};
    } else if constexpr (requires { typename R::error_type; }) {
      R result = call();
      if (!result) return {false, error_json(result.error())};
      if constexpr (std::is_void_v<typename R::value_type>)
        return {true, "null"};
      else
        return success(*result);
    } else {
      return success(call());
    }
  }
  template <class T>
  static Answer success(const T& result) {
    if constexpr (std::is_same_v<T, Bytes>)
      return {true, result.content, result.type};
    else
      return {true, records::to_json(result)};
  }

  void add_command(Command command);  // a name given twice ends the program

  std::map<std::string, Command, std::less<>> commands_;
};

}  // namespace quillvox::commands
