// Writes frontend/src/bindings.ts, which tells the pages all events and commands with the shapes of
// what travels. The build runs it:
//   print-bindings FILE
#include <fstream>
#include <iostream>
#include <iterator>
#include <string>
#include <vector>

#include "windows/commands/all_commands.h"
#include "windows/commands/events.h"

namespace {

using namespace quillvox;
using records::front_end_shape;

// Builds the TypeScript bindings as one string and writes them to the given file. print() walks
// through the events and commands once, collecting their types and the rows of three tables, and
// main() compares the result with what the file holds.
std::string table(std::string_view name, std::string_view about, const std::string& rows) {
  return "/** " + std::string(about) + " */\nexport const " + std::string(name) + " = {\n" + rows +
         "};\n";
}

std::string shape_or_null(records::TypeOf type) {
  // An empty TypeOf means that the event or command carries nothing.
  return type ? front_end_shape(type()) : "z.null()";
}

std::string print() {
  std::vector<records::TypeOf> types;
  std::string payloads, parameters, results;
  for (const commands::Event& event : commands::all_events()) {
    if (event.payload) types.push_back(event.payload);
    payloads += "  \"" + std::string(event.name) + "\": " + shape_or_null(event.payload) + ",\n";
  }
  const commands::Commands commands = commands::all_commands();
  for (const auto& [name, command] : commands.all()) {
    // No page may call these, so neither they nor their types appear.
    if (command.from == commands::From::Nobody) continue;
    std::string keys;
    for (const auto& argument : command.arguments) {
      types.push_back(argument.type);
      // Two arguments give "{ id: ..., revision: ... }", none gives "{}".
      keys += (keys.empty() ? " " : ", ") + argument.key + ": " + front_end_shape(argument.type());
    }
    parameters += "  " + name + ": z.object({" + keys + (keys.empty() ? "}),\n" : " }),\n");
    if (command.result) types.push_back(command.result);
    results += "  " + name + ": " + shape_or_null(command.result) + ",\n";
  }
  // The shapes come before the tables that refer to them, since a TypeScript const can't be used
  // before its own line has run.
  return "// Written by the build from the tables of the records, the events and the commands.\n\n"
         "import { z } from \"zod\";\n\n"
         "import { identifier, revision } from \"./core/revision\";\n\n" +
         records::front_end_shapes(types) +
         table("payloads", "What each event carries.", payloads) +
         table("parameters", "What each command takes.", parameters) +
         table("results", "What each command answers.", results);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "usage: print-bindings FILE\n";
    return 2;
  }
  const std::string bindings = print();
  // The pages are built again only when something changed.
  std::ifstream before(arguments[1], std::ios::binary);
  // A file that doesn't exist yet reads as empty, so it differs and gets written.
  if (std::string(std::istreambuf_iterator<char>(before), {}) == bindings) return 0;
  // The flush comes before the stream is tested, so that a failed write ends in exit code 1.
  return std::ofstream(arguments[1], std::ios::binary) << bindings << std::flush ? 0 : 1;
}
