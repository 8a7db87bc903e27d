// The options of the program.
#pragma once

#include <cstddef>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quillvox::program {

struct CliArgs {
  bool start_hidden = false;
  bool no_tray = false;
  bool toggle_transcription = false;
  bool toggle_post_process = false;
  bool cancel = false;
  bool debug = false;
  std::string link = {};  // in place of options

  // The command-line tool's own.
  std::optional<std::filesystem::path> transcribe_file;
  std::optional<std::string> model;
  std::optional<std::size_t> device_index;
  bool list_devices = false;
  bool list_models = false;
  std::optional<std::size_t> repeat;
  bool json = false;
};

// The desktop opens links that begin with the program's identifier with it. Such an argument stands
// alone, and is no option.
bool is_link(std::string_view argument);

// The arguments are answered with a text instead of a start: help, or what is wrong with them.
struct CommandLineAnswer {
  std::string text;
  bool is_help;
};

std::expected<CliArgs, CommandLineAnswer> read_cli_args(const std::vector<std::string>& arguments);

// Whether the arguments name an option of the tool. Looks at the raw texts, so that a malformed one
// is refused in the same words.
bool tool_option_requested(const std::vector<std::string>& arguments);
bool tool_fields_present(const CliArgs& args);

}  // namespace quillvox::program
