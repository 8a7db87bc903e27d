/*
 * Looks for newer versions on one thread, fetches and prepares them, and arranges the hand-over.
 * Requests from other threads go into one task slot, and the thread puts a look there itself when
 * none comes. A look asks the publisher and may then bring the archive, unpack it and complete its
 * speech pack; what known_ records lets a later look skip what is done. Installing only pauses
 * dictation and sets the arguments of a restart: the trial itself is arranged in leave(), after
 * the thread has ended.
 */
#include "service/update/updater.h"

#include <algorithm>
#include <utility>

#include "base/files.h"
#include "base/log.h"
#include "base/thread.h"
#include "service/update/installed_tree.h"
#include "service/update/new_version.h"
#include "service/update/trial.h"
#include "speech/fetching/stock.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using network::Failure;
using network::Trouble;

// The first look counts from the start of the thread, the later ones from the end of the task
// before. Such a look may end at once, as is_due() decides whether the publisher is asked.
constexpr auto kFirstLook = 90s, kBetweenLooks = 60s;
constexpr auto kPatience = 12s;  // with the publisher
constexpr auto kPatienceOfWhoLeaves = 3s;
constexpr auto kLongestDownload = 30min;

std::unexpected<Failure> fail(Trouble kind, std::string text) {
  return std::unexpected(Failure{kind, std::move(text)});
}

// These two obey is_due(), keep their failures from the pages, and are stopped when automatic
// updates are switched off.
bool comes_by_itself(Action action) {
  return action == Action::Look || action == Action::Online;
}

}  // namespace

// known_ is built from around_, since the parameter has been moved from by then. So around_ must
// stay declared before known_.
Updater::Updater(Around around)
    : around_(std::move(around)),
      known_({.public_key = around_.publisher.public_key,
              .program = around_.program,
              .here = around_.here,
              .folder = update_folder(around_.data)}) {}

void Updater::begin() {
  thread_ = base::start_thread("updates", [this](const std::stop_token& stop) { work(stop); });
}

// ---- The thread and its tasks ----

void Updater::work(const std::stop_token& stop) {
  // at_rest() needs what is read here. The tell() after it takes the phase out of Disabled, and
  // from then on act() accepts requests.
  known_.read();
  tell(at_rest());
  auto next_look = std::chrono::steady_clock::now() + kFirstLook;
  while (const auto task = next_task(next_look, stop)) {
    bool was_possible = true;
    try {
      if (*task == Action::Install || *task == Action::Background) {
        was_possible = install(*task == Action::Background);
      } else {
        look(*task);
        // This follows a look that wasn't due, too, so a version that is ready gets another chance
        // about once a minute.
        invite();
      }
    } catch (const std::exception& failure) {  // somebody may wait for the task, or for the next
      base::log_diagnostic(base::LogLevel::Error, std::string("no update: ") + failure.what());
      tell(Phase::Error);
    }
    {
      // The result is written and the slot emptied under one lock, so whoever waits in run() finds
      // the result when it sees the slot empty.
      std::lock_guard lock(mutex_);
      was_possible_ = was_possible;
      task_.reset();
    }
    changed_.notify_all();
    next_look = std::chrono::steady_clock::now() + kBetweenLooks;
  }
}

std::optional<Action> Updater::next_task(std::chrono::steady_clock::time_point until,
                                         const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  changed_.wait_until(lock, stop, until, [&] { return task_.has_value(); });
  if (stop.stop_requested()) return {};
  // The time ran out without a request. The look takes the slot like any other task, so run() sees
  // that the thread is occupied.
  if (!task_) task_ = Action::Look;
  // Each task gets a budget of its own, so that prefer() can stop one task and leave the thread
  // alive for the next.
  current_ = life_.child();
  return task_;
}

