// Everything around the coordinator for tests: real stores in one folder, and a microphone, a
// recogniser and a window that do as they are told.
#pragma once

#include <chrono>
#include <random>
#include <thread>

#include "dictation/job/coordinator.h"
#include "dictation/job/recovery.h"
#include "profile/profile_fixture.h"
#include "recognition/scripted_recogniser.h"
#include "store/profile/guest_session.h"
#include "support/eventually.h"

namespace quillvox::job {

using base::Sqlite;
using tests::eventually;
using namespace std::chrono_literals;

// The data of the program, as it opens at start-up.
struct Stores {
  // The members are made in the order of their declaration, and several are built from earlier
  // ones: the texts need the store's profile id, and the results need both store and texts.
  explicit Stores(const std::filesystem::path& data_folder)
      : folder(data_folder),
        settings(folder),
        store(profile::open_store(folder)),
        texts(*results::ResultTexts::open(folder, store->profile_id(), profile::user_key())),
        results(*store, texts),
        history_policy(settings, *store),
        history(*store, results, history_policy) {
    // Stops at the first step that fails. A store without its scope or a session would make later
    // failures hard to explain.
    if (!store->unseal_scope() || !profile::ensure_local_guest_session(*store)) {
      throw std::runtime_error("the profile doesn't open");
    }
    (void)results.start();
  }
  void open_settings() {
    (void)settings.open([] { return true; });
  }

  // For queries that give one number, such as a count(*). It takes the first column of the first
  // row, and it runs through write(), so it works on the same store as the coordinator.
  std::int64_t number(std::string_view sql) {
    return *store->write([&](Sqlite& db) {
      auto row = db.prepare(sql);
      row.step();
      return row.integer(0);
    });
  }

  const std::filesystem::path folder;
  settings::SettingsStore settings;
  // Declared here so that the settings are opened right after they are made and before the store
  // and the history policy.
  const bool has_settings = settings.open([] { return true; }).has_value();
  std::unique_ptr<profile::AccessStore> store;
  results::ResultTexts texts;
  results::ResultRepository results;
  settings::HistoryPolicyOwner history_policy;
  history::History history;
  history::KeptRecordings recordings{*store, history_policy, folder};
  state::NoticeStore notices{nullptr};
};

// Hears all of its sounds at once when it opens, or else speech as it is spoken.
class ScriptedMicrophone final : public recording::DictationAudio {
 public:
  struct Sound {
    double seconds;
    recordings::SampleTag tag;
    float sample = 0.1F;
  };
  // Used only while `speech` is empty. Each sound is one constant sample value, so its tag and not
  // its wave says whether it is speech.
  std::vector<Sound> sound = {{3, recordings::SampleTag::Speech}};
  std::vector<float> speech = {};
  // The pause after each 20 ms of speech. A smaller value plays it faster than it was spoken: 1 ms
  // makes it twenty times as fast.
  std::chrono::milliseconds time_for_20_ms = 20ms;
  recognition::ScriptedRecogniser::Script hear = [](std::span<const float>) { return "hello"; };
  // Another recogniser than the one that hears this.
  std::function<std::shared_ptr<recognition::AsrSession>()> make_recogniser = {};
  // Called before each step, by its name.
  std::function<void(std::string_view step)> at = [](std::string_view) {};
  std::optional<recording::RecordingRefusal> refusal;

  // in_use counts the sessions that still hold the microphone, opened those that got past the
  // check for cancellation, and submitted the calls to the scripted recogniser; one from
  // make_recogniser isn't counted.
  std::atomic<int> in_use = 0, opened = 0, submitted = 0;
  std::atomic<bool> was_shared = false;  // by two dictations at a time
  // Tests set the first two to make a running session report that its device failed or that it was
  // abandoned. The microphone sets has_spoken itself.
  std::atomic<bool> failed = false, abandoned = false, has_spoken = false;

  std::optional<recording::RecordingConditions> conditions() override {
    return recording::RecordingConditions{};
  }
  std::expected<std::unique_ptr<recording::RecordingSession>, recording::RecordingRefusal> prepare(
      const recording::RecordingRequest& request) override {
    // The hook comes before the check, so a test can still set a refusal from within it.
    at("prepare");
    if (refusal) return std::unexpected(*refusal);
    return std::make_unique<Session>(*this, request);
  }
  std::shared_ptr<recognition::AsrSession> open_recogniser(
      const std::optional<std::string>&) override {
    return recogniser();
  }
  bool try_is_idle() const override { return in_use == 0; }

