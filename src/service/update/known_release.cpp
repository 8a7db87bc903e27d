/*
 * Keeps one remembered State under a mutex, with a copy on the disk, and derives from it which
 * release is newer and meant for this computer. A document enters through accept, which verifies
 * it, weighs it against the remembered one and stores it through change. The envelope is stored as
 * it came and verified again in each derive, so the file is believed no more than the network.
 * read comes first: until then now_ holds a fresh State with a random seed, and a change would
 * write that over the file.
 */
#include "service/update/known_release.h"

#include <algorithm>

#include "base/random.h"
#include "base/time.h"
#include "service/update/installed_tree.h"
#include "service/update/trial.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;

// Between two looks, so that not all people ask at the same time.
constexpr std::uint64_t kShortestWait = 42'600, kLongestWait = kShortestWait + 5 * 255;

// A clock set before 1970 counts as 0; a negative number would become a huge unsigned one.
std::uint64_t seconds_now() {
  return std::uint64_t(std::max<std::int64_t>(0, base::unix_seconds(base::Clock::system().utc())));
}

Version version_in(const fs::path& program) {
  const auto tree = InstalledTree::read(program);
  return tree ? tree->version : parse_version(base::kVersion).value_or(Version{});
}

}  // namespace

// own_ is read from around_.program, so around_ must stay declared before own_.
KnownRelease::KnownRelease(Around around)
    : around_(std::move(around)), own_(version_in(around_.program)) {}

void KnownRelease::read() {
  Now before = derive(read_state(around_.folder));
  const std::string own = to_text(own_);
  // Another version wrote the state. If the remembered envelope describes this one, its notes are
  // now to be shown; otherwise, as after an install by hand, there are none. A look is due at
  // once.
  if (before.state.version != own) {
    const auto installed = verify_release(base::as_bytes(before.state.envelope), around_.public_key,
                                          base::Clock::system().utc());
    const bool is_this = installed && installed->version == own;
    before.state.notes = is_this ? installed->notes : std::vector<std::string>();
    before.state.unread = is_this;
    before.state.version = own;
    before.state.next = 0;
  }
  if (before.newer && !(before.state.ready && is_there(*before.newer))) {
    before.state.ready = false;
    before.state.next = 0;  // its download goes on
  }
  // The edits above touch neither envelope nor seed, so `newer` still fits the state.
  std::lock_guard lock(mutex_);
  write_state(around_.folder, before.state);
  now_ = std::move(before);
}

KnownRelease::Now KnownRelease::now() const {
  std::lock_guard lock(mutex_);
  return now_;
}

bool KnownRelease::accept(const std::string& document) {
  const auto now = base::Clock::system().utc();
  const auto release = verify_release(base::as_bytes(document), around_.public_key, now);
  if (!release) return false;
  const State state = this->now().state;
  // A remembered envelope that no longer verifies counts as none, and then no serial holds the new
  // document back.
  const auto before = verify_release(base::as_bytes(state.envelope), around_.public_key, now);
  const bool is_same = document == state.envelope;
  // With serial 7 known, another document with 7 is refused and one with 8 passes. The very same
  // document passes again and only renews the times.
  if (before && !is_same && release->serial <= before->serial) return false;

  // A document that only raises the rollout keeps the archive that is already here.
  const bool is_other = !before || before->version != release->version ||
                        package_of(*before).sha256 != package_of(*release).sha256;
  const bool accepted = change([&](State& next) {
    next.envelope = document;
    const bool is_offered = derive(next).newer.has_value();
    next.ready = next.ready && !is_other && is_offered;
    // Failures stay counted only while the same document is offered and still not ready, so a
    // download that keeps failing waits longer each time.
    if (!is_same || next.ready || !is_offered) next.failures = 0;
    if (release->version == to_text(own_)) next.notes = release->notes;
    next.checked = seconds_now();
    // One random byte adds 0 to 1275 seconds: the wait is between 42,600 and 43,875.
    next.next = next.checked + kShortestWait + 5 * base::random_bytes<1>()[0];
  });
  // Only after the new state is written, so a failed write leaves the old release's files in
  // place.
  if (accepted && before && (is_other || release->rollout == 0)) forget(*before, state.ready);
  return accepted;
}

// `edit` runs with the mutex held, so it must not call now() or change(), which would lock it
// again. The disk comes first: now_ follows only what was written.
bool KnownRelease::change(const std::function<void(State&)>& edit) {
  std::lock_guard lock(mutex_);
  State next = now_.state;
  edit(next);
  if (!write_state(around_.folder, next)) return false;
  now_ = derive(std::move(next));
  return true;
}

void KnownRelease::postpone() {
  change([](State& state) {
    state.next = seconds_now() + (state.failures == 0 ? 300 : state.failures == 1 ? 900 : 3600);
    // One more than 255 would wrap to 0 and bring back the shortest wait.
    if (state.failures < 255) ++state.failures;
  });
}

bool KnownRelease::is_due(bool also_after_failure) const {
  const State state = now().state;
  const auto now = seconds_now();
  // No wait set here is longer than kLongestWait. A time further ahead comes from a clock that was
  // wrong and has been set back since.
  const bool was_clock_wrong = state.next > now + kLongestWait;
  return now >= state.next || was_clock_wrong || (also_after_failure && state.failures > 0);
}

fs::path KnownRelease::archive_of(const Release& release) const {
  return around_.folder / release.version / (around_.here ? kSetupArchive : kPortableArchive);
}

const Package& KnownRelease::package_of(const Release& release) const {
  return around_.here ? release.setup : release.portable;
}

// Takes no lock, so that change can call it, also from within an edit, while it holds the mutex.
KnownRelease::Now KnownRelease::derive(State state) const {
  Now now{std::move(state), {}};
  auto release = verify_release(base::as_bytes(now.state.envelope), around_.public_key,
                                base::Clock::system().utc());
  if (release && parse_version(release->version) > own_ && is_chosen(*release, now.state.seed) &&
      !(around_.here && has_failed(*around_.here, release->version))) {
    now.newer = std::move(*release);
  }
  return now;
}

bool KnownRelease::is_there(const Release& release) const {
  std::error_code error;
  return around_.here ? is_installed(*around_.here, release.version)
                      : fs::exists(archive_of(release), error);
}

void KnownRelease::forget(const Release& release, bool was_ready) const {
  std::error_code error;
  // Each version has a folder of its own here, which goes with its archive.
  fs::remove_all(archive_of(release).parent_path(), error);
  if (was_ready && around_.here) remove_version(*around_.here, release.version);
}

}  // namespace quillvox::update
