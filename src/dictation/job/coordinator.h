// Runs dictations, from the key press to the text in its window.
//
// At most one dictation is live. It is a job with a row in the profile database, and every step of
// it is written there, so that a crash leaves something to go on from. The steps run one after the
// other on a thread of the job's own:
//
//   admitted     the row is there; the microphone opens, and the recording goes to disk
//   stopped      the recording is sealed, then recognised window by window, each one journalled
//   staged       the text and what the editor made of it are in files, and the row names them
//   committed    nobody can cancel it any more; published in the same transaction
//   delivered    pasted, if the user is still where the dictation began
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
#include "dictation/delivery/guarded_paste.h"
#include "dictation/history/history.h"
#include "dictation/history/recordings.h"
#include "dictation/job/dictation_control.h"
#include "dictation/recording/recording_session.h"
#include "dictation/results/delivery_ledger.h"
#include "dictation/results/result_repository.h"
#include "dictation/state/notice_store.h"
#include "dictation/state/result_view.h"
#include "store/profile/access_store.h"
#include "store/settings/history_policy.h"
#include "text/dictionary/matching.h"
#include "text/editor/edit.h"

namespace quillvox::job {

// What the coordinator works with. All of it outlives the coordinator.
struct Services {
  profile::AccessStore& store;
  results::ResultRepository& results;
  const history::History& history;
  const settings::HistoryPolicyOwner& history_policy;
  state::NoticeStore& notices;
  recording::DictationAudio& recording;
  std::filesystem::path spool_root;

  // Begins to watch the window that a text is meant for, and pastes it there.
  std::function<std::shared_ptr<delivery::TargetWatch>(const delivery::TargetWindow&)> observe;
  std::function<delivery::PasteResult(const delivery::PasteRequest&)> paste;
  std::shared_ptr<const delivery::ClipboardBackups> backups;

  // The user's words, for a text that is meant for this place, if any. May wait for its program.
  std::function<dictionary::JobDictionary(const delivery::TargetWatch* place)> words =
      [](auto&&...) { return dictionary::JobDictionary(); };

  // Makes what is pasted and kept of the recognised text.
  std::function<editor::Edit(std::string_view text, const dictionary::JobDictionary& words,
                             const base::OperationBudget& budget)>
      edit = [](auto&&...) { return editor::Edit(); };

  // Keeps what was spoken.
  history::Recordings* recordings = nullptr;

  // Puts a text into the field of the setup's practice, and tells its page how that went.
  std::function<results::OwnedDeliveryOutcome(const base::Uuid& field, std::string_view text)>
      practise = {};
  std::function<void(const base::Uuid& field, bool arrived)> practised = {};

  // Told how each dictation ended, unless it was cancelled.
  std::function<void(const state::TranscriptionCompleteEvent&)> finished = {};
};

// Start-up makes one. Any thread may call it; only what says so may wait for the disk, and the GTK
// thread must leave that alone.
class DictationCoordinator final : public DictationControl, public recording::RecordingOwner {
 public:
  // Leaves the dictations that an earlier run didn't finish to the user. Waits for the disk.
  explicit DictationCoordinator(Services services);
  // Like begin_exit(), and waits until the live dictation is safe on disk.
  ~DictationCoordinator() override;

  std::expected<DictationId, Refused> start(const StartRequest& request) override;
  bool finish(const DictationId& token) override;
  bool request_original(const DictationId& token) override;
  std::optional<DictationId> cancel_live() override;
  std::expected<state::DictationOutcome, Refused> retire_job(const DictationId& token) override;
  bool drop_if_silent(const DictationId& token) override;
  std::optional<DictationId> live() const override;
  bool absorb_cancel_press() override;

  // At the program's end: no dictation starts any more. One that still records is sealed, for the
  // user to go on with at the next start; one that is becoming a text goes on. It is over when
  // live() answers nothing; there is no harm in not waiting for that.
  void begin_exit();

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
  void note_insertion(const DictationId& token);

  // ---- For recording ----

  recording::DictationReport drive_status() override;
  void await_change(std::uint64_t seen, const std::stop_token& stop) override;
  bool interrupt(const DictationId& token) override;

  struct State;  // for this folder alone

 private:
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::job
