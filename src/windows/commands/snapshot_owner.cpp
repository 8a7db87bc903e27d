/*
 * Collects the product state, numbers it by its content and publishes it from a thread of its own.
 * `wake` sets a flag, and `run` takes it, builds and publishes if the revision is new; others may
 * call `build` as well. `build` takes `request_mutex_` while it holds `build_mutex_`, so nothing
 * may take them the other way round.
 */
#include "windows/commands/snapshot_owner.h"

#include <exception>
#include <utility>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::commands {
namespace {

constexpr int kAttempts = 3;

template <class Part>
records::Counter revision_of(const std::optional<Part>& part) {
  return part ? part->revision : records::Counter{};
}

}  // namespace

SnapshotOwner::SnapshotOwner(Collect collect, Publish publish)
    : collect_(std::move(collect)),
      publish_(std::move(publish)),
      thread_(base::start_thread("snapshot", [this](std::stop_token stop) { run(stop); })) {}

SnapshotOwner::~SnapshotOwner() = default;

std::expected<Snapshot, profile::Refused> SnapshotOwner::build() {
  std::lock_guard lock(build_mutex_);
  auto snapshot = collect_();
  for (int attempt = 1;
       attempt < kAttempts && !snapshot && snapshot.error() == profile::Refused::Superseded;
       attempt++)
    snapshot = collect_();
  if (!snapshot) return snapshot;

  snapshot->domain_revisions = {revision_of(snapshot->capture), revision_of(snapshot->access),
                                revision_of(snapshot->microphone_test)};
  {
    std::lock_guard request(request_mutex_);
    if (open_last_) snapshot->tray_open_last = open_last_;
  }
  // Cleared before comparing, so that the number itself doesn't count as a change. The first
  // content gets 1, the same again stays at 1, a different one gets 2.
  snapshot->revision = {};
  std::string content = records::to_json(*snapshot);
  if (content != previous_) {
    previous_ = std::move(content);
    revision_++;
  }
  snapshot->revision = {revision_};
  return snapshot;
}

void SnapshotOwner::ask_to_open(const state::ResultView& last) {
  {
    std::lock_guard lock(request_mutex_);
    // A fresh id each time, so asking again for the same result changes the content and is
    // published.
    open_last_ = {base::Uuid::random(), last.id, last.revision};
  }
  wake();
}

void SnapshotOwner::taken(const base::Uuid& request) {
  {
    std::lock_guard lock(request_mutex_);
    if (!open_last_ || open_last_->request_id != request) return;
    open_last_.reset();
  }
  wake();
}

void SnapshotOwner::wake() {
  {
    std::lock_guard lock(wake_mutex_);
    changed_ = true;
  }
  woken_.notify_one();
}

void SnapshotOwner::run(std::stop_token stop) {
  std::uint64_t published = 0;
  for (;;) {
    {
      std::unique_lock lock(wake_mutex_);
      if (!woken_.wait(lock, stop, [&] { return changed_; })) return;
      // Cleared before building: a `wake` during the build then brings another round.
      changed_ = false;
    }
    try {
      auto snapshot = build();
      // Compared with what was published last, since another caller's `build` may have raised the
      // revision already.
      if (!snapshot || snapshot->revision.value == published) continue;
      published = snapshot->revision.value;
      publish_(*snapshot);
    } catch (const std::exception& error) {
      // The next change publishes again.
      base::log_diagnostic(base::LogLevel::Error,
                           std::string("The product state was not published: ") + error.what());
    }
  }
}

}  // namespace quillvox::commands
