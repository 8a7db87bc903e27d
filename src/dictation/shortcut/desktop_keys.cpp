#include "dictation/shortcut/desktop_keys.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "base/log.h"
#include "dictation/shortcut/portal_key.h"
#include "system/portal/command_key.h"

namespace quillvox::shortcut {

using namespace std::chrono_literals;
using base::MonotonicTime;
using portal::Answer;
using std::chrono::steady_clock;

namespace {

constexpr char kDictate[] = "dictate", kCopyLast[] = "copy-last", kRepeatLast[] = "repeat-last";
constexpr char kDictationKey[] = "F9";
constexpr auto kUserTakesTime = 10min;
constexpr auto kNobodyIsAsked = 10s;
constexpr auto kPortalStarts = 1s;
constexpr auto kOlderStartEnds = {1s, 4s, 15s};  // one of ours that was killed: when to look
// How long the other keys of a chord may still be held, which would join ours: after its last one
// went up, and where nobody tells that.
constexpr auto kRestOfChord = 300ms, kUntoldRelease = 700ms;

// The one that the user has just clicked in, as the portal names it.
std::string own_window() {
  auto x = desktop::X11Connection::open();
  const auto window = x ? desktop::active_window(*x).active : 0;
  char name[16];
  std::snprintf(name, sizeof name, "x11:%x", window);
  return window == 0 ? "" : name;
}

std::string toggling_command() {
  return portal::own_command("--toggle-transcription");
}

}  // namespace

DesktopKeys::DesktopKeys(delivery::UsersDesk& desk, const settings::SettingsStore& settings,
                         DictationControl& control, LastText last_text, Texts texts)
    : desk_(desk),
      settings_(settings),
      last_text_(std::move(last_text)),
      texts_(std::move(texts)),
      handoff_(control, [] {}),
      keys_({.pressed =
                 [this](std::string_view id, bool is_down) {
                   heard_.try_send({std::string(id), is_down});
                 },
             .changed =
                 [this] {
                   if (!keys_.names().contains(kDictate)) heard_.try_send({});
                   show_soon();
                 },
             // A portal that has ended starts anew for whoever asks.
             .lost =
                 [this] {
                   pool_.post([this] {
                     if (life_.sleep_for(kPortalStarts)) bind_again();
                   });
                 }}),
      typing_changes_(
          desk.typing->allowed().subscribe([this](bool, std::uint64_t) { show_soon(); })),
      thread_(base::start_thread("desktop-keys", [this](const std::stop_token&) { follow(); })) {
  pool_.post([this] { start(); });
}

DesktopKeys::~DesktopKeys() {
  life_.stop();
  cancel_questions();
  pool_.stop();
  heard_.close();
}

// The portal may take its time to start.
void DesktopKeys::start() {
  can_type_ = portal::is_offered("RemoteDesktop");
  keeper_ = find_keeper();
  show();
  if (keeper_ == KeyKeeper::Desktop) bind_again();
}

KeyKeeper DesktopKeys::find_keeper() const {
  const bool wants_none = settings_.get_settings()->keyboard_implementation ==
                          settings::KeyboardImplementation::Nothing;
  if (wants_none) return KeyKeeper::User;
  if (portal::is_offered("GlobalShortcuts")) return KeyKeeper::Desktop;
  return portal::has_command_keys() ? KeyKeeper::Gnome : KeyKeeper::User;
}

// The user has agreed before. Where the desktop asks anew all the same, its question goes again: it
// would come out of nowhere.
void DesktopKeys::bind_again() {
  if (!desk_.permissions->get().keys) return;
  const auto bind_unasked = [this] {
    return bind({}, life_.child(steady_clock::now() + kNobodyIsAsked));
  };
  if (bind_unasked() != Answer::Agreed) return;
  for (const auto pause : kOlderStartEnds) {
    if (!life_.sleep_for(pause) || keys_.names().empty()) return;
    if (keys_.are_forgotten()) bind_unasked();
  }
}

base::OperationBudget DesktopKeys::new_question() {
  std::lock_guard lock(mutex_);
  question_.stop();
  question_ = base::OperationBudget::lasting(kUserTakesTime);
  return question_;
}

void DesktopKeys::cancel_questions() {
  std::lock_guard lock(mutex_);
  question_.stop();
}

Answer DesktopKeys::ask_for_keys() {
  if (keeper_ == KeyKeeper::Desktop) return bind(own_window(), new_question());
  if (keeper_ == KeyKeeper::User) return Answer::Unable;
  const bool done =
      portal::set_command_key(texts_("v7.product"), toggling_command(), kDictationKey);
  show();
  return done ? Answer::Agreed : Answer::Refused;
}

// All in one question: GNOME keeps only those that were bound last.
Answer DesktopKeys::bind(const std::string& window, const base::OperationBudget& patience) {
  const std::vector<portal::Key> wanted{
      {kDictate, texts_("v7.desktop.key"), kDictationKey},
      {kCopyLast, texts_("v7.helpCopyLast"), "ALT+SHIFT+c"},
      {kRepeatLast, texts_("v7.replay"), "ALT+SHIFT+v"},
  };
  const auto answer = keys_.bind(wanted, window, patience);
  if (answer != Answer::Unable && patience.status() != base::BudgetStatus::Stop) {
    desk_.permissions->update([&](auto& now) { now.keys = answer == Answer::Agreed; });
  }
  base::log_diagnostic(base::LogLevel::Info, answer == Answer::Agreed
                                                 ? "The desktop keeps the dictation key"
                                                 : "The desktop keeps no dictation key");
  return answer;
}

Answer DesktopKeys::ask_to_type() {
  return desk_.typing->ask(own_window(), new_question());
}

void DesktopKeys::stop_typing() {
  desk_.typing->give_up();
}

void DesktopKeys::follow() {
  PortalKey key(
      handoff_,
      [this] {
        const auto place = desk_.window_in_front();
        return place ? std::optional(*place) : std::nullopt;
      },
      // GNOME doesn't tell that a chord was let go when its modifier went up first. But whatever
      // else is pressed ends the repeating, such as the keys that insert the text before.
      [this](MonotonicTime since) { return is_chord() && desk_.typing->last_typed() < since; });
  std::map<std::string, MonotonicTime> actions;  // when they are due
  while (!heard_.is_closed()) {
    auto next = key.due().value_or(steady_clock::now() + 1h);
    for (const auto& [id, due] : actions) next = std::min(next, due);
    const auto heard = heard_.receive(std::max(next - steady_clock::now(), 0ns));
    const auto now = heard ? heard->time : steady_clock::now();
    key.pass(now);
    std::erase_if(actions, [&](const auto& action) {
      if (now < action.second) return false;
      pool_.post([this, id = action.first] { act(id); });
      return true;
    });
    if (!heard) continue;
    if (heard->id.empty()) {
      key.lose();
    } else if (heard->id == kDictate) {
      key.hear(heard->is_down, now);
      if (!heard->is_down && is_chord()) desk_.typing->wait_until(now + kRestOfChord);
    } else {
      actions[heard->id] = now + (heard->is_down ? kUntoldRelease : kRestOfChord);
    }
  }
  key.lose();
}

// Or a modifier alone, such as "Control_R".
bool DesktopKeys::is_chord() const {
  const auto names = keys_.names();
  const auto key = names.find(kDictate);
  if (key == names.end()) return false;
  const std::string_view name = key->second;
  return name.contains('+') || name.ends_with("_L") || name.ends_with("_R");
}

void DesktopKeys::act(const std::string& id) {
  if (id == kCopyLast) last_text_.copy();
  if (id == kRepeatLast) last_text_.insert();
}

// The desktop's answers come on a thread that mustn't wait.
void DesktopKeys::show_soon() {
  pool_.post([this] { show(); });
}

void DesktopKeys::show() {
  view_.change([this](DesktopKeysView& view) {
    const auto names = keys_.names();
    const auto name = [&](const char* id) {
      const auto found = names.find(id);
      return found == names.end() ? std::nullopt : std::optional(found->second);
    };
    const auto state = [](bool works) {
      return works ? RegistrationState::Available : RegistrationState::Unavailable;
    };
    const KeyKeeper keeper = keeper_;
    const std::string command = toggling_command();
    const auto key = keeper == KeyKeeper::Gnome ? portal::command_key(command) : name(kDictate);
    auto& access = view.access;
    access = {.keeper = keeper,
              .command = command,
              .typing = desk_.typing->is_allowed() ? TypingAccess::Allowed
                        : can_type_                ? TypingAccess::Missing
                                                   : TypingAccess::Unable,
              .copy_last = name(kCopyLast),
              .repeat_last = name(kRepeatLast)};
    // Nobody knows what key the user has chosen by themselves.
    view.shortcuts = {.record = {state(key || keeper == KeyKeeper::User), key},
                      .copy_last = state(access.copy_last.has_value()),
                      .repeat_last = state(access.repeat_last.has_value())};
    return true;
  });
}

}  // namespace quillvox::shortcut
