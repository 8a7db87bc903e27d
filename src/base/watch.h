// A value that threads can wait on: it has a revision that grows with every change.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace quillvox::base {

// Ends a subscription when it dies; afterwards the callback is neither running nor called again.
class Subscription {
 public:
  Subscription() = default;
  explicit Subscription(std::function<void()> end) : end_(std::move(end)) {}
  Subscription(Subscription&& other) noexcept : end_(std::exchange(other.end_, nullptr)) {}
  Subscription& operator=(Subscription&& other) noexcept {
    std::swap(end_, other.end_);
    return *this;
  }
  ~Subscription() {
    if (end_) end_();
  }

 private:
  std::function<void()> end_;
};

// Any thread may call any member. The watch must outlive its subscriptions.
template <class T>
class Watch {
 public:
  struct Seen {
    T value;
    std::uint64_t revision;
  };

  explicit Watch(T value = {}) : value_(std::move(value)) {}

  Seen get() const {
    std::lock_guard lock(mutex_);
    return {value_, revision_};
  }
  T value() const { return get().value; }

  void set(T value) {
    change([&](T& current) {
      current = std::move(value);
      return true;
    });
  }

  // Lets `change` edit the value under the lock. When it answers false nothing happened and nobody
  // is told.
  template <class F>
  bool change(F&& change) {
    std::lock_guard calls(callbacks_mutex_);  // subscribers see the changes in their order
    Seen now;
    {
      std::lock_guard lock(mutex_);
      if (!change(value_)) return false;
      now = {value_, ++revision_};
    }
    changed_.notify_all();
    for (auto& [id, callback] : callbacks_) callback(now.value, now.revision);
    return true;
  }

  // Waits until the revision is newer than `seen`; nothing when the token was stopped first.
  std::optional<Seen> wait_newer(std::uint64_t seen, std::stop_token stop) const {
    std::unique_lock lock(mutex_);
    if (!changed_.wait(lock, stop, [&] { return revision_ > seen; })) return {};
    return Seen{value_, revision_};
  }

  // Called after every later change, on the thread that made it. It must be short and must not
  // touch this watch.
  [[nodiscard]] Subscription subscribe(std::function<void(const T&, std::uint64_t)> callback) {
    std::lock_guard calls(callbacks_mutex_);
    auto id = next_id_++;
    callbacks_.emplace(id, std::move(callback));
    return Subscription([this, id] {
      std::lock_guard lock(callbacks_mutex_);
      callbacks_.erase(id);
    });
  }

 private:
  mutable std::mutex mutex_;
  mutable std::condition_variable_any changed_;
  T value_;
  std::uint64_t revision_ = 0;
  std::mutex callbacks_mutex_;
  std::map<std::uint64_t, std::function<void(const T&, std::uint64_t)>> callbacks_;
  std::uint64_t next_id_ = 0;
};

}  // namespace quillvox::base
