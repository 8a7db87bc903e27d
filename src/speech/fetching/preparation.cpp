/*
 * Answers dictation and the user from state under one mutex, while a single thread does the slow
 * work in passes. A request writes a wish to the place, then begin_anew stops the running pass's
 * budget and wakes the thread, which reads that wish. The thread reports through tell, which drops
 * the news of a stopped pass; as stopping and telling both happen under the mutex, an overtaken
 * pass can't overwrite newer state. Without a pack the news goes to the preparation's view, and
 * with one to the update's.
 */
#include "speech/fetching/preparation.h"

#include <algorithm>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::fetching {
namespace {

using pack::PreparationError;
using pack::PreparationView;

const char* code_of(PreparationError error) {
  switch (error) {
    case PreparationError::Unprovisioned:
      return "pack_unprovisioned";
    case PreparationError::Integrity:
      return "integrity_failed";
    case PreparationError::Missing:
      return "pack_incomplete";
    case PreparationError::Network:
      return "download_interrupted";
    case PreparationError::Access:
      return "pack_access_required";
    case PreparationError::Storage:
    case PreparationError::Stale:
      break;
  }
  return "preparation_interrupted";
}

const char* code_of(network::Trouble trouble) {
  switch (trouble) {
    case network::Trouble::Offline:
      return "offline";
    case network::Trouble::Interrupted:
      return "download_interrupted";
    case network::Trouble::Server:
      return "server";
    case network::Trouble::Content:
      return "integrity_failed";
    case network::Trouble::NoSpace:
      return "no_space";
    case network::Trouble::SignIn:
      return code_of(PreparationError::Access);
    case network::Trouble::Storage:
    case network::Trouble::Stopped:
      break;
  }
  return "preparation_interrupted";
}

}  // namespace

Preparation::Problem::Problem(PreparationError why) : error(why), code(code_of(why)) {}
// `error` keeps its default of Network here, whatever the trouble; only the code tells the kinds
// apart.
Preparation::Problem::Problem(network::Trouble trouble, std::uint64_t space)
    : code(code_of(trouble)), missing_space(space) {}

Preparation::Preparation(Around around) : around_(std::move(around)) {
  {
    std::lock_guard lock(mutex_);
    begin_anew();
  }
  // Started last, when the first pass is already wanted and all that run() uses exists.
  thread_ = base::start_thread("pack-inventory", [this](std::stop_token stop) { run(stop); });
}

void Preparation::stop() {
  // The request wakes a waiting thread and, through the callback in run(), stops the budget of a
  // pass. Once joined, the thread isn't joinable, so a second call does nothing.
  thread_.request_stop();
  if (thread_.joinable()) thread_.join();
}

// ---- For dictation ----

std::expected<Preparation::Pack, PreparationError> Preparation::ready() {
  Pack pack;
  bool is_replaced = false;
  {
    std::lock_guard lock(mutex_);
    // Somebody brought another model, follows one, or went back.
    const auto found = deployments();
    // Stores the new facts at once, so one replacement starts one new pass and not one for each
    // call.
    is_replaced = std::exchange(deployments_, found) != found;
    // Read before begin_anew, which sets the failure to Stale; the caller learns why there was no
    // pack.
    const auto failure = failure_;
    const auto view = view_.value();
    // What can't be fetched may have been mended since, by an update of the program for one.
    const bool has_given_up = view.phase == Phase::Failed && view.total_bytes.value == 0;
    // A replaced deployment starts a pass even with a pack in use, and that pack still serves this
    // call. After giving up, a new pass starts only if none is running.
    if (is_replaced || (has_given_up && !budget_.may_continue())) begin_anew();
    if (!pack_) return std::unexpected(failure);
    pack = pack_;
  }
  // Outside the mutex, so a slow recheck doesn't hold up the thread or the user's requests.
  const auto checked = pack->recheck();
  if (checked) return pack;
  base::log_diagnostic(base::LogLevel::Warn, "the speech pack changed since it was checked");
  std::lock_guard lock(mutex_);
  const auto error = is_replaced ? PreparationError::Stale : checked.error();
  // The thread may have put another pack in place during the recheck, and that one must stay. The
  // reset comes first because begin_anew leaves the view alone while there is a pack.
  if (pack_ == pack) {
    pack_.reset();
    begin_anew();
  }
  return std::unexpected(error);
}

// ---- What people ask for ----

Preparation::Answer Preparation::ask(Wish wish, const std::optional<std::string>& id,
                                     const std::optional<std::string>& revision) {
  std::lock_guard lock(mutex_);
  const auto* place = wanted_place();
  if (!place) return std::unexpected(Refusal::Unprovisioned);
  const PreparationView now = view_.value();
  if (id && *id != now.id.text()) return std::unexpected(Refusal::Overtaken);
  if (now.phase == Phase::Ready) return {};
  // The revision grows with each change of the view, so a confirmation counts only for exactly the
  // size that was shown.
  if (revision && (now.phase != Phase::AwaitingConfirmation ||
                   *revision != std::to_string(now.revision.value))) {
    return std::unexpected(Refusal::Overtaken);
  }
  // Written before any pass begins, since the pass takes its orders from the file.
  if (!write_wish(*place, wish)) return std::unexpected(Refusal::Storage);
  const bool runs = now.phase == Phase::Downloading || now.phase == Phase::Preparing;
  if (wish == Wish::Fetch) {
    // A running download already does what is wanted, and starting anew would only interrupt it.
    if (!runs) begin_anew();
  } else if (now.phase != Phase::Paused) {
    // Stopped first, so the pass can't replace the paused view with news of its own.
    budget_.stop();
    failure_ = PreparationError::Network;
    change_view([](PreparationView& view) {
      view.phase = Phase::Paused;
      view.can_retry = true;
      view.error_code.reset();
    });
  }
  return {};
}