// False: it would interrupt somebody.
bool Updater::run(Action task) {
  std::unique_lock lock(mutex_);
  // True says only that nobody would be interrupted, not that the task was done: it is dropped
  // here.
  if (task_ || restart_) return true;
  task_ = task;
  changed_.notify_all();
  changed_.wait(lock, life_.stop_token(), [&] { return !task_; });
  return was_possible_;
}

// First the budget, which frees those who wait in run(); then the empty jthread, whose assignment
// requests a stop and joins. A second call does no harm: the destructor makes one after leave().
void Updater::stop() {
  life_.stop();
  thread_ = {};
}

UpdateView Updater::act(Action action) {
  using enum Action;
  bool was_possible = true, was_saved = true;
  // Before begin() no thread would empty the slot, and a caller would wait in run() for nothing.
  if (view_.value().phase == Phase::Disabled) return {};
  if (action == Enable || action == Disable || action == Read) {
    was_saved = prefer(action);
  } else if (action != Status) {
    was_possible = run(action);
  }
  UpdateView answer = view_.value();
  answer.busy = !was_possible;
  if (!was_saved) answer.phase = Phase::Error;
  return answer;
}

// False: it can't be saved.
bool Updater::prefer(Action preference) {
  using enum Action;
  const bool is_leaving = view_.value().phase == Phase::Installing;
  if (is_leaving || (preference != Read && !around_.here)) return false;
  const bool saved = known_.change([&](State& state) {
    if (preference == Read) {
      state.unread = false;
      return;
    }
    state.automatic = preference == Enable;
    if (state.automatic && !state.ready) state.next = 0;
  });
  if (!saved) return false;
  {
    std::lock_guard lock(mutex_);
    // A check or a download that somebody asked for goes on. Enable, for its part, only fills an
    // empty slot and doesn't wait for the look.
    if (preference == Disable && task_ && comes_by_itself(*task_)) current_.stop();
    if (preference == Enable && !task_) task_ = Look;
  }
  changed_.notify_all();
  tell({});
  return true;
}

// ---- A newer version comes ----

void Updater::look(Action why) {
  if (comes_by_itself(why) && !known_.is_due(why == Action::Online)) return;
  // Cleared before the look, as the test for missing packages below must see only what this look
  // has found.
  view_.change([](UpdateView& view) {
    view.missing_packages.reset();
    view.missing_bytes.reset();
    return true;
  });
  if (!comes_by_itself(why)) tell(Phase::Checking);
  // A check brings the version too where automatic updates are on; where they are off, only
  // Download does.
  const Done done = bring_newest(why == Action::Download);
  if (!done) {
    base::log_diagnostic(base::LogLevel::Warn, "no update: " + done.error().text);
    // Packages don't come by themselves: those are looked for with the next release, or start.
    if (!view_.value().missing_packages) known_.postpone();
  }
  // Read before tell() replaces it: the phase shows how far a failed look came. At the speech pack
  // it becomes ModelsDeferred, even if somebody asked for the look.
  const bool was_at_models = view_.value().phase == Phase::PreparingModels;
  tell(done                   ? at_rest()
       : was_at_models        ? Phase::ModelsDeferred
       : comes_by_itself(why) ? at_rest()
                              : Phase::Error);
}

Updater::Done Updater::bring_newest(bool is_asked) {
  const auto patience = current_.child(std::chrono::steady_clock::now() + kPatience);
  if (const Done asked = ask_publisher(patience); !asked) return asked;
  const auto [state, newer] = known_.now();
  const bool is_wanted = is_asked || (state.automatic && around_.here);
  // Nothing newer, or nothing wanted, is a success: look() then shows Idle or Available.
  if (!newer || !is_wanted) return {};
  if (!state.ready) {
    Done done = bring_archive(*newer);
    if (done && around_.here) done = make_program(*newer);
    if (!done) return done;
    const bool saved = known_.change([](State& now) {
      now.ready = true;
      now.failures = 0;
    });
    if (!saved) return fail(Trouble::Storage, "that a version is ready can't be written");
  }
  // Reached with an archive that was ready before, too, so another Download shows the file again
  // without fetching it.
  if (!around_.here) around_.show(known_.archive_of(*newer));
  return {};
}

