// How Preparation comes to a pack: what its thread does.
#include <algorithm>

#include "base/log.h"
#include "speech/fetching/preparation.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using pack::PreparationError;
using pack::PreparationView;
using pack::Version;

// The wait after a failure that may pass: go_on_after starts with the first value and never
// exceeds the second.
constexpr auto kFirstDelay = 3s, kLongestDelay = 30s;
constexpr auto kBetweenNews = 250ms;
constexpr auto kUntilLeftOversGo = 10min;
constexpr int kMostFetches = 3;  // of one pass, before what came is no pack

// Why a place has no pack, where none of its packs is damaged.
PreparationError fault_of(const pack::Place& place, const std::string& app_version) {
  // The checks go from the description to the index, so the first thing that is wrong names the
  // fault. An index that can't be found counts as Missing, while other read errors count as
  // Storage. If even the index parses, only the pack's files are lacking, which is Missing again.
  const auto publisher = pack::read_publisher(place.deployment);
  if (!publisher) return publisher.error();
  const auto document = base::read_file(place.shipped / "index.json", pack::kIndexLimit);
  if (!document) {
    return document.error() == base::FileError::NotFound ? PreparationError::Missing
                                                         : PreparationError::Storage;
  }
  const auto index = pack::parse_pack_index(*document, *publisher, app_version);
  return index ? PreparationError::Missing : index.error();
}