 private:
  std::shared_ptr<recognition::AsrSession> recogniser() {
    // Applies to new sessions and to open_recogniser alike, so a dictation and a later preview are
    // heard by the same kind of recogniser.
    if (make_recogniser) return make_recogniser();
    return std::make_shared<recognition::ScriptedRecogniser>(
        [this](std::span<const float> samples) {
          at("recognise");
          ++submitted;
          return hear(samples);
        });
  }

  class Session final : public recording::RecordingSession {
   public:
    Session(ScriptedMicrophone& owner, const recording::RecordingRequest& request)
        : owner_(owner), request_(request), recogniser_(owner.recogniser()) {
      // A session holds the microphone from its creation, not from open(). If a second one is made
      // before the first lets go, the count reaches 2 and was_shared stays set.
      if (++owner_.in_use > 1) owner_.was_shared = true;
    }
    ~Session() override { free_microphone(); }

    std::expected<void, recording::RecordingRefusal> open(recordings::Recording files) override {
      owner_.at("open");
      // Looked at after the hook, so a test can cancel in the step "open" and see the session
      // refused as stale, with `opened` unchanged.
      if (*request_.cancelled) return std::unexpected(recording::RecordingRefusal::Stale);
      ++owner_.opened;
      files_.emplace(std::move(files));
      // Registered before anything is fed, or the first samples written would be missing from the
      // progress.
      files_->on_written([this](std::uint64_t end) { progress_.set({.written = end}); });
      if (!owner_.speech.empty()) {
        // Speech takes time, so it is fed from a thread and open() returns at once. The sounds
        // below are all fed before it returns.
        speaker_ = std::jthread([this](std::stop_token stop) { speak(stop); });
        return {};
      }
      for (const Sound& sound : owner_.sound) {
        // Turns seconds into a number of samples: 3 s become 3 * kSampleRate of them.
        const std::vector<float> samples(std::size_t(sound.seconds * recordings::kSampleRate),
                                         sound.sample);
        files_->feed(samples, sound.tag);
      }
      return {};
    }
    bool still_current() const override { return !owner_.abandoned; }
    // The level follows the tag of the first sound, whatever comes after it, and also while
    // `speech` is being fed.
    recording::RecordingMoment now() override {
      return {.active = !owner_.failed,
              .abandoned = owner_.abandoned,
              .started = true,
              .level = recording::RecordingMoment::Level{
                  owner_.sound[0].tag == recordings::SampleTag::Speech, 0.5F}};
    }
    // Nobody ever pauses.
    const base::Watch<recordings::RecordingProgress>& progress() const override {
      return progress_;
    }
    // Only sets a mark. close() then records that the end of the audio is unknown and closes the
    // recording as stopped by the device.
    void request_interruption() override { interrupted_ = true; }
    void close_microphone() override {
      // Assigning an empty jthread asks the old one to stop and joins it, so nothing more is fed
      // afterwards. This has to come before close(), which moves the recording away.
      speaker_ = {};
      free_microphone();
    }
    std::expected<recordings::RecordingCheck, recordings::CloseFailure> close() override {
      owner_.at("close");
      if (interrupted_) (void)files_->record(recordings::UnknownTail{});
      return recordings::close_recording(std::move(*files_),
                                         interrupted_ ? recordings::RecordingEnd::DeviceStopped
                                                      : recordings::RecordingEnd::Stopped);
    }
    const std::shared_ptr<recognition::AsrSession>& recogniser() const override {
      return recogniser_;
    }

   private:
    void free_microphone() {
      // Both close_microphone() and the destructor come through here. The exchange makes sure that
      // a session is taken off the count once.
      if (std::exchange(is_open_, false)) --owner_.in_use;
    }
    void speak(std::stop_token stop) {
      constexpr std::size_t kPiece = recordings::kSampleRate / 50;
      const std::span<const float> speech(owner_.speech);
      auto due = std::chrono::steady_clock::now();
      // Only whole pieces are fed, so speech of two and a half pieces is heard as two. A request
      // to stop takes effect between pieces.
      for (std::size_t place = 0; place + kPiece <= speech.size() && !stop.stop_requested();
           place += kPiece) {
        files_->feed(speech.subspan(place, kPiece), recordings::SampleTag::Speech);
        // The due time is moved on from the last due time and not from now, so the time that
        // feeding takes doesn't add up to a delay.
        std::this_thread::sleep_until(due += owner_.time_for_20_ms);
      }
      owner_.has_spoken = true;
    }

