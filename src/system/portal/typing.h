// Typing on Wayland: the desktop presses the keys, once the user has allowed it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/budget.h"
#include "base/thread.h"
#include "base/watch.h"
#include "system/keys/key_sender.h"
#include "system/portal/portal.h"

namespace quillvox::portal {

class Session;

// Any thread may call it.
class Typing final : public keys::KeySender {
 public:
  // The permission is the desktop's proof that the user has agreed: whoever has it can type without
  // a question. `keep` gets each new one, and an empty one when it holds no longer.
  using Keep = std::function<void(const std::string& permission)>;
  Typing(std::string permission, Keep keep);
  ~Typing() override;

  // Asks the user and waits for the answer. `window` is the one that they have clicked in, as in
  // "x11:80001b"; without it, the question may lie behind it.
  Answer ask(const std::string& window, const base::OperationBudget& patience);
  // The user takes the permission back.
  void give_up();

  // Subscribers mustn't wait.
  base::Watch<bool>& allowed() { return allowed_; }

  // None of these asks anybody.
  bool is_allowed() const override { return allowed_.value(); }
  void expect() override;
  std::size_t send(std::span<const keys::KeyStroke> strokes) override;

  // The user may hold other keys until then, which would join ours.
  void wait_until(base::MonotonicTime time) { not_before_ = time; }
  base::MonotonicTime last_typed() const { return last_typed_; }

 private:
  std::shared_ptr<Session> open(std::string& permission, const std::string& window,
                                const base::OperationBudget& patience, Answer& answer);
  bool is_open();
  void set_permission(const std::string& permission);
  void close_when_idle();

  const Keep keep_;
  const bool stays_open_ = is_desktop("KDE");
  base::Watch<bool> allowed_;
  std::atomic<bool> is_lasting_;  // there is a permission
  std::atomic<base::MonotonicTime> not_before_ = base::MonotonicTime();
  std::atomic<base::MonotonicTime> last_typed_ = base::MonotonicTime();

  std::mutex mutex_;  // held while it types: two chords must not mix
  std::string permission_;
  std::shared_ptr<Session> session_;
  base::MonotonicTime needed_until_;

  const base::OperationBudget life_;
  base::TaskPool pool_{1, "typing"};  // last member: it uses the others
};

}  // namespace quillvox::portal