// Compares whole path components, so "/a/bc" isn't below "/a/b", as it would be for a text prefix.
// A folder counts as lying below itself.
bool lies_below(const fs::path& path, const fs::path& folder) {
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// As people were shown it.
bool has_grown(const Version& before, const Version& now) {
  // Rounds up, so a difference within the same megabyte asks nobody again: 1,000,001 and 1,999,999
  // bytes both count as 2, while 2,000,001 counts as 3.
  const auto megabytes = [](const Version& version) {
    return (version.index->pack.total_bytes + 999'999) / 1'000'000;
  };
  return megabytes(now) > megabytes(before);
}

}  // namespace

void Preparation::run(std::stop_token stop) {
  while (true) {
    // Each pass gets a budget of its own. Stopping an earlier one can't end this pass, and what an
    // earlier pass still wants to tell is dropped.
    const Budget budget;
    {
      std::unique_lock lock(mutex_);
      const auto wanted = [&] { return pass_wanted_; };
      // An older pack that was still held gives no signal when it is released. The timed wait
      // therefore lets a pass run after ten minutes unasked, which tries to tidy up again.
      if (left_over_) {
        wake_.wait_for(lock, stop, kUntilLeftOversGo, wanted);
      } else {
        wake_.wait(lock, stop, wanted);
      }
      if (stop.stop_requested()) return;
      // Cleared before the pass begins and under the mutex, so a request that arrives during the
      // pass is kept and the next wait returns at once.
      pass_wanted_ = false;
      budget_ = budget;
      // Noted before the pass reads the places. A deployment that changes while the pass runs then
      // differs from this list, and ready() notices.
      deployments_ = deployments();
    }
    // Waking the wait isn't enough to end a pass that is fetching or sleeping; this stops its
    // budget too. If the stop came just before, the callback runs right here.
    const std::stop_callback with_thread(stop, [&] { budget.stop(); });
    pass(budget);
    // A stopped budget is also how ready() and cancel() see that no pass is running.
    budget.stop();
  }
}

// Opens what is there, then brings what is wanted, and after a fetch starts over, since only
// opening shows whether what came is a usable pack. With three fetches allowed, a fourth round
// that would fetch again gives up instead.
void Preparation::pass(const Budget& budget) {
  const pack::Place* place = nullptr;
  End end = End::Fetched;
  for (int fetches = 0; end == End::Fetched; ++fetches) {
    const auto opened = open_newest(budget);
    const auto fault = opened ? PreparationError::Missing : opened.error();
    place = wanted_place();
    if (place && fetches < kMostFetches) {
      end = bring_newest(*place, fault, budget);
    } else {
      end = End::GivenUp;
      // An empty Need sets the total to zero, by which ready() recognises that this pass gave up.
      tell(Phase::Failed, Need{}, budget, fault);
    }
  }
  if (!budget.may_continue()) return;
  const auto& own = around_.places.front();
  const Pack pack = in_use();
  // The user's own model has failed only if some other pack is in use although the first place has
  // a deployment file, and that place either can't be the wanted one or was given up. While it is
  // still being fetched, nothing is reported.
  tell_of_own_model(pack && base::facts_of_path(own.deployment) &&
                    !lies_below(pack->folder(), own.deployment.parent_path()) &&
                    (place != &own || end == End::GivenUp));
}

// Takes the first version that opens, in the order of the places and of versions_of. A version
// that fails doesn't end the search, so an older or shipped one can step in; the last failure is
// returned only if none opens.
std::expected<void, PreparationError> Preparation::open_newest(const Budget& budget) {
  const Pack now = in_use();
  std::optional<PreparationError> fault;
  for (const auto& place : around_.places) {
    const Stock stock = stock_of(place);
    for (const auto& version : pack::versions_of(place, around_.app_version)) {
      if (!pack::is_complete(version)) continue;
      // The pack in use is kept if folder, digest and recheck all agree, which saves opening it
      // again and leaves its pointer the same for use().
      const bool is_open = now && now->folder() == version.folder / "files" &&
                           now->index().digest == version.index->digest && now->recheck();
      auto opened = is_open ? now : stock.open(version, budget);
      // After a stop, a failed opening says nothing about the version, so no fault is noted and no
      // wish is written.
      if (!budget.may_continue()) return std::unexpected(PreparationError::Stale);
      if (opened) {
        use(std::move(*opened), budget);
        return {};
      }
      fault = opened.error();
      // What was there once is wanted again.
      if (!pack::is_complete(version)) write_wish(place, Wish::Fetch);
    }
  }
  {
    std::lock_guard lock(mutex_);
    // Checked under the mutex, so that a pass which was overtaken can't take away the pack.
    if (budget.may_continue()) pack_.reset();
  }
  if (fault) return std::unexpected(*fault);
  const auto* place = wanted_place();
  return std::unexpected(fault_of(place ? *place : around_.places.back(), around_.app_version));
}

void Preparation::use(Pack pack, const Budget& budget) {
  // Done before locking, so that dictation needn't wait for the disk.
  const auto languages = pack->languages();  // reads a file
  std::lock_guard lock(mutex_);
  if (!budget.may_continue() || pack_ == pack) return;
  const pack::Pack& content = pack->index().pack;
  base::log_diagnostic(base::LogLevel::Info,
                       "speech pack revision " + std::to_string(content.revision) + " is ready");
  // Kept as a weak pointer: tidy_up can tell which packs are still held without holding them
  // itself.
  opened_.push_back(pack);
  pack_ = std::move(pack);
  change_view([&](PreparationView& view) {
    view.phase = Phase::Ready;
    view.previous_good_available = true;
    view.manifest_revision = records::Counter{content.revision};
    view.total_bytes = view.downloaded_bytes = records::Counter{content.total_bytes};
    view.required_download_bytes = {};
    view.languages = languages;
    view.can_retry = false;
    view.error_code.reset();
    view.missing_bytes.reset();
  });
}

// ---- Bringing a pack ----

struct Preparation::Attempts {
  std::chrono::seconds delay = kFirstDelay;
  bool something_came = false;  // in the last one
  bool was_wrong = false;       // what came, once before
};

// Goes on until the place's newest pack is there, or only the user can help.
Preparation::End Preparation::bring_newest(const pack::Place& place, PreparationError fault,
                                           const Budget& budget) {
  const Stock stock = stock_of(place);
  const Pack now = in_use();
  Attempts attempts;
  while (budget.may_continue()) {
    const Wish wish = read_wish(place);
    // Without a pack in use, only the user's wish starts a fetch; updating by itself applies once
    // there is one.
    const bool fetches =
        stock.has_source() && (wish == Wish::Fetch || (now && around_.updates_itself()));
    const auto known = stock.newest();
    const auto is_in_use = [&](const std::optional<Version>& version) {
      return now && version && now->index().digest == version->index->digest;
    };
    const auto offer = [&](const Version& version) {
      const bool is_damaged = !now && fault == PreparationError::Integrity;
      const Phase phase = is_damaged ? Phase::Failed : Phase::Unprepared;
      tell(wish == Wish::Pause ? Phase::Paused : phase, stock.need_of(version), budget,
           is_damaged ? fault : PreparationError::Network);
    };

    // A source is asked once after each start, and whenever something is about to be fetched.
    network::Done done;
    // The insertion comes first in the condition, so the place is marked as asked either way. If
    // the source isn't asked, `done` stays a success and the steps below work with what is known.
    if (stock.has_source() && (asked_.insert(&place).second || (fetches && !is_in_use(known)))) {
      if (!fetches && known && !is_in_use(known)) offer(*known);  // the answer may take a while
      done = stock.look_for_newer(budget);
    }
    const auto wanted = stock.newest();
    if (is_in_use(wanted)) {
      if (wish != Wish::Nothing) write_wish(place, Wish::Nothing);
      offer_update({});
      tidy_up(stock, *wanted, budget);
      return End::InUse;
    }
    if (!stock.has_source() || (!wanted && !fetches)) {
      tell(Phase::Failed, Need{}, budget, fault);
      return End::GivenUp;
    }
    if (!fetches) {
      offer(*wanted);
      return End::Waiting;
    }
    // People agreed to the size that they were shown. If the look at the source turned up a larger
    // pack, the wish is withdrawn until they confirm. With a pack in use nobody is waiting for it,
    // and the fetch just goes on.
    if (done && !now && known && has_grown(*known, *wanted)) {
      write_wish(place, Wish::Nothing);
      tell(Phase::AwaitingConfirmation, stock.need_of(*wanted), budget, {});
      return End::Waiting;
    }
    // A failed look at the source skips the fetch and is handled like a failed fetch.
    if (done) done = fetch(stock, *wanted, attempts, budget);
    if (done) {
      write_wish(place, Wish::Nothing);
      return End::Fetched;
    }
    const auto missing_space = wanted ? stock.missing_space(*wanted) : 0;
    if (const auto end = go_on_after(done.error(), missing_space, attempts, budget)) return *end;
  }
  return End::Waiting;
}

network::Done Preparation::fetch(const Stock& stock, const Version& wanted, Attempts& attempts,
                                 const Budget& budget) {
  Need need = stock.need_of(wanted);
  tell(Phase::Downloading, need, budget, {});
  const Need before = need;
  auto told = std::chrono::steady_clock::now();
  const auto done = stock.fetch(wanted, budget, [&](std::uint64_t came) {
    const auto now = std::chrono::steady_clock::now();
    // Progress is told at most four times a second, since each telling takes the mutex and changes
    // a view.
    if (now - told < kBetweenNews) return;
    told = now;
    // `came` counts from this fetch's start, so what lay there before is added. With 500 bytes
    // missing, 200 of them present and 350 come, the sum of 550 is capped at 500.
    need.present = std::min(before.present + came, need.missing);
    tell(Phase::Downloading, need, budget, {});
  });
  const Need now = stock.need_of(wanted);
  // Compares what is still to come, not what is present: 500 - 200 = 300 before and 500 - 260 =
  // 240 now means that something came.
  attempts.something_came = now.missing - now.present < before.missing - before.present;
  need.present = need.missing;
  if (done) tell(Phase::Preparing, need, budget, {});
  return done;
}

std::optional<Preparation::End> Preparation::go_on_after(const network::Failure& failure,
                                                         std::uint64_t missing_space,
                                                         Attempts& attempts, const Budget& budget) {
  if (!budget.may_continue()) return End::Waiting;
  base::log_diagnostic(base::LogLevel::Warn, "no speech pack comes: " + failure.text);
  using enum network::Trouble;
  const bool may_pass =
      failure.kind == Offline || failure.kind == Interrupted || failure.kind == Server;
  // Progress earns an immediate new try and the shortest delay again. The flag is consumed, so a
  // next failure without progress has to wait.
  if (may_pass && std::exchange(attempts.something_came, false)) {
    attempts.delay = kFirstDelay;
    return {};
  }
  // The publisher may just have put another pack there.
  if (failure.kind == Content && !std::exchange(attempts.was_wrong, true)) return {};
  // The empty braces mean no Need here, so the sizes told before stay in view while the next try
  // is awaited.
  tell(Phase::Failed, {}, budget, Problem(failure.kind, missing_space));
  if (!may_pass) return End::GivenUp;
  budget.sleep_for(attempts.delay);
  // Doubled after the sleep, so the waits are 3, 6, 12, 24 and then 30 seconds, as 48 is cut.
  attempts.delay = std::min<std::chrono::seconds>(2 * attempts.delay, kLongestDelay);
  return {};
}

void Preparation::tidy_up(const Stock& stock, const Version& in_use, const Budget& budget) {
  if (around_.keeps_older()) return;
  std::erase_if(opened_, [](const auto& pack) { return pack.expired(); });
  // A folder whose pack somebody still holds is reported as held. If the stock couldn't finish,
  // left_over_ makes run() come back later.
  left_over_ = !stock.tidy_up(in_use, budget, [&](const fs::path& folder) {
    return std::ranges::any_of(opened_, [&](const auto& held) {
      const Pack pack = held.lock();
      return pack && pack->folder() == folder / "files";
    });
  });
}

void Preparation::tell_of_own_model(bool failed) {
  // The exchange remembers the new state and calls out only when it differs from the last one.
  if (std::exchange(own_failed_, failed) != failed) around_.own_model_failed(failed);
}

Stock Preparation::stock_of(const pack::Place& place) const {
  const auto publisher = pack::read_publisher(place.deployment);
  return {place, around_.places, around_.app_version,
          publisher ? around_.source(*publisher, around_.app_version) : std::nullopt};
}

}  // namespace quillvox::fetching
