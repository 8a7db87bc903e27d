#include "speech/fetching/preparation.h"

#include <algorithm>

#include "base/log.h"
#include "base/thread.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using pack::PreparationError;
using pack::PreparationView;
using pack::Version;

constexpr auto kFirstDelay = 3s, kLongestDelay = 30s;
constexpr auto kBetweenNews = 250ms;
constexpr auto kUntilLeftOversGo = 10min;
constexpr int kMostFetches = 3;  // of one pass, before what came is no pack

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
    case network::Trouble::Storage:
    case network::Trouble::Stopped:
      break;
  }
  return "preparation_interrupted";
}

// Why a place has no pack, where none of its packs is damaged.
PreparationError fault_of(const pack::Place& place, const std::string& app_version) {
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

bool lies_below(const fs::path& path, const fs::path& folder) {
  return std::ranges::mismatch(folder, path).in1 == folder.end();
}

// As people were shown it.
bool has_grown(const Version& before, const Version& now) {
  const auto megabytes = [](const Version& version) {
    return (version.index->pack.total_bytes + 999'999) / 1'000'000;
  };
  return megabytes(now) > megabytes(before);
}

std::vector<std::optional<base::FileFacts>> look_at(const std::vector<pack::Place>& places) {
  std::vector<std::optional<base::FileFacts>> found;
  for (const auto& place : places) {
    const auto facts = base::facts_of_path(place.deployment);
    found.push_back(facts ? std::optional(*facts) : std::nullopt);
  }
  return found;
}

}  // namespace

struct Preparation::Problem {
  Problem() = default;
  Problem(PreparationError why) : error(why), code(code_of(why)) {}
  Problem(network::Trouble trouble, std::uint64_t space)
      : code(code_of(trouble)), missing_space(space) {}
  PreparationError error = PreparationError::Network;
  std::string code;
  std::uint64_t missing_space = 0;
};

Preparation::Preparation(Around around) : around_(std::move(around)) {
  {
    std::lock_guard lock(mutex_);
    begin_anew();
  }
  thread_ = base::start_thread("pack-inventory", [this](std::stop_token stop) { run(stop); });
}

// ---- For dictation ----

std::expected<Preparation::Pack, PreparationError> Preparation::ready() {
  Pack pack;
  bool is_replaced = false;
  {
    std::lock_guard lock(mutex_);
    // Somebody brought another model, follows one, or went back.
    auto deployments = look_at(around_.places);
    is_replaced = std::exchange(deployments_, deployments) != deployments;
    const auto failure = failure_;
    // Its files may have been mended since, by an update of the program for one.
    const bool has_given_up =
        !pack_ && view_.value().phase == Phase::Failed && !budget_.may_continue();
    if (is_replaced || has_given_up) begin_anew();
    if (!pack_) return std::unexpected(failure);
    pack = pack_;
  }
  const auto checked = pack->recheck();
  if (checked) return pack;
  base::log_diagnostic(base::LogLevel::Warn, "the speech pack changed since it was checked");
  std::lock_guard lock(mutex_);
  const auto error = is_replaced ? PreparationError::Stale : checked.error();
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
  if (revision && (now.phase != Phase::AwaitingConfirmation ||
                   *revision != std::to_string(now.revision.value))) {
    return std::unexpected(Refusal::Overtaken);
  }
  if (!write_wish(*place, wish)) return std::unexpected(Refusal::Storage);
  const bool runs = now.phase == Phase::Downloading || now.phase == Phase::Preparing;
  if (wish == Wish::Fetch) {
    if (!runs) begin_anew();
  } else if (now.phase != Phase::Paused) {
    budget_.stop();
    failure_ = PreparationError::Missing;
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
  if (!pack_ && budget_.may_continue() && view_.value().id.text() == id) {
    budget_.stop();
    failure_ = PreparationError::Missing;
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
  if (!now || now->phase == "downloading" || !place || !write_wish(*place, Wish::Fetch)) return;
  update_.set(PackUpdate{"downloading", now->bytes});
  begin_anew();
}

// ---- The thread ----

void Preparation::begin_anew() {
  budget_.stop();
  pass_wanted_ = true;
  wake_.notify_all();
  if (pack_) return;
  failure_ = PreparationError::Stale;
  change_view([](PreparationView& view) {
    view.id = base::Uuid::random();
    view.phase = Phase::Checking;
    view.can_retry = false;
    view.error_code.reset();
    view.missing_bytes.reset();
  });
}

void Preparation::run(std::stop_token stop) {
  while (true) {
    const Budget budget;
    {
      std::unique_lock lock(mutex_);
      const auto wanted = [&] { return pass_wanted_; };
      if (left_over_) {
        wake_.wait_for(lock, stop, kUntilLeftOversGo, wanted);
      } else {
        wake_.wait(lock, stop, wanted);
      }
      if (stop.stop_requested()) return;
      pass_wanted_ = false;
      budget_ = budget;
      deployments_ = look_at(around_.places);
    }
    const std::stop_callback with_thread(stop, [&] { budget.stop(); });
    pass(budget);
    budget.stop();
  }
}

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
      tell(Phase::Failed, Need{}, budget, fault);
    }
  }
  if (!budget.may_continue()) return;
  const auto& own = around_.places.front();
  const Pack pack = in_use();
  tell_of_own_model(pack && base::facts_of_path(own.deployment) &&
                    !lies_below(pack->folder(), own.deployment.parent_path()) &&
                    (place != &own || end == End::GivenUp));
}

