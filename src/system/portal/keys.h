// Keys of the program's own that the desktop keeps for it, on Wayland: they work in every window.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/budget.h"
#include "system/portal/portal.h"

namespace quillvox::portal {

class Session;

struct Key {
  std::string id;
  std::string label;     // what the desktop's question calls it
  std::string proposal;  // as in "F9" or "ALT+SHIFT+c"; the user may choose another one
};

// Any thread may call it.
class Keys {
 public:
  // These come on a thread that mustn't wait.
  struct Listener {
    std::function<void(std::string_view id, bool is_down)> pressed;
    std::function<void()> changed;  // what `names` answers
    std::function<void()> lost;     // the portal has ended, or keeps the keys no longer
  };
  explicit Keys(Listener listener);
  ~Keys();

  // Asks the user for all of them, unless they have agreed before. `window` is the one that they
  // have clicked in, as in "x11:80001b"; it is empty if they haven't, as when the program starts.
  Answer bind(const std::vector<Key>& keys, const std::string& window,
              const base::OperationBudget& patience);

  // What the desktop calls the keys that work now, such as "F9", by their ids.
  using Names = std::map<std::string, std::string, std::less<>>;
  Names names() const;

  // Whether the desktop has forgotten them without a word. Plasma does so when an older session of
  // ours ends after this one began, as that of a program which was killed.
  bool are_forgotten() const;

 private:
  Answer bind_once(const std::vector<Key>& keys, const std::string& window,
                   const base::OperationBudget& patience);
  void set_names(Names names);

  const Listener listener_;
  std::mutex binding_;
  mutable std::mutex mutex_;
  Names names_;
  std::unique_ptr<Session> session_;  // last member: it calls back
};

}  // namespace quillvox::portal