    ScriptedMicrophone& owner_;
    const recording::RecordingRequest request_;
    const std::shared_ptr<recognition::AsrSession> recogniser_;
    base::Watch<recordings::RecordingProgress> progress_;
    // Empty until open() hands the recording over.
    std::optional<recordings::Recording> files_;
    std::atomic<bool> interrupted_ = false;
    bool is_open_ = true;
    // The last member, so it is stopped and joined before the recording and the progress that its
    // thread uses are destroyed.
    std::jthread speaker_;
  };
};

// The window that the user types in: takes every text that reaches it.
class ScriptedWindow final : public delivery::Desk {
 public:
  // These two hooks mark the moments before and after the journal reserves the paste. A test that
  // stops the program in one of them sees what is on disk at that point.
  std::function<void()> before_reservation = [] {};
  std::function<void()> before_keys = [] {};
  std::optional<std::string> selected;

  // Answers the same window each time, and ScriptedDesktop::start() names it as the target, so the
  // user seems never to have left it.
  std::expected<delivery::TargetWindow, delivery::PasteFailure> window_in_front() override {
    return delivery::TargetWindow{.active = 1, .focus = 1};
  }
  std::shared_ptr<delivery::TargetWatch> observe(const delivery::TargetWindow& target,
                                                 bool /*awaits_text*/) override {
    return std::make_shared<delivery::TargetWatch>(target);
  }
  std::vector<std::string> words_near(const delivery::TargetWatch&) override { return {}; }
  std::optional<std::string> selection(const delivery::TargetWatch&) override { return selected; }
  delivery::PasteResult paste(delivery::PasteRequest request) override {
    const delivery::PasteAttempt attempt{base::Uuid::random(), {}};
    before_reservation();
    const auto sent = [&]() -> bool {
      // Nothing is typed unless the watch lets the paste begin and the journal has reserved the
      // attempt. If either fails, the attempt ends here, without keys and without being settled.
      if (request.watch->begin_dispatch() || !request.journal->reserve(attempt)) return false;
      before_keys();
      // The text is taken inside the journal's dispatch, so a dispatch that doesn't run its
      // function leaves the window without it. The lock is there because a test may read the texts
      // from another thread.
      const auto done = request.journal->dispatch(attempt, [&] {
        std::lock_guard lock(mutex_);
        texts_.emplace_back(request.text);
        return true;
      });
      using Kind = delivery::PasteOutcome::Kind;
      // Settles the attempt by what dispatch answered: input reported if it succeeded, input not
      // called if it failed.
      request.journal->settle(attempt,
                              {done ? Kind::InputReported : Kind::InputNotCalled, done ? 4U : 0U});
      return done.has_value();
    }();
    return {sent, delivery::PasteDiagnostic::Sent,
            std::make_shared<base::Watch<delivery::PasteLanding>>(delivery::PasteLanding::Landed)};
  }
  std::vector<std::string> texts() const {
    // Returns a copy made under the lock, so the caller can go through it while pastes continue.
    std::lock_guard lock(mutex_);
    return texts_;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::string> texts_;
};

class ScriptedEditor final : public editor::Editor {
 public:
  // The list of server files is made when it is asked for, so a test can change takes_long at any
  // time. It holds one blank entry if that is set, and none otherwise.
  explicit ScriptedEditor(settings::ProductSettingsOwner& settings)
      : Editor(settings, [this] { return std::vector<editor::ServerFiles>(takes_long ? 1 : 0); }) {}

  // Gets the budget of the edit, so a script can wait for it to run out. Unless a test replaces
  // it, it answers with a default Edit.
  std::function<editor::Edit(const base::OperationBudget&)> script = [](const auto&) {
    return editor::Edit();
  };
  std::atomic<bool> takes_long = false;
  // Handed out as it is for each edited selection. It starts as an empty text, not as a failure.
  std::expected<std::string, editor::Failure> edited_selection;

  editor::Edit edit(std::string_view, const dictionary::JobDictionary&,
                    const base::OperationBudget& budget, std::string_view) override {
    return script(budget);
  }
  std::expected<std::string, editor::Failure> edit_selection(
      std::string_view, std::string_view, const base::OperationBudget&) override {
    return edited_selection;
  }
};

struct ScriptedDesktop final : state::Listener {
  // Uses the scripted microphone and leaves `recorder` null. The other constructor makes the
  // recorder from the stores, and the coordinator then records with that.
  explicit ScriptedDesktop(const std::filesystem::path& folder, bool keeps_recordings = false)
      : stores(folder), coordinator(services(microphone, keeps_recordings)) {}
  // With another recorder, which `make` makes of the stores.
  ScriptedDesktop(
      const std::filesystem::path& folder,
      const std::function<std::unique_ptr<recording::DictationAudio>(Stores& stores)>& make)
      : stores(folder), recorder(make(stores)), coordinator(services(*recorder)) {}

