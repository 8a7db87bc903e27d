// Everything behind the windows, without them. Each line calls a command as one of the windows:
//
//   main get_app_settings {}
//   anyone get_app_settings           whoever may call it
//   sleep 0.5
//   choose FILE                       what file dialogs answer from now on
//   front yes                         the user works in the main window, or with "no" elsewhere
//   names                             of all commands
//
// Answers begin with "+" or "-", events with "!" and their window. It needs a desktop:
// tests/support/desktop.py --sound -- build/release/bin/core-console
#include <atomic>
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
#include "windows/commands/indicator_controls.h"
#include "windows/commands/main_window_controls.h"
#include "windows/commands/practice_controls.h"
#include "windows/commands/tray_controls.h"

using namespace quillvox;

namespace {

// In place of the windows, of which there is none.

class NoWindow final : public commands::MainWindowControls {
 public:
  void show_main_window() override {}
  bool is_maximized() override { return false; }
  void act(commands::WindowAction) override {}
  std::optional<std::filesystem::path> choose_file(const std::optional<std::string>&) override {
    // Empty until the first "choose" line.
    return chosen;
  }

  std::optional<std::filesystem::path> chosen;
};

// Accepts the indicator's actions and does nothing, so that commands which need an indicator can
// run.
class NoIndicator final : public commands::IndicatorControls {
  void copy_surface(std::uint64_t, bool) override {}
  void act(std::uint64_t, commands::IndicatorAction) override {}
  void dismiss_notice() override {}
  void act(const base::Uuid&, commands::LearningAction) override {}
};

// Shows the same session for as long as the program runs, because its id is drawn once, when the
// object is made.
class OpenTray final : public commands::TrayControls {
  std::optional<commands::TrayShowing> showing() override { return showing_; }
  void close(const base::Uuid&) override {}
  void open_main_window(std::string) override {}
  void quit() override {}

  const commands::TrayShowing showing_{.session = base::Uuid::random()};
};

// Answers each request with success and keeps no state: ids are drawn at random and aren't
// compared when they come back.
class EmptyPractice final : public commands::PracticeControls {
  Result<base::Uuid> open() override { return base::Uuid::random(); }
  Result<void> close(const base::Uuid&) override { return {}; }
  Result<records::Counter> placement(const base::Uuid&) override { return records::Counter{1}; }
  Result<void> place(const base::Uuid&, const commands::PracticeLayout&) override { return {}; }
  Result<bool> show_example(const base::Uuid&, bool) override { return true; }
  Result<void> enter(const base::Uuid&, bool) override { return {}; }
  Result<recordings::DictationId> dictate(const base::Uuid&, state::DictationStyle) override {
    return recordings::DictationId{base::Uuid::random(), 1};
  }
  Result<void> join(const base::Uuid&) override { return {}; }
};

}  // namespace

int main(int count, char** values) {
  // The core starts this program again to recognise speech and to keep the clipboard.
  if (count > 1) return program::run_role({values, values + count});
  // Writing to a pipe whose reader has gone then fails with an error instead of ending the
  // process.
  std::signal(SIGPIPE, SIG_IGN);

  std::mutex output;
  // Events may be printed from the core's threads while this one prints an answer. The lock keeps
  // lines whole, and std::endl flushes each one, so a script reading the output gets it at once.
  const auto print = [&](const auto&... words) {
    std::lock_guard lock(output);
    ((std::cout << words << ' '), ...) << std::endl;
  };
  const auto data = base::make_own_folder(base::data_root());
  if (!data) {
    std::cerr << base::data_root() << " can't be used\n";
    return 1;
  }
  // Declared before the core, as the output lock is, because the core's callbacks refer to both
  // until it is destroyed.
  std::atomic<bool> in_front = false;
  program::Core core(*data, {.send = [&](const auto&... event) { print("!", event...); },
                             .indicator = [](const auto&) {},
                             .main_in_front = [&] { return in_front.load(); }});
  core.begin_upkeep();
  NoWindow windows;
  NoIndicator indicator;
  OpenTray tray;
  EmptyPractice practice;
  // Registered under the interfaces' types, not the classes' own, as the commands know only the
  // interfaces.
  core.app().add<commands::MainWindowControls>(&windows);
  core.app().add<commands::IndicatorControls>(&indicator);
  core.app().add<commands::TrayControls>(&tray);
  core.app().add<commands::PracticeControls>(&practice);
  const auto commands = commands::all_commands();
  commands::Dispatcher dispatcher(commands, core.app());

  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string window, name, arguments;
    // The first two words are split off and the rest of the line is kept as it is, blanks
    // included. "main get_app_settings {}" gives "main", "get_app_settings" and "{}"; for "sleep
    // 0.5" the name holds the seconds.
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
    if (window == "front") {
      // Anything but "yes" counts as elsewhere.
      in_front = name == "yes";
      continue;
    }
    if (window == "names") {
      std::vector<std::string> names;
      for (const auto& [each, command] : commands.all()) names.push_back(each);
      print("+", "names", records::to_json(names));
      continue;
    }
    std::promise<commands::Answer> promise;
    // "anyone" runs the command directly on this thread, past the dispatcher. A name that isn't
    // found gives null and goes to the dispatcher like the other calls, so it is answered there.
    const auto* command = window == "anyone" ? commands.find(name) : nullptr;
    if (command) {
      promise.set_value(command->run(core.app(), {window}, arguments));
    } else {
      // The answer comes through a callback. The callback may use the promise by reference because
      // this round of the loop waits for the answer before the promise goes away; so commands run
      // one after another, in the order of the lines.
      dispatcher.call({window}, name, arguments,
                      [&](commands::Answer answer) { promise.set_value(std::move(answer)); });
    }
    const auto answer = promise.get_future().get();
    // A default Answer has the type of JSON. Bodies of that type are printed in full; of others
    // only the type is shown.
    const bool is_json = answer.type == commands::Answer().type;
    print(answer.ok ? "+" : "-", name, is_json ? answer.body : records::to_json(answer.type));
  }
  // Reached when the input ends. The dispatcher stops before the core prepares its exit, and the
  // exit status tells whether that worked.
  dispatcher.stop();
  return core.prepare_exit() ? 0 : 1;
}
