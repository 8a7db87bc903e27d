/*
 * Turns the program's arguments into CliArgs with the CLI11 parser, or into a text that is to be
 * printed instead. Each option is registered together with the field it fills, and parsing writes
 * straight into those fields. The options of the command-line tool are registered like the others
 * but kept out of the help. Two questions tell whether one of them was used: one looks at the raw
 * arguments, the other at the fields after parsing.
 */
#include "program/command_line.h"

#include <CLI/CLI.hpp>
#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

#include "base/data_folders.h"

namespace quillvox::program {
namespace {

// The long names without their dashes. Each must be registered in add_tool_options, where
// get_option throws for an unknown one. A tool option that is left out here would appear in the
// help and escape tool_option_requested.
constexpr std::array<std::string_view, 7> kToolOptions = {
    "transcribe-file", "model", "device-index", "list-devices", "list-models", "repeat", "json"};

// A switch is given once and bare: "--debug=false" and a second "--debug" are both refused.
void add_switch(CLI::App& app, const char* name, bool& value, const char* help) {
  app.add_flag(name, value, help)
      ->disable_flag_override()
      ->multi_option_policy(CLI::MultiOptionPolicy::Throw);
}

// An option that takes exactly one value. Numbers are read here: the parser would wrap "-1" round.
template <class T>
void add_value(CLI::App& app, const char* name, std::optional<T>& value, const char* help) {
  // Runs during parse(), so the field and the name must live until then. The fields belong to args
  // in read_cli_args, and the names are literals.
  auto read = [&value, name](const std::string& text) {
    if constexpr (std::is_unsigned_v<T>) {
      T number = 0;
      auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
      // For an unsigned type from_chars takes no minus sign, so "-1" fails. "12x" stops at the x,
      // short of the end, and a number too big for the type gives an error as well.
      if (error != std::errc() || end != text.data() + text.size()) {
        throw CLI::ValidationError(name, "\"" + text + "\" is not a number from 0 up");
      }
      // The optional keeps a given 0 apart from an option that wasn't given.
      value = number;
    } else {
      value = text;
    }
  };
  app.add_option_function<std::string>(name, read, help);
}

// Options of the tool work where they are offered, but help never lists them.
void add_tool_options(CLI::App& app, CliArgs& args) {
  add_value(app, "-f,--transcribe-file", args.transcribe_file,
            "Transcribe this WAV (16 kHz mono) headlessly and exit. Runs the same batch "
            "transcription path as the app — no mic, no silence removal, no download (the model "
            "must already be installed). Long audio is still chunked at pauses, as in the app");
  add_value(app, "--model", args.model,
            "Model id to load for --transcribe-file (default: the selected model)");
  add_value(app, "--device-index", args.device_index,
            "Hard-select the compute device for --transcribe-file by its registry index (see "
            "--list-devices). Omit to use the persisted accelerator setting. Only the "
            "whisper-family models of the speech engine honour it");
  add_switch(app, "--list-devices", args.list_devices,
             "List the speech engine's compute devices with their indices and exit");
  add_switch(app, "--list-models", args.list_models,
             "List the available models (with ids) and exit. Pass an id to --model. Honors --json "
             "for machine-readable output");
  add_value(app, "--repeat", args.repeat,
            "Repeat the transcription N times (best_ms reports the fastest run)");
  add_switch(app, "--json", args.json, "Emit --transcribe-file results as JSON");
  // An empty group is CLI11's way to hide an option from the help; it is parsed like any other.
  for (std::string_view name : kToolOptions) {
    app.get_option("--" + std::string(name))->group("");
  }
}

}  // namespace

// The colon is part of the test, so a longer word that merely begins with the identifier is no
// link.
bool is_link(std::string_view argument) {
  return argument.starts_with(std::string(base::kApplicationIdentifier) + ':');
}

std::expected<CliArgs, CommandLineAnswer> read_cli_args(const std::vector<std::string>& arguments) {
  CliArgs args;
  CLI::App app("Quillvox", "quillvox");
  app.set_help_flag("-h,--help", "Print help");
  add_switch(app, "--start-hidden", args.start_hidden, "Start with the main window hidden");
  add_switch(app, "--no-tray", args.no_tray, "Disable the system tray icon");
  add_switch(app, "--toggle-transcription", args.toggle_transcription,
             "Toggle transcription on/off (sent to running instance)");
  add_switch(app, "--toggle-post-process", args.toggle_post_process,
             "Toggle transcription with post-processing on/off (sent to running instance)");
  add_switch(app, "--cancel", args.cancel,
             "Cancel the current operation (sent to running instance)");
  add_switch(app, "--debug", args.debug, "Enable debug mode with verbose logging");
  add_tool_options(app, args);

  // The parser wants the arguments without the program's name, last one first.
  std::vector<std::string> reversed(arguments.rbegin(), arguments.rend());
  // The program's name stands last now: "quillvox --debug --json" has become "--json", "--debug",
  // "quillvox". An empty list has no name to drop, and pop_back() on it would be undefined.
  if (!reversed.empty()) reversed.pop_back();
  try {
    // CLI11 tells of help and of mistakes by exceptions. The one for help derives from ParseError,
    // so it has to be caught first, or help would be answered as a mistake. The errors thrown in
    // add_value end in the second handler too.
    app.parse(std::move(reversed));
  } catch (const CLI::CallForHelp&) {
    return std::unexpected(CommandLineAnswer{app.help(), true});
  } catch (const CLI::ParseError& error) {
    return std::unexpected(CommandLineAnswer{
        std::string(error.what()) + "\nRun with --help for more information.\n", false});
  }
  return args;
}

bool tool_option_requested(const std::vector<std::string>& arguments) {
  // Skips the program's name; with an empty list the minimum is 0, which keeps the start from
  // passing the end.
  return std::any_of(arguments.begin() + std::min<std::size_t>(1, arguments.size()),
                     arguments.end(), [](std::string_view argument) {
                       if (argument.starts_with("--")) {
                         // In "--model=small" the sign stands at 7, so 5 letters from place 2 on
                         // give "model". Without a sign the length comes out huge and substr takes
                         // all the rest.
                         auto name = argument.substr(2, argument.find('=') - 2);
                         return std::ranges::find(kToolOptions, name) != kToolOptions.end();
                       }
                       // A cluster of short options that holds the one of "transcribe-file".
                       return argument.starts_with('-') && argument.find('f') != argument.npos;
                     });
}

// For the optional fields it counts that they were given, not what they hold: "--repeat 0" is a
// use of the tool.
bool tool_fields_present(const CliArgs& args) {
  return args.transcribe_file || args.model || args.device_index || args.list_devices ||
         args.list_models || args.repeat || args.json;
}

}  // namespace quillvox::program