Updater::Done Updater::bring_archive(const Release& release) {
  const fs::path archive = known_.archive_of(release);
  const Package& package = known_.package_of(release);
  tell(Phase::Downloading);
  if (!base::make_private_folders(archive.parent_path())) {
    return fail(Trouble::Storage, archive.string() + " can't be written");
  }
  // It is unpacked, and its speech pack may come. A full disk would end dictation.
  std::error_code error;
  // Four times the package must fit, less what is there already. For 100 MB with 30 MB present
  // that is 400 - 30 = 370 MB. The min() keeps a file that is too long, or whose size can't be
  // read, from counting for more than one package.
  const auto present = fs::exists(archive, error) ? fs::file_size(archive, error) : 0;
  const auto missing = network::missing_space(archive.parent_path(),
                                              4 * package.size - std::min(present, package.size));
  if (missing > 0) {
    view_.change([&](UpdateView& view) {
      view.missing_bytes = missing;
      return true;
    });
    return fail(Trouble::NoSpace, "there is no room for it");
  }
  const std::string name = release.version + "/" + archive.filename().string();
  return network::download({.from = request_for(around_.publisher, name),
                            .partial = archive,
                            .size = package.size,
                            .sha256 = package.sha256},
                           current_.child(std::chrono::steady_clock::now() + kLongestDownload),
                           progress_of(Phase::Downloading));
}

Updater::Done Updater::make_program(const Release& release) {
  const fs::path archive = known_.archive_of(release);
  NewVersion next(*around_.here, release.version);
  if (const Done unpacked = next.unpack(archive, current_); !unpacked) return unpacked;
  // Asked before the speech pack is fetched, so that nothing large is downloaded for a program
  // that can't run here.
  const auto packages = next.missing_packages(current_);
  if (!packages) return std::unexpected(packages.error());
  if (!packages->empty()) {
    view_.change([&](UpdateView& view) {
      view.missing_packages = *packages;
      return true;
    });
    return fail(Trouble::Content, "it needs " + *packages);
  }
  tell(Phase::PreparingModels);
  Done done =
      fetching::fetch_pack(pack::program_place(next.being_made(), around_.data), release.version,
                           current_, progress_of(Phase::PreparingModels), around_.source);
  if (done) done = next.put_in_place();
  std::error_code error;
  // The archive goes only once the program is in its place; after a failure it stays for the next
  // look. With the error code, a failed removal neither throws nor spoils the result.
  if (done) fs::remove_all(archive.parent_path(), error);
  return done;
}

Updater::Done Updater::ask_publisher(const Budget& budget) {
  const auto document = ask_for_release(around_.publisher, budget);
  if (!document) return std::unexpected(document.error());
  return known_.accept(*document)
             ? Done()
             : fail(Trouble::Content,
                    "what the publisher says isn't believed, or can't be written");
}

// ---- It takes over ----

// The main page knows whether there is something in it that would be lost.
void Updater::invite() {
  const bool has_failed = known_.now().state.failures > 0;
  if (is_ready(true) && !has_failed && around_.nobody_is_there()) around_.may_install();
}

// False: somebody dictates.
bool Updater::install(bool unseen) {
  // Asked twice, as confirm() may take seconds, in which somebody can come back or switch
  // automatic updates off.
  const auto may_go_on = [&] { return is_ready(unseen) && (!unseen || around_.nobody_is_there()); };
  if (!may_go_on()) return true;
  if (const Done confirmed = confirm(); !confirmed) {
    base::log_diagnostic(base::LogLevel::Warn, "no update: " + confirmed.error().text);
    known_.postpone();
    tell(unseen ? at_rest() : Phase::Error);
    return true;
  }
  if (!may_go_on()) return true;
  auto pause = around_.pause();
  if (!pause) return false;
  {
    std::lock_guard lock(mutex_);
    pause_ = std::move(pause);
    // Even the empty list means a restart. From here on run() takes no more tasks, until stay()
    // resets it.
    restart_.emplace();
    if (unseen) restart_->push_back("--start-hidden");
  }
  tell(Phase::Installing);
  return true;
}

