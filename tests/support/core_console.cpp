// Everything behind the windows, without them. Each line calls a command as one of the windows:
//
//   main get_app_settings {}
//   anyone get_app_settings           whoever may call it
//   sleep 0.5
//   choose FILE                       what file dialogs answer from now on
//
// Answers begin with "+" or "-", events with "!" and their window. It needs a desktop:
// tests/support/desktop.py --sound -- build/release/bin/core-console
#include <chrono>
#include <csignal>
#include <future>
#include <iostream>
#include <mutex>
#include <sstream>
#include <thread>

#include "base/data_folders.h"
#include "base/files.h"
#include "program/core.h"
#include "program/roles.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/dispatcher.h"
#include "windows/commands/main_window_controls.h"

using namespace quillvox;

namespace {

class NoWindow final : public commands::MainWindowControls {
 public:
  void show_main_window() override {}
  bool is_maximized() override { return false; }
  void act(commands::WindowAction) override {}
  std::optional<std::filesystem::path> choose_file(const std::optional<std::string>&) override {
    return chosen;
  }

  std::optional<std::filesystem::path> chosen;
};

}  // namespace

int main(int count, char** values) {
  // The core starts this program again to recognise speech and to keep the clipboard.
  if (count > 1) return program::run_role({values, values + count});
  std::signal(SIGPIPE, SIG_IGN);

  std::mutex output;
  const auto print = [&](const auto&... words) {
    std::lock_guard lock(output);
    ((std::cout << words << ' '), ...) << std::endl;
  };
  const auto data = base::make_own_folder(base::data_root());
  if (!data) {
    std::cerr << base::data_root() << " can't be used\n";
    return 1;
  }
  program::Core core(*data, {.send = [&](const auto&... event) { print("!", event...); },
                             .indicator = [](const auto&) {},
                             .main_in_front = [] { return false; }});
  core.begin_upkeep();
  NoWindow windows;
  core.app().add<commands::MainWindowControls>(&windows);
  const auto commands = commands::all_commands();
  commands::Dispatcher dispatcher(commands, core.app());

  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string window, name, arguments;
    words >> window >> name;
    std::getline(words >> std::ws, arguments);
    if (window == "sleep") {
      std::this_thread::sleep_for(std::chrono::duration<double>(std::stod(name)));
      continue;
    }
    if (window == "choose") {
      windows.chosen = name;
      continue;
    }
    std::promise<commands::Answer> promise;
    const auto* command = window == "anyone" ? commands.find(name) : nullptr;
    if (command) {
      promise.set_value(command->run(core.app(), {window}, arguments));
    } else {
      dispatcher.call({window}, name, arguments,
                      [&](commands::Answer answer) { promise.set_value(std::move(answer)); });
    }
    const auto answer = promise.get_future().get();
    print(answer.ok ? "+" : "-", name, answer.body);
  }
  dispatcher.stop();
  return core.prepare_exit() ? 0 : 1;
}