PreparationView Preparation::cancel(const std::string& id) {
  std::lock_guard lock(mutex_);
  // Does something only while a pass runs without a pack and the caller saw this very preparation.
  // The wish stays as it is, so a later pass may go on with it.
  if (!pack_ && budget_.may_continue() && view_.value().id.text() == id) {
    budget_.stop();
    failure_ = PreparationError::Network;
    change_view([](PreparationView& view) {
      view.phase = Phase::Failed;
      view.can_retry = true;
      view.error_code = code_of(PreparationError::Stale);
    });
  }
  return view_.value();
}

void Preparation::fetch_update() {
  std::lock_guard lock(mutex_);
  const auto now = update_.value();
  const auto* place = wanted_place();
  // The wish is written last, only once there is an update to fetch that isn't coming already.
  if (!now || now->phase == "downloading" || !place || !write_wish(*place, Wish::Fetch)) return;
  update_.set(PackUpdate{"downloading", now->bytes});
  begin_anew();
}

// ---- What is told ----

void Preparation::begin_anew() {
  // The old pass ends early, and the flag makes the thread begin another as soon as it returns.
  budget_.stop();
  pass_wanted_ = true;
  wake_.notify_all();
  if (pack_) return;
  failure_ = PreparationError::Stale;
  change_view([](PreparationView& view) {
    // A new id makes requests that refer to the earlier preparation count as overtaken.
    view.id = base::Uuid::random();
    view.phase = Phase::Checking;
    view.can_retry = false;
    view.error_code.reset();
    view.missing_bytes.reset();
  });
}

std::vector<std::optional<base::FileFacts>> Preparation::deployments() const {
  std::vector<std::optional<base::FileFacts>> found;
  for (const auto& place : around_.places) {
    const auto facts = base::facts_of_path(place.deployment);
    // A missing file still takes its position, so appearing and vanishing both change the list.
    found.push_back(facts ? std::optional(*facts) : std::nullopt);
  }
  return found;
}

// The pointer stays valid and can serve as the place's identity, as in asked_, because the places
// never change after construction.
const pack::Place* Preparation::wanted_place() const {
  const auto place = std::ranges::find_if(around_.places, [](const pack::Place& one) {
    return pack::read_publisher(one.deployment).has_value();
  });
  return place == around_.places.end() ? nullptr : &*place;
}

Preparation::Pack Preparation::in_use() {
  std::lock_guard lock(mutex_);
  return pack_;
}

// What there is to say of a pack that isn't in use. Dropped when the user has asked for something
// else meanwhile. Without `need`, what was told of it before still holds.
void Preparation::tell(Phase phase, const std::optional<Need>& need, const Budget& budget,
                       const Problem& problem) {
  const bool comes = phase == Phase::Downloading || phase == Phase::Preparing;
  const bool has_failed = phase == Phase::Failed;
  std::lock_guard lock(mutex_);
  if (!budget.may_continue()) return;
  if (pack_) {  // with which dictation goes on
    // Nothing to bring means nothing to offer, so an earlier offer is withdrawn.
    if (need && need->total == 0) return offer_update({});
    const auto before = update_.value();
    // While a download runs, the offer keeps the size first told: one of 300 bytes stays at 300
    // when 100 have come. Otherwise it is what is still to come, or zero if nothing is known.
    const bool is_told = before && (comes || !need);
    return offer_update(PackUpdate{
        comes        ? "downloading"
        : has_failed ? "deferred"
                     : "available",
        is_told ? before->bytes : need.value_or(Need{}).missing - need.value_or(Need{}).present});
  }
  failure_ = phase == Phase::Preparing ? PreparationError::Stale : problem.error;
  change_view([&](PreparationView& view) {
    view.phase = phase;
    view.previous_good_available = false;
    view.can_retry =
        phase == Phase::Paused || (has_failed && problem.error != PreparationError::Unprovisioned);
    view.error_code = has_failed ? std::optional(problem.code) : std::nullopt;
    view.missing_bytes.reset();
    if (problem.missing_space > 0) view.missing_bytes = records::Counter{problem.missing_space};
    if (!need) return;
    view.manifest_revision.reset();
    if (need->revision > 0) view.manifest_revision = records::Counter{need->revision};
    view.total_bytes = {need->total};
    view.required_download_bytes = {need->missing};
    // What needn't be fetched counts as downloaded: of 1000 bytes with 400 missing and 150 of
    // those present, 750 are there.
    view.downloaded_bytes = {need->total - need->missing + need->present};
  });
}

void Preparation::offer_update(std::optional<PackUpdate> update) {
  // The function reports whether the value differs, so repeating the same offer isn't a change.
  update_.change([&](auto& now) { return std::exchange(now, update) != update; });
}

void Preparation::change_view(const std::function<void(PreparationView&)>& change) {
  view_.change([&](PreparationView& view) {
    // Counted on every change, even one that sets the same values, which is what lets ask() detect
    // an outdated confirmation.
    ++view.revision.value;
    change(view);
    return true;
  });
}

}  // namespace quillvox::fetching
