// Runs dictations, from the key press to the text in its window.
//
// Each is a job with a row in the profile database, and every step of it is written there, so that
// a crash leaves something to go on from. The steps run one after the other on a thread of the
// job's own (dictation.cpp, ending.cpp):
//
//   admit        the row is there
//   listen       the microphone is open, and the recording goes to disk until the user is done.
//                In each pause, what was said becomes text already, and each piece is on record
//   recognise    the rest becomes text, too
//   edit         rules make a written text of it; or it was said of a selected text, which changes
//   publish      both texts become a result, which the history holds: too late to throw it away
//   deliver      it is pasted, if the user is still where the dictation began
//
// One dictation records at a time. As soon as its microphone is closed the next one may begin; its
// text waits until the earlier one has gone out. What others see is the latest.
//
// A job that can't go on keeps what it has and is listed among the unfinished ones (recovery.h).
#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "base/watch.h"
#include "dictation/delivery/desk.h"
#include "dictation/history/history.h"
#include "dictation/history/kept_recordings.h"
#include "dictation/job/dictation_control.h"
#include "dictation/recording/recording_session.h"
#include "dictation/results/delivery_ledger.h"
#include "dictation/results/result_repository.h"
#include "dictation/state/listener.h"
#include "dictation/state/notice_store.h"
#include "dictation/state/result_view.h"
#include "store/profile/access_store.h"
#include "store/settings/history_policy.h"
#include "text/dictionary/dictionary.h"
#include "text/editor/editor.h"

namespace quillvox::job {

// What the coordinator works with. All of it outlives the coordinator.
struct Services {
  profile::AccessStore& store;
  results::ResultRepository& results;
  const history::History& history;
  const settings::HistoryPolicyOwner& history_policy;
  state::NoticeStore& notices;
  recording::DictationAudio& recording;
  std::filesystem::path recording_files;  // of dictations on their way
  delivery::Desk& desk;
  std::shared_ptr<const delivery::ClipboardBackups> backups;
  dictionary::Dictionary* dictionary = nullptr;  // null: the user has no words of their own
  editor::Editor& editor;
  const state::Listeners& listeners;
  history::KeptRecordings* kept_recordings = nullptr;  // of those that the history holds

  // Puts a text into the field of the setup's practice.
  std::function<results::OwnedDeliveryOutcome(const base::Uuid& field, std::string_view text,
                                              const delivery::Seams& seams)>
      practise = {};
};

// Start-up makes one. Any thread may call it; only what says so may wait for the disk, and the GTK
// thread must leave that alone.
class DictationCoordinator final : public DictationControl, public recording::RecordingOwner {
 public:
  struct State;  // for this folder alone

  // Leaves the dictations that an earlier run didn't finish to the user. Waits for the disk.
  explicit DictationCoordinator(Services services);
  // Like begin_exit(), and waits until all that was spoken is safe on disk.
  ~DictationCoordinator() override;

  std::expected<DictationId, Refused> start(const StartRequest& request) override;
  bool finish(const DictationId& dictation) override;
  bool request_original(const DictationId& dictation) override;
  std::optional<DictationId> cancel_latest() override;
  std::expected<state::DictationOutcome, Refused> retire_job(const DictationId& dictation) override;
  bool drop_if_silent(const DictationId& dictation) override;
  std::optional<DictationId> latest_live() const override;
  bool absorb_cancel_press() override;

  // While one lives, nobody dictates: the account can change, or the program. A key press waits two
  // seconds for its end and counts then, so that a change of milliseconds costs nobody a word.
  class Pause {
   public:
    explicit Pause(State& state) : state_(&state) {}
    Pause(Pause&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
    Pause& operator=(Pause&&) = delete;
    ~Pause();

   private:
    State* state_;
  };
  // The error names a dictation that is on its way. None: somebody else pauses, or the program
  // ends.
  std::expected<Pause, std::optional<DictationId>> pause();

  // At the program's end: no dictation starts any more. One that still records is closed, for the
  // user to go on with at the next start; those that are becoming texts go on. All is over when
  // latest_live() answers nothing; there is no harm in not waiting for that once all is safe on
  // disk.
  void begin_exit();
  bool is_safe() const;
  // The program doesn't end after all: it can be dictated again.
  void stay();

  // ---- What is going on ----

  state::DictationView status_now() const;

  // True while the cancel key belongs to the dictation: the user has let go of the dictation key,
  // and there is something left to cancel, or a notice to take away. Subscribers must not call the
  // coordinator.
  const base::Watch<bool>& cancellable() const;
  // Takes away the notice that a button was pressed on, if it still shows this feedback in this
  // revision.
  bool take_indicator_action(std::uint64_t revision, state::IndicatorFeedback feedback);
  // The user can do something with the result that is shown in this revision: their time for it
  // begins now.
  void prolong_result(std::uint64_t revision);
  // A page of ours has put this dictation's text in its place: it doesn't wait for copying any
  // more.
  void note_insertion(const DictationId& dictation);

  // ---- For recording ----

  recording::DictationReport drive_status() override;
  void await_change(std::uint64_t seen, const std::stop_token& stop) override;
  bool interrupt(const DictationId& dictation) override;

 private:
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::job