  // Gathers references to this object's members, so the desktop has to stay where it is while the
  // coordinator lives. Recordings go to the folder "spool", where recovery_of looks for them.
  Services services(recording::DictationAudio& recording, bool keeps_recordings = false) {
    return {.store = *stores.store,
            .results = stores.results,
            .history = stores.history,
            .history_policy = stores.history_policy,
            .notices = stores.notices,
            .recording = recording,
            .recording_files = stores.folder / "spool",
            .desk = window,
            .backups = nullptr,
            .editor = editor,
            .listeners = listeners,
            .kept_recordings = keeps_recordings ? &stores.recordings : nullptr,
            .practise = [this](const auto&, auto text, const auto&) { return practise(text); }};
  }
  void practised(const base::Uuid&, bool arrived) override { has_practised = arrived; }
  // Comes from the coordinator by way of `listeners`. Both results are atomic so that a test can
  // read them from its own thread.
  void finished(const state::Finished& dictation) override { outcome = dictation.outcome.outcome; }

  bool is_over() {
    // Gives up after the time that `eventually` allows. A false answer means that a dictation was
    // still live then.
    return eventually([&] { return !coordinator.latest_live(); });
  }

  std::expected<DictationId, Refused> start() {
    return coordinator.start({.target = delivery::TargetWindow{.active = 1, .focus = 1}});
  }
  // Looks at the phase again and again, so it suits phases that last a while; one that passes
  // quickly can be missed.
  bool reaches(state::DictationPhase phase) {
    return eventually([&] { return coordinator.drive_status().view.phase == phase; });
  }
  // Starts, speaks and stops.
  DictationId speak(bool to_window = true) {
    // Without a window the dictation starts with no target. In both cases finish() waits for the
    // phase Speech, so there is something to recognise.
    const auto token = to_window ? start() : coordinator.start({});
    if (!token || !reaches(state::DictationPhase::Speech)) throw std::runtime_error("no recording");
    coordinator.finish(*token);
    return *token;
  }
  // The same, and waits for the end.
  DictationId dictate() {
    const auto token = speak();
    if (!is_over()) throw std::runtime_error("the dictation doesn't end");
    return token;
  }

  Stores stores;
  ScriptedMicrophone microphone;
  std::unique_ptr<recording::DictationAudio> recorder;
  ScriptedWindow window;
  std::atomic<std::optional<state::TranscriptionOutcome>> outcome;
  settings::ProductSettingsOwner product_settings{stores.settings};
  ScriptedEditor editor{product_settings};
  state::Listeners listeners;
  // Follows `listeners`, which it subscribes to, and is given up before that goes.
  const base::Subscription listening = listeners.add(*this);
  // Empty at first. A test that practises has to set it, as calling an empty function throws.
  std::function<results::OwnedDeliveryOutcome(std::string_view text)> practise;
  std::atomic<std::optional<bool>> has_practised;
  DictationCoordinator coordinator;  // last member: it uses all the others
};

// Takes the stores and the spool of the same desktop, so it finds what this coordinator, or an
// earlier one in the folder, has left.
inline Recovery recovery_of(ScriptedDesktop& desktop, StoredSpeech& speech) {
  Stores& stores = desktop.stores;
  return Recovery(*stores.store, stores.results, stores.history, stores.folder / "spool", speech,
                  desktop.coordinator);
}

// Starts, stops and cancellations in any order, faster than anybody presses keys.
inline void press_at_random(DictationCoordinator& coordinator, const std::function<void()>& start) {
  // The fixed seed gives the same row of presses in each run. Only the timing differs.
  std::mt19937 random(1);
  for (int press = 0; press < 200; ++press) {
    // Read before the choice is made, so the dictation may have ended by the time it is finished
    // or retired. The coordinator has to put up with such late calls.
    const auto live = coordinator.latest_live();
    switch (random() % 4) {
      case 0:
        start();
        break;
      case 1:
        if (live) coordinator.finish(*live);
        break;
      case 2:
        coordinator.cancel_latest();
        break;
      case 3:
        if (live) (void)coordinator.retire_job(*live);
        break;
    }
    std::this_thread::sleep_for(20ms);
  }
  // The last press may have been a start, so this leaves no dictation running on, and the caller
  // can wait for the end.
  coordinator.cancel_latest();
}

}  // namespace quillvox::job
