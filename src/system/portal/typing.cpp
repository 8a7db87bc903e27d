/*
 * Types by sending key events through a "RemoteDesktop" session, which is opened when needed.
 * `ask` puts the question to the user and may bring a permission, with which `is_open` later
 * restores a session for `expect` and `send`. `mutex_` guards the session, the permission and the
 * time until which it is needed. Opening ahead and closing when idle run on the pool's one thread,
 * so callers don't wait for them.
 */
#include "system/portal/typing.h"

#include <thread>
#include <utility>

#include "system/keys/keymap.h"
#include "system/portal/session.h"

namespace quillvox::portal {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr unsigned kKeyboard = 1, kUntilRevoked = 2;
constexpr auto kNobodyIsAsked = 2s;
constexpr auto kKeysFollow = 2s;    // after they were announced
constexpr auto kKeysArrive = 50ms;  // after they were sent

}  // namespace

// A permission from an earlier run counts as allowed before any session has been opened; a refusal
// in `is_open` can take that back.
Typing::Typing(std::string permission, Keep keep)
    : keep_(std::move(keep)),
      allowed_(!permission.empty()),
      is_lasting_(!permission.empty()),
      permission_(std::move(permission)) {}

Typing::~Typing() {
  // Ends the wait in `close_when_idle`, since the pool is destroyed first and its thread has to
  // finish.
  life_.stop();
}

Answer Typing::ask(const std::string& window, const base::OperationBudget& patience) {
  std::string permission;
  auto answer = Answer::Unable;
  // The lock isn't held while the user decides, so `send` can go on with the old session.
  auto session = open(permission, window, patience, answer);
  if (!session) return answer;
  std::lock_guard lock(mutex_);
  session_ = std::move(session);
  set_permission(permission);
  // Without a lasting permission, the session itself is all there is, and it may have ended before
  // it was stored.
  allowed_.set(is_lasting_ || !session_->has_ended());
  pool_.post([this] { close_when_idle(); });
  return answer;
}

void Typing::give_up() {
  std::lock_guard lock(mutex_);
  session_.reset();
  set_permission({});
  allowed_.set(false);
}

std::shared_ptr<Session> Typing::open(std::string& permission, const std::string& window,
                                      const base::OperationBudget& patience, Answer& answer) {
  std::shared_ptr<Session> session = Session::open("RemoteDesktop", {}, [this] {
    // With a lasting permission, the end of a session takes nothing away: another can be opened.
    if (!is_lasting_) allowed_.set(false);
  });
  if (!session) return {};
  const char* const path = session->path().c_str();
  session->ask("SelectDevices", patience, [&](GVariantBuilder* options) {
    add(*options, "types", g_variant_new_uint32(kKeyboard));
    add(*options, "persist_mode", g_variant_new_uint32(kUntilRevoked));
    if (!permission.empty()) {
      add(*options, "restore_token", g_variant_new_string(permission.c_str()));
    }
    return g_variant_new("(oa{sv})", path, options);
  });
  const auto started = session->ask("Start", patience, [&](GVariantBuilder* options) {
    return g_variant_new("(osa{sv})", path, window.c_str(), options);
  });
  unsigned devices = 0;
  const char* given = "";
  if (started) {
    g_variant_lookup(started.get(), "devices", "u", &devices);
    g_variant_lookup(started.get(), "restore_token", "&s", &given);
  }
  // A restore token works once, so the one in this answer replaces the one just used. Without a
  // new one the permission becomes empty.
  permission = given;
  // The granted devices decide: 3 has the keyboard's bit and is a yes, while 2 or a missing
  // answer, which leaves 0, is a no.
  answer = devices & kKeyboard ? Answer::Agreed : Answer::Refused;
  return answer == Answer::Agreed ? session : nullptr;
}

// Callers hold `mutex_`.
bool Typing::is_open() {
  if (session_ && !session_->has_ended()) return true;
  session_.reset();
  if (permission_.empty()) return false;
  // Where nobody answers, the user has taken the permission back, and is being asked anew.
  std::string permission = permission_;
  auto answer = Answer::Unable;
  session_ = open(permission, {}, base::OperationBudget::lasting(kNobodyIsAsked), answer);
  // Unable says nothing about the permission, which is kept for the next try. After any other
  // answer the new one counts, even if it is empty.
  if (answer != Answer::Unable) set_permission(permission);
  if (!session_ && !is_lasting_) allowed_.set(false);
  return session_ != nullptr;
}

void Typing::set_permission(const std::string& permission) {
  if (std::exchange(permission_, permission) == permission) return;
  is_lasting_ = !permission.empty();
  // This runs with `mutex_` held, so `keep_` must not call `ask`, `send` or `give_up`.
  keep_(permission);
}

void Typing::expect() {
  if (!is_lasting_) return;
  pool_.post([this] {
    {
      std::lock_guard lock(mutex_);
      if (!is_open()) return;
      // If no keys follow within two seconds, the session is closed again.
      needed_until_ = steady_clock::now() + kKeysFollow;
    }
    close_when_idle();
  });
}

std::size_t Typing::send(std::span<const keys::KeyStroke> strokes) {
  std::lock_guard lock(mutex_);
  if (!is_open()) return 0;
  // The wait keeps the lock, so that another chord can't slip in before this one.
  std::this_thread::sleep_until(not_before_.load());
  const auto sent = keys::send_in_order(strokes, [this](const keys::KeyStroke& stroke) {
    // The portal wants evdev key codes, hence the subtraction, and 1 for down or 0 for up. The
    // null stands for empty options.
    return session_->tell("NotifyKeyboardKeycode",
                          g_variant_new("(oa{sv}iu)", session_->path().c_str(), nullptr,
                                        stroke.key - keys::kFirstKeyCode, unsigned{stroke.down}));
  });
  last_typed_ = steady_clock::now();
  needed_until_ = last_typed_.load() + kKeysArrive;
  pool_.post([this] { close_when_idle(); });
  return sent;
}

// GNOME warns the user as long as it is open, but Plasma at each opening: there it stays so. So it
// does without a permission, since each opening would ask.
void Typing::close_when_idle() {
  do {
    std::lock_guard lock(mutex_);
    if (!session_ || permission_.empty() || stays_open_) return;
    // In a do-while, `continue` goes to the condition: the lock is released, the thread sleeps for
    // 10 ms, and a `send` may move the time on meanwhile.
    if (steady_clock::now() < needed_until_) continue;
    session_.reset();
    return;
  } while (life_.sleep_for(10ms));
}

}  // namespace quillvox::portal
