/*
 * Compares the arguments with one role after another and runs the first that fits: the helper
 * processes, then removal, a link, and last the command line for the tool or the application. The
 * helpers return before an instance is claimed or the application's library is loaded. That
 * library is opened with dlopen only when one of its functions is called. Where speech may be
 * recognised, the environment for the graphics driver is set first, so that it holds from the
 * beginning.
 */
#include "program/roles.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "base/data_folders.h"
#include "base/installation.h"
#include "dictation/delivery/clipboard_keeper.h"
#include "dictation/recording/quiet_playback.h"
#include "program/application.h"
#include "program/command_line.h"
#include "program/tool.h"
#include "service/update/trial.h"
#include "speech/engine/worker.h"
#include "text/editor/server.h"

namespace quillvox::program {
namespace {

int refuse_unsupported_command() {
  std::fputs("Unsupported command in this build.\n", stderr);
  return 2;
}

// A variable as a switch: absent, empty, "0", "no", "off" and "false" are off.
bool env_flag_enabled(const char* name) {
  const char* value = std::getenv(name);
  if (!value) return false;
  constexpr std::string_view kSpace = " \t\r\n\f\v";
  std::string_view text = value;
  // A value of nothing but white space is off, too. For " Off " the first letter is at 1 and the
  // last at 3, so 3 - 1 + 1 = 3 characters remain, and "Off" matches in any case.
  auto first = text.find_first_not_of(kSpace);
  if (first == text.npos) return false;
  std::string trimmed(text.substr(first, text.find_last_not_of(kSpace) - first + 1));
  for (const char* off : {"0", "no", "off", "false"}) {
    if (strcasecmp(trimmed.c_str(), off) == 0) return false;
  }
  return true;
}

// Layers that other programs hook into the graphics driver have crashed speech engines; they stay
// off unless the user decided otherwise.
void prepare_gpu_loader_environment() {
  // If the variable is there at all, even empty, the user's value stands.
  if (std::getenv("VK_LOADER_LAYERS_DISABLE")) return;
  if (env_flag_enabled("TAMSEL_KEEP_VULKAN_IMPLICIT_LAYERS")) return;
  setenv("VK_LOADER_LAYERS_DISABLE", "~implicit~", 1);
}

// Calls a function of the application's library.
template <class Function, class... Arguments>
int call_application(const char* name, const Arguments&... arguments) {
  // The caller names the function twice, as a type and as text. dlsym knows no types, so the two
  // must agree; the extern "C" on the functions keeps their names plain.
  const auto library = base::executable_path().parent_path() / kApplicationLibrary;
  void* loaded = dlopen(library.c_str(), RTLD_LAZY | RTLD_GLOBAL);
  void* function = loaded ? dlsym(loaded, name) : nullptr;
  if (!function) {
    // Tells of whichever step failed, the loading or the lookup.
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
  }
  return reinterpret_cast<Function*>(function)(arguments...);
}

int start_application(const CliArgs& args, const std::vector<std::string>& arguments) {
  // Three outcomes: an instance, null if another copy took the arguments, or an error. The error
  // isn't handled here but passed on to the application within the claim.
  const auto claim = SingleInstance::claim(runtime_folder(), base::data_root(), arguments);
  if (claim && !*claim) return 0;  // another copy runs, and does what was asked
  const auto& here = base::installation();
  // The locks are handed down from the callback, at the moment the other version is to take over.
  // If it does, this process is done.
  if (claim && here && update::try_next_version(*here, (*claim)->data(), arguments, [&] {
        (*claim)->hand_down();
      })) {
    return 0;
  }
  return call_application<decltype(quillvox_run_application)>("quillvox_run_application", args,
                                                              claim);
}

}  // namespace

int run_role(const std::vector<std::string>& arguments, bool offers_tool) {
  if (arguments.size() >= 2 && arguments[1] == "--transcribe-worker") {
    // The worker itself reads the second argument.
    if (arguments.size() > 3 || (arguments.size() == 3 && arguments[2] != "--cpu-only")) {
      return refuse_unsupported_command();
    }
    prepare_gpu_loader_environment();
    return engine::run_transcribe_worker();
  }
  if (arguments.size() == 2 && arguments[1] == delivery::kClipboardKeeperArgument) {
    return delivery::run_clipboard_keeper();
  }
  if (arguments.size() == 2 && arguments[1] == recording::kQuietPlaybackArgument) {
    return recording::keep_playback_quiet();
  }
  if (arguments.size() >= 2 && arguments[1] == editor::kEditingServerRole) {
    return editor::become_editing_server({arguments.begin() + 2, arguments.end()});
  }
  // Only an installed program has this role. Otherwise "--remove" goes on to the checks below like
  // any other argument.
  if (arguments.size() == 2 && arguments[1] == "--remove" && base::installation()) {
    return call_application<decltype(quillvox_remove)>("quillvox_remove");
  }
  if (std::ranges::any_of(arguments, is_link)) {
    // A link has to stand alone: with a further argument there are at least three, and the process
    // ends without doing anything.
    if (arguments.size() != 2) return 0;
    prepare_gpu_loader_environment();
    return start_application({.link = arguments[1]}, arguments);
  }
  // Asked before parsing, so that an executable without the tool refuses its options instead of
  // explaining them.
  if (!offers_tool && tool_option_requested(arguments)) return refuse_unsupported_command();
  auto args = read_cli_args(arguments);
  if (!args) {
    // Help that was asked for goes to standard output with status 0, a usage error to standard
    // error with 2.
    std::fputs(args.error().text.c_str(), args.error().is_help ? stdout : stderr);
    return args.error().is_help ? 0 : 2;
  }
  prepare_gpu_loader_environment();
  return tool_fields_present(*args) ? run_tool(*args) : start_application(*args, arguments);
}

}  // namespace quillvox::program