// What is ready may have been withdrawn since.
Updater::Done Updater::confirm() {
  const auto before = known_.now().newer;
  // This budget is no child of life_, because leave() has stopped that one before it calls
  // confirm().
  if (const Done asked = ask_publisher(Budget::lasting(kPatienceOfWhoLeaves)); !asked) return asked;
  const auto [state, newer] = known_.now();
  if (!newer || !state.ready || newer->version != before->version) {
    return fail(Trouble::Content, before->version + " is no longer offered");
  }
  if (is_installed(*around_.here, newer->version)) return {};
  // The folder isn't there any more. With `ready` taken back, bring_newest() makes the program
  // anew.
  known_.change([](State& now) {
    now.ready = false;
    now.next = 0;
  });
  return fail(Trouble::Storage, before->version + " has gone");
}

std::optional<std::vector<std::string>> Updater::leave() {
  // Once the thread has been joined, nothing else runs tasks, and restart_ can be read without the
  // lock.
  stop();
  // A set restart_ was confirmed by install(). Otherwise an automatic version that is ready is
  // arranged for a later start, and the answer stays empty: nothing starts at once.
  if (restart_ || (is_ready(true) && confirm())) {
    const auto newer = known_.now().newer;
    if (!newer || !arrange_trial(*around_.here, newer->version)) {
      base::log_diagnostic(base::LogLevel::Warn, "Update handoff deferred");
    }
  }
  return restart_;
}

// Letting go of pause_ allows dictation again. tell() comes after the lock has been released.
void Updater::stay() {
  {
    std::lock_guard lock(mutex_);
    if (!restart_) return;
    restart_.reset();
    pause_.reset();
  }
  tell(at_rest());
}

// ---- What people see ----

bool Updater::is_ready(bool only_automatic) const {
  const auto now = known_.now();
  return around_.here && now.is_ready() && (now.state.automatic || !only_automatic);
}

Phase Updater::at_rest() const {
  const auto now = known_.now();
  return now.is_ready() ? Phase::Ready : now.newer ? Phase::Available : Phase::Idle;
}

// Without a phase, the phase and its progress stay, and only the rest is brought up to date.
void Updater::tell(std::optional<Phase> phase, std::uint64_t progress) {
  const auto [state, newer] = known_.now();
  view_.change([&](UpdateView& view) {
    if (phase) {
      view.phase = *phase;
      view.progress = phase == Phase::Ready ? 100 : progress;
    }
    view.portable = !around_.here;
    view.automatic = around_.here && state.automatic;
    view.version = newer ? std::optional(newer->version) : std::nullopt;
    view.notes = newer ? newer->notes : std::vector<std::string>();
    view.installed_notes = state.notes;
    view.unread = state.unread;
    return true;
  });
}

// It is told whenever the percentage changes.
network::Progress Updater::progress_of(Phase phase) {
  return [this, phase, told = std::uint64_t(0)](std::uint64_t present,
                                                std::optional<std::uint64_t> total) mutable {
    // 50 of 200 bytes give 25, and 200 of 200 give 99, since 100 belongs to Ready. An unknown or
    // zero total counts as 1, which avoids a division by zero and shows 99 from the first byte.
    const auto percent =
        std::min<std::uint64_t>(present * 100 / std::max(total.value_or(1), std::uint64_t(1)), 99);
    if (percent != std::exchange(told, percent)) tell(phase, percent);
  };
}

}  // namespace quillvox::update
