// Windows and notices.
#include "dictation/state/notice_store.h"
#include "windows/commands/all_commands.h"
#include "windows/commands/indicator_controls.h"
#include "windows/commands/main_window_controls.h"

namespace quillvox::commands {
namespace {

// All defaults: unknown keys are ignored, and faults in the arguments or a missing part are told
// in words instead of a fixed code.
constexpr Refusals kPlain;

// By pointer, so without a window the call does nothing and still succeeds. The commands below
// that take the window by reference are refused in that case.
void show_main_window_command(MainWindowControls* window) {
  if (window) window->show_main_window();
}

bool is_window_maximized(MainWindowControls& window) {
  return window.is_maximized();
}

void window_action(MainWindowControls& window, commands::WindowAction action) {
  window.act(action);
}

// Where the user wants to save something; they may want nothing.
std::optional<std::filesystem::path> choose_new_file(MainWindowControls& window, std::string name) {
  // An empty path is a success, not an error, so the page must expect a result without a value.
  return window.choose_file(name);
}

void dismiss_overlay_notice(IndicatorControls* indicator) {
  if (indicator) indicator->dismiss_notice();
}

std::vector<state::Notice> get_active_notices(state::NoticeStore& notices) {
  return notices.active();
}

// The code keeps a newer notice that the user hasn't seen yet.
void dismiss_notice(state::NoticeStore& notices, state::NoticeSource source,
                    state::NoticeCode code) {
  // Source and code together say which notice is meant.
  notices.clear(source, code);
}

}  // namespace

// What runs on Turn holds up the calls behind it, so these bodies must stay short. choose_new_file
// waits for the user and therefore runs on Pool.
void add_application_commands(Commands& c) {
  c.add(kPlain, "show_main_window_command", From::Pages, On::Turn, &show_main_window_command);
  c.add(kPlain, "is_window_maximized", From::Main, On::Turn, &is_window_maximized);
  c.add(kPlain, "window_action", From::Main, On::Turn, &window_action, "action");
  c.add(kPlain, "choose_new_file", From::Main, On::Pool, &choose_new_file, "name");
  c.add(kPlain, "dismiss_overlay_notice", From::Pages, On::Turn, &dismiss_overlay_notice);
  c.add(kPlain, "get_active_notices", From::Pages, On::Turn, &get_active_notices);
  c.add(kPlain, "dismiss_notice", From::Pages, On::Turn, &dismiss_notice, "source", "code");
}

}  // namespace quillvox::commands
