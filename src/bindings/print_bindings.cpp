// Prints frontend/src/bindings.ts: the pages' types of all records that reach them, of the commands
// that they may call, and of the events that they get.
//   print-bindings               prints it
//   print-bindings --check FILE  says whether FILE is up to date
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "base/notices.h"
#include "base/progress.h"
#include "base/result_view.h"
#include "commands/all_commands.h"
#include "commands/product_state.h"

namespace {

using namespace quillvox;
using records::type_of;

// One entry of the printed Events interface. The payload is kept as a function that describes the
// type, so the table can be constexpr and print() calls it only for the type's name.
struct Event {
  std::string_view name;
  records::TypeOf payload;
};
// Takes the name from the payload's own event_name, so the printed key can't differ from it.
template <class Payload>
constexpr Event event() {
  return {Payload::event_name, type_of<Payload>};
}
// An event that isn't entered here is missing from the pages' Events interface. The theme's
// payload is a bare string, which has no event_name, so its name is written out.
constexpr Event kEvents[] = {
    event<base::NoticesChanged>(),
    event<base::TranscriptionCompleteEvent>(),
    event<base::ModelStateChanged>(),
    event<base::StreamTextEvent>(),
    event<base::StreamPhaseEvent>(),
    event<base::TranscriptionJob>(),
    event<commands::ProductSnapshot>(),
    event<audio::CaptureView>(),
    event<audio::CaptureSignal>(),
    event<commands::MicrophoneTestView>(),
    event<commands::AccountView>(),
    event<settings::SettingChange>(),
    {"theme-changed", type_of<std::string>},
};

std::string print() {
  // What the commands and events don't mention yet.
  std::vector<records::TypeOf> types{
      type_of<base::AvailableAccelerators>,    type_of<base::ResultCommandReply>,
      type_of<settings::ProductSettingsPatch>, type_of<settings::ProductSettingsError>,
  };
  // Filled in the same walk over kEvents that collects the payload types, but printed after them.
  // The types can be printed only once both loops have added theirs.
  std::string events = "\nexport interface Events {\n";
  for (const auto& [name, payload] : kEvents) {
    types.push_back(payload);
    events.append("  \"").append(name).append("\": ");
    events += records::front_end_name(payload()) + ";\n";
  }
  const commands::Commands commands = commands::all_commands();
  for (const auto& [name, command] : commands.all()) {
    for (const auto& argument : command.arguments) types.push_back(argument.type);
    if (command.result) types.push_back(command.result);
  }
  return "// Printed by print-bindings from the tables of the records and of the commands. Don't "
         "edit.\n\n" +
         records::front_end_types(types) + events + "}\n\n" +
         commands::front_end_commands(commands);
}

}  // namespace

int main(int count, char** arguments) {
  const std::string bindings = print();
  if (count == 1) {
    std::cout << bindings;
    return 0;
  }
  // The count is tested first, so arguments[1] is read only when it is there. The string_view
  // makes this a comparison of text, not of pointers.
  if (count != 3 || arguments[1] != std::string_view("--check")) {
    std::cerr << "usage: print-bindings [--check FILE]\n";
    return 2;
  }
  // Binary, so that the comparison is byte for byte. A file that can't be opened reads as empty
  // and so counts as out of date, with exit code 1; wrong usage gives 2.
  std::ifstream file(arguments[2], std::ios::binary);
  if (std::string(std::istreambuf_iterator<char>(file), {}) == bindings) return 0;
  std::cerr << arguments[2] << " is out of date: build/release/bin/print-bindings > "
            << arguments[2] << '\n';
  return 1;
}
