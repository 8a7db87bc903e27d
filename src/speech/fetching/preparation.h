// Keeps a speech pack ready for dictation, and brings the one that isn't there, or a newer one.
//
// Two values decide everything, and each pass finds both anew: the pack in use is the newest whole
// one, the user's place first; the pack that is wanted is the newest of which that place knows.
//
//   there is none in use   people see how it comes, in the preparation's view, and may pause it
//   there is one           dictation goes on with it until the other is whole, in the update's view
//
// pass.cpp holds what its thread does.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "speech/fetching/stock.h"
#include "speech/fetching/wish.h"
#include "speech/pack/speech_pack.h"

namespace quillvox::fetching {

// A pack that would take the place of the one in use.
struct PackUpdate {
  std::string phase;        // "available", "downloading" or "deferred"
  std::uint64_t bytes = 0;  // that must come
  bool operator==(const PackUpdate&) const = default;
};
RECORD(PackUpdate, FIELD(phase), FIELD(bytes))

// Why nothing was done about what the user asked for.
enum class Refusal : std::uint8_t {
  Storage,
  Unprovisioned,  // there is no place that says whom to trust
  Overtaken,      // they saw another state than the present one
};
TEXTS(Refusal, {Storage, "storage"}, {Unprovisioned, "pack_unprovisioned"},
      {Overtaken, "preparation_interrupted"})

class Preparation final : public pack::SpeechPack {
 public:
  struct Around {
    std::vector<pack::Place> places;  // the user's first
    std::string app_version;
    // A newer pack comes without being asked for.
    std::function<bool()> updates_itself = [] { return false; };
    // An older release may have to come back, and would need its own pack.
    std::function<bool()> keeps_older = [] { return false; };
    // The first place is there, but can't be used. Called on each change.
    std::function<void(bool)> own_model_failed = [](bool) {};
    SourceOf source = source_of;
  };
  explicit Preparation(Around around);  // begins the first pass
  // At the program's end: nothing is fetched any more, and no source is asked.
  void stop();

  std::expected<std::shared_ptr<const pack::VerifiedPack>, pack::PreparationError> ready() override;

  // What people ask for while there is no pack. With one, nothing happens. `id` and `revision` are
  // those of the view that they saw.
  using Answer = std::expected<void, Refusal>;
  Answer start() { return ask(Wish::Fetch, {}, {}); }
  Answer resume(const std::string& id) { return ask(Wish::Fetch, id, {}); }
  Answer pause(const std::string& id) { return ask(Wish::Pause, id, {}); }
  Answer confirm(const std::string& id, const std::string& revision) {
    return ask(Wish::Fetch, id, revision);
  }
  pack::PreparationView cancel(const std::string& id);  // until somebody asks again

  const base::Watch<std::optional<PackUpdate>>& update() const { return update_; }
  base::Watch<std::optional<PackUpdate>>& update() { return update_; }
  void fetch_update();

 private:
  using Budget = base::OperationBudget;
  using Pack = std::shared_ptr<const pack::VerifiedPack>;
  using Phase = pack::PreparationPhase;
  // How far bringing one came.
  enum class End : std::uint8_t { Fetched, InUse, Waiting, GivenUp };
  struct Problem {  // none: the pack must be fetched
    Problem() = default;
    Problem(pack::PreparationError why);
    Problem(network::Trouble trouble, std::uint64_t missing_space);
    pack::PreparationError error = pack::PreparationError::Network;
    std::string code;
    std::uint64_t missing_space = 0;
  };
  struct Attempts;

  void run(std::stop_token stop);
  void pass(const Budget& budget);
  std::expected<void, pack::PreparationError> open_newest(const Budget& budget);
  void use(Pack pack, const Budget& budget);
  End bring_newest(const pack::Place& place, pack::PreparationError fault, const Budget& budget);
  network::Done fetch(const Stock& stock, const pack::Version& wanted, Attempts& attempts,
                      const Budget& budget);
  std::optional<End> go_on_after(const network::Failure& failure, std::uint64_t missing_space,
                                 Attempts& attempts, const Budget& budget);
  void tidy_up(const Stock& stock, const pack::Version& in_use, const Budget& budget);
  void tell_of_own_model(bool failed);

  Stock stock_of(const pack::Place& place) const;
  std::vector<std::optional<base::FileFacts>> deployments() const;
  const pack::Place* wanted_place() const;  // null: no place says whom to trust
  Pack in_use();
  Answer ask(Wish wish, const std::optional<std::string>& id,
             const std::optional<std::string>& revision);
  void tell(Phase phase, const std::optional<Need>& need, const Budget& budget,
            const Problem& problem);
  void offer_update(std::optional<PackUpdate> update);
  void begin_anew();  // the mutex is held, as in the next
  void change_view(const std::function<void(pack::PreparationView&)>& change);

  const Around around_;
  base::Watch<std::optional<PackUpdate>> update_;

  std::mutex mutex_;
  std::condition_variable_any wake_;
  bool pass_wanted_ = false;
  Budget budget_;  // of the pass that runs; it has ended when none does
  Pack pack_;
  pack::PreparationError failure_ = pack::PreparationError::Stale;  // why there is no pack
  std::vector<std::optional<base::FileFacts>> deployments_;         // as the last pass found them

  // Only the thread uses these.
  std::set<const pack::Place*> asked_;  // whose sources, since the start
  std::vector<std::weak_ptr<const pack::VerifiedPack>> opened_;
  bool left_over_ = false;  // an older pack, which somebody still holds
  bool own_failed_ = false;

  std::jthread thread_;  // last member: it ends before what it uses
};

}  // namespace quillvox::fetching
