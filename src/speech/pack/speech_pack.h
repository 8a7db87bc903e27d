// The speech pack that dictation works with.
#pragma once

#include <condition_variable>
#include <expected>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "base/watch.h"
#include "speech/pack/preparation_view.h"
#include "speech/pack/publisher.h"
#include "speech/pack/verified_pack.h"

namespace quillvox::pack {

// Opens the pack that lies beside the program, where it lies, on a thread of its own. Any thread
// may call any member.
class SpeechPack {
 public:
  struct Places {
    std::filesystem::path deployment = deployment_path();
    std::filesystem::path shipped = deployment_path().parent_path() / "speech-pack";
    std::string app_version;
  };

  explicit SpeechPack(Places places);  // begins the first check
  ~SpeechPack();

  // The verified pack, looked at anew: a file that changed since the check is noticed here. The
  // pack is then checked from the ground up, and again each time that there is none, so that a
  // properly replaced one is ready soon.
  std::expected<std::shared_ptr<const VerifiedPack>, PreparationError> ready();

  const base::Watch<PreparationView>& view() const { return view_; }
  base::Watch<PreparationView>& view() { return view_; }

 private:
  void ask_for_check();  // the mutex is held
  void run(std::stop_token stop);
  void check(const base::OperationBudget& budget);
  void publish(PreparationPhase phase, const std::function<void(PreparationView&)>& change = {});

  const Places places_;
  base::Watch<PreparationView> view_;
  std::mutex mutex_;
  std::condition_variable_any wake_;
  bool check_wanted_ = true;
  std::shared_ptr<const VerifiedPack> pack_;
  PreparationError failure_ = PreparationError::Stale;  // why there is no pack
  std::jthread thread_;                                 // last member: it ends before what it uses
};

}  // namespace quillvox::pack