std::expected<void, PreparationError> Preparation::open_newest(const Budget& budget) {
  const Pack now = in_use();
  std::optional<PreparationError> fault;
  for (const auto& place : around_.places) {
    const Stock stock = stock_of(place);
    for (const auto& version : pack::versions_of(place, around_.app_version)) {
      if (!pack::is_complete(version)) continue;
      const bool is_open = now && now->folder() == version.folder / "files" &&
                           now->index().digest == version.index->digest && now->recheck();
      auto opened = is_open ? now : stock.open(version, budget);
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
    if (budget.may_continue()) pack_.reset();
  }
  if (fault) return std::unexpected(*fault);
  const auto* place = wanted_place();
  return std::unexpected(fault_of(place ? *place : around_.places.back(), around_.app_version));
}

void Preparation::use(Pack pack, const Budget& budget) {
  std::lock_guard lock(mutex_);
  if (!budget.may_continue() || pack_ == pack) return;
  const pack::Pack& content = pack->index().pack;
  base::log_diagnostic(base::LogLevel::Info,
                       "speech pack revision " + std::to_string(content.revision) + " is ready");
  opened_.push_back(pack);
  pack_ = std::move(pack);
  change_view([&](PreparationView& view) {
    view.phase = Phase::Ready;
    view.previous_good_available = true;
    view.manifest_revision = records::Counter{content.revision};
    view.total_bytes = view.downloaded_bytes = records::Counter{content.total_bytes};
    view.required_download_bytes = {};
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
    const bool fetches =
        stock.has_source() && (wish == Wish::Fetch || (now && around_.updates_itself()));
    const auto known = stock.newest();
    const auto is_in_use = [&](const std::optional<Version>& version) {
      return now && version && now->index().digest == version->index->digest;
    };
    const auto offer = [&](const Version& version) {
      const bool is_damaged = !now && fault == PreparationError::Integrity;
      tell(wish == Wish::Pause ? Phase::Paused
           : is_damaged        ? Phase::Failed
                               : Phase::Unprepared,
           stock.need_of(version), budget, is_damaged ? fault : PreparationError::Network);
    };

    // A source is asked once after each start, and whenever something is about to be fetched.
    network::Done done;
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
    if (done && !now && known && has_grown(*known, *wanted)) {
      write_wish(place, Wish::Nothing);
      tell(Phase::AwaitingConfirmation, stock.need_of(*wanted), budget, {});
      return End::Waiting;
    }
    if (done) done = fetch(stock, *wanted, attempts, budget);
    if (done) return End::Fetched;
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
    if (now - told < kBetweenNews) return;
    told = now;
    need.present = std::min(before.present + came, need.missing);
    tell(Phase::Downloading, need, budget, {});
  });
  const Need now = stock.need_of(wanted);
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
  if (may_pass && std::exchange(attempts.something_came, false)) {
    attempts.delay = kFirstDelay;
    return {};
  }
  // The publisher may just have put another pack there.
  if (failure.kind == Content && !std::exchange(attempts.was_wrong, true)) return {};
  tell(Phase::Failed, {}, budget, Problem(failure.kind, missing_space));
  if (!may_pass) return End::GivenUp;
  budget.sleep_for(attempts.delay);
  attempts.delay = std::min<std::chrono::seconds>(2 * attempts.delay, kLongestDelay);
  return {};
}

void Preparation::tidy_up(const Stock& stock, const Version& in_use, const Budget& budget) {
  if (around_.keeps_older()) return;
  std::erase_if(opened_, [](const auto& pack) { return pack.expired(); });
  left_over_ = !stock.tidy_up(in_use, budget, [&](const fs::path& folder) {
    return std::ranges::any_of(opened_, [&](const auto& held) {
      const Pack pack = held.lock();
      return pack && pack->folder() == folder / "files";
    });
  });
}

void Preparation::tell_of_own_model(bool failed) {
  if (std::exchange(own_failed_, failed) != failed) around_.own_model_failed(failed);
}

// ---- What is known ----

Stock Preparation::stock_of(const pack::Place& place) const {
  const auto publisher = pack::read_publisher(place.deployment);
  return {place, around_.places, around_.app_version,
          publisher ? around_.source(*publisher, around_.app_version) : std::nullopt};
}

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
    if (need && need->total == 0) return offer_update({});
    const auto before = update_.value();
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
    view.downloaded_bytes = {need->total - need->missing + need->present};
  });
}

void Preparation::offer_update(std::optional<PackUpdate> update) {
  update_.change([&](auto& now) { return std::exchange(now, update) != update; });
}

void Preparation::change_view(const std::function<void(PreparationView&)>& change) {
  view_.change([&](PreparationView& view) {
    ++view.revision.value;
    change(view);
    return true;
  });
}

}  // namespace quillvox::fetching
