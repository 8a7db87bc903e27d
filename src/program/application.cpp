#include "program/application.h"

#include <gtk/gtk.h>
#include <malloc.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "base/data_folders.h"
#include "base/installation.h"
#include "base/log.h"
#include "program/end_requests.h"
#include "program/front.h"
#include "program/messages.h"
#include "program/profile_parts.h"
#include "system/desktop/entries.h"
#include "windows/web/pages.h"

namespace quillvox::program {

namespace {

void open_log(const CliArgs& args) {
  const char* filter = std::getenv("TAMSEL_LOG");
  if (filter && *filter) {
    auto level = base::parse_log_filter(filter);
    base::set_console_log_level(level.value_or(base::LogLevel::Info));
    if (!level) base::log_diagnostic(base::LogLevel::Warn, "TAMSEL_LOG is no log filter");
  }
  if (args.debug) base::set_file_log_level(base::LogLevel::Trace);
  base::open_log_file(base::log_folder());
}

// Before any thread starts, since threads read the environment at any time.
void prepare_environment(bool debug) {
  setenv("HF_HOME", base::model_cache_path().c_str(), 1);
  // Graphics drivers and fonts keep caches of their own, which belong to the program that is
  // carried along.
  if (auto& root = base::portable_state().portable_root) {
    setenv("XDG_CACHE_HOME", (*root / "cache").c_str(), 1);
  }
  // Whoever reaches the inspector reads every text that the pages show.
  if (!debug) {
    unsetenv("WEBKIT_INSPECTOR_SERVER");
    unsetenv("WEBKIT_INSPECTOR_HTTP_SERVER");
  }
  setenv("GDK_BACKEND", "x11", 1);  // only there can the indicator be placed and keys be heard
  // Some sixty threads that wait most of the time would each fill a heap of their own.
  mallopt(M_ARENA_MAX, 2);
}

// In the place of this process, whose lock and socket go with it. Returns only if it can't.
void start_anew(std::vector<std::string> arguments) {
  const std::string program = base::lasting_path();
  arguments.insert(arguments.begin(), program);
  std::vector<char*> words;
  for (auto& word : arguments) words.push_back(word.data());
  words.push_back(nullptr);
  execv(program.c_str(), words.data());
}

}  // namespace

extern "C" int quillvox_run_application(const CliArgs& args, const SingleInstance::Claim& claim) {
  prepare_environment(args.debug);
  if (!claim) return refuse_start(claim.error());
  open_log(args);
  if (auto checked = check_data((*claim)->data()); !checked) return refuse_start(checked.error());
  if (!gtk_init_check(nullptr, nullptr)) {
    (void)desktop::keep_menu_entry();  // there may be a desktop later
    std::fprintf(stderr,
                 "Parlomo needs an X11 display. Without one, this turns a recording into text:\n\n"
                 "    %s --transcribe-file speech.wav\n",
                 base::lasting_path().replace_filename("quillvox-tool").c_str());
    return 1;
  }
  // Heard from now on, and acted on in the main loop: dictations begin before the windows stand.
  windows::built_pages();  // with the icon
  gtk_window_set_default_icon_name("quillvox");
  Front* running = nullptr;
  on_end_signals([&] { running->request_exit(); });
  int status = 0;
  std::optional<std::vector<std::string>> next_start;
  {
    Front front(**claim, args);
    running = &front;
    status = front.run(args.start_hidden || front.settings().start_hidden, args.link);
    next_start = front.next_start();
  }
  if (next_start) start_anew(std::move(*next_start));
  return status;
}

}  // namespace quillvox::program
