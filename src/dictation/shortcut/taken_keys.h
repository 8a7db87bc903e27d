// Keys that the applications don't get while they live, and what each of them does.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

#include "dictation/shortcut/shortcut_status.h"
#include "system/keys/hotkey_manager.h"

namespace quillvox::shortcut {

// Any thread may call it. All keys must be let go of before it dies.
class TakenKeys {
 public:
  // The listener must outlive it.
  explicit TakenKeys(keys::Listener& listener);
  ~TakenKeys() { hotkeys_.close(); }

  // One of them, taken until it dies; an empty one takes nothing.
  class Key {
   public:
    Key() = default;
    Key(TakenKeys& keeper, keys::HotkeyId id) : keeper_(&keeper), id_(id) {}
    Key(Key&& other) noexcept : keeper_(std::exchange(other.keeper_, nullptr)), id_(other.id_) {}
    Key& operator=(Key&& other) noexcept {
      std::swap(keeper_, other.keeper_);
      std::swap(id_, other.id_);
      return *this;
    }
    ~Key() {
      if (keeper_) keeper_->let_go(id_);
    }

   private:
    TakenKeys* keeper_ = nullptr;
    keys::HotkeyId id_ = 0;
  };

  // `action` runs at each press, one after the other with those of the other keys, and may take its
  // time. Fails when another program has the key.
  std::expected<Key, RegistrationState> take(
      const keys::Hotkey& chord, std::function<void()> action = [] {});

 private:
  void let_go(keys::HotkeyId id);
  void serve();

  keys::HotkeyManager hotkeys_;
  std::mutex mutex_;
  std::map<keys::HotkeyId, std::function<void()>> actions_;
  std::jthread thread_;  // last member: it uses the others
};

}  // namespace quillvox::shortcut
