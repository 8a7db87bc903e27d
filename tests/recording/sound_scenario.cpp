// Dictations as the user has them, with a sound server: only the words that are recognised and the
// window that gets them are made up.
#include <gmock/gmock.h>

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "dictation/recording/dictation_reporter.h"
#include "dictation/recording/recording_cues.h"
#include "job/scripted_desktop.h"
#include "recording/studio.h"

namespace quillvox::recording {
namespace {

using testing::ElementsAre;

// Returns nothing because ASSERT_EQ demands it. A failure ends this function and marks the test as
// failed, but the caller goes on.
void shell(const std::string& command) {
  ASSERT_EQ(std::system(command.c_str()), 0) << command;
}

// Counts what is played.
class SoundEvents {
 public:
  explicit SoundEvents(std::string file) : file_(std::move(file)) {
    // pactl writes its events to the file in the background, and its process id is kept for the
    // destructor. The loop after it waits until an event about a client arrives; without that, a
    // sound played at once could be missed.
    shell("pactl subscribe > " + file_ + " & echo $! > " + file_ + ".pid");
    // Any other program that calls shows that it listens.
    shell("until grep -q client " + file_ + "; do pactl info > /dev/null; sleep 0.05; done");
  }
  ~SoundEvents() { shell("kill $(cat " + file_ + ".pid)"); }

  int sounds() const {
    int count = 0;
    std::ifstream file(file_);
    for (std::string line; std::getline(file, line);) {
      // Each stream that is played brings one such event. Those for 'change' and 'remove' don't
      // count, or a sound would be counted several times.
      count += line.starts_with("Event 'new' on sink-input");
    }
    return count;
  }

 private:
  const std::string file_;
};

// Joins a real recorder, which listens through the sound server, to a scripted desktop, speech
// pack and engine. The coordinator starts and finishes dictations, the recorder stores the sound,
// and the reporter hands each view to states, where the tests look for the phases.
class Dictation : public testing::Test {
 protected:
  Dictation() {
    const auto cues = [](auto& all) {
      all.audio_feedback = true;
      all.audio_feedback_end = true;
      all.mute_while_recording = false;  // which takes the real program
    };
    // Throws, since gtest's ASSERT macros can't be used in a constructor or in a function that
    // returns a value, such as start().
    if (!desktop.stores.settings.update(cues)) throw std::runtime_error("no settings");
  }

  recordings::DictationId start() {
    const auto token = desktop.start();
    if (!token) throw std::runtime_error("no dictation");
    return *token;
  }
  state::DictationView state() const {
    std::lock_guard lock(mutex);
    // There is always a last element, because states begins with a default view. It is copied
    // under the lock, as the reporter may append at any time.
    return states.back();
  }
  bool reaches(state::DictationPhase phase) const {
    return eventually([&] { return state().phase == phase; });
  }
  bool listens() const {
    return eventually([&] {
      return state().phase == state::DictationPhase::Quiet ||
             state().phase == state::DictationPhase::Speech;
    });
  }
  void say(const std::string& text) const {
    const std::string file = folder / "speech.wav";
    // Plays into the sink vmic, whose monitor is the source of the microphone. It returns when all
    // has been played, so the call lasts as long as the voice. The text stands in single quotes
    // and must not contain one.
    shell("flite -voice rms -t '" + text + "' -o " + file + " && paplay --device=vmic " + file);
  }

  // How the files have the recording that is being recognised.
  struct Recording {
    std::string reason, gaps;
    double seconds;
  };
  Recording recording() const {
    auto database =
        base::Sqlite::open(folder / "spool/recording-spool.sqlite3", base::Sqlite::Mode::ReadOnly);
    // committed counts samples: 48'000 of them are 3 seconds. Only the first closed recording is
    // read, so this is for tests that have made just one.
    auto row = database.prepare("SELECT reason, gaps, committed FROM capture WHERE sealed = 1");
    if (!row.step()) throw std::runtime_error("no closed recording");
    return {row.text(0), row.text(1), row.integer(2) / 16'000.0};
  }

  test::TemporaryFolder folder;
  // The delay of a second keeps a dictation in Processing long enough for a test to see the phase.
  ScriptedPack pack{folder.path(), {.text = "hello", .delay_ms = 1000}};
  models::ModelManager models{{.folder = folder / "models"}};
  base::Watch<desktop::SessionState> machine;
  job::ScriptedDesktop desktop{
      folder.path(), [this](job::Stores& stores) {
        return std::make_unique<DictationRecorder>(
            DictationRecorder::Services{.settings = stores.settings,
                                        .speech_pack = pack,
                                        .models = models,
                                        .notices = stores.notices,
                                        .machine = machine,
                                        .engine = start_scripted_engine()});
      }};

  mutable std::mutex mutex;
  std::vector<state::DictationView> states{{}};
  std::atomic<int> signals = 0;
  // Declared last, so it is destroyed first, while the mutex, the list and the coordinator that it
  // uses still exist.
  DictationReporter publisher{desktop.coordinator,
                              desktop.stores.notices,
                              {.state =
                                   [this](const state::DictationView& view) {
                                     std::lock_guard lock(mutex);
                                     states.push_back(view);
                                   },
                               .signal = [this](const state::DictationSignal&) { ++signals; }}};
};

TEST_F(Dictation, FromTheMicrophoneToTheWindow) {
  // Listens before the dictation starts, or the first cue would be missed.
  const SoundEvents events(folder / "events");
  const auto token = start();
  ASSERT_TRUE(listens());
  const auto listening = std::chrono::steady_clock::now();
  const int signals_before = signals;
  // A second without a voice, so that Quiet shows as a phase before Speech.
  std::this_thread::sleep_for(1s);
  say("the meeting has been moved to three in the afternoon");
  const std::chrono::duration<double> heard = std::chrono::steady_clock::now() - listening;
  const double signals_a_second = (signals - signals_before) / heard.count();
  desktop.coordinator.finish(token);

  ASSERT_TRUE(reaches(state::DictationPhase::Processing));
  const Recording recorded = recording();
  EXPECT_EQ(recorded.reason, "stopped");
  EXPECT_EQ(recorded.gaps, "[]");
  // The recording has to cover the time from listening to the end of the voice, less 0.3 seconds,
  // and may be no longer than the elapsed time shown to the user, plus 0.1.
  EXPECT_GT(recorded.seconds, heard.count() - 0.3);
  EXPECT_LT(recorded.seconds, state().elapsed_ms->value / 1000.0 + 0.1) << "with the opening";
  EXPECT_NEAR(signals_a_second, 24, 5);
  EXPECT_TRUE(eventually([&] { return !desktop.window.texts().empty(); }));
  EXPECT_THAT(desktop.window.texts(), ElementsAre("hello"));
  EXPECT_TRUE(desktop.stores.notices.active().empty());

  {
    std::lock_guard lock(mutex);
    std::vector<state::DictationPhase> phases;
    for (const auto& view : states) phases.push_back(view.phase);
    const state::DictationPhase beginning[] = {state::DictationPhase::Opening,
                                               state::DictationPhase::Quiet,
                                               state::DictationPhase::Speech};
    // Looks for the three phases directly after one another: Opening, Quiet, Quiet, Speech
    // wouldn't match, so this also notices a view that is sent twice.
    EXPECT_NE(std::ranges::search(phases, beginning).begin(), phases.end())
        << testing::PrintToString(phases);
  }
  // First waits for the third sound, which may come late, then checks that there is no fourth.
  EXPECT_TRUE(eventually([&] { return events.sounds() >= 3; }));
  EXPECT_EQ(events.sounds(), 3) << "a cue, the voice, and another cue";
}

TEST_F(Dictation, TheMicrophoneIsUnplugged) {
  start();
  ASSERT_TRUE(listens());
  // say() blocks until the voice ends, so it runs in a thread while the microphone is taken away
  // in mid-sentence.
  std::jthread voice([&] { say("the meeting has been moved to three in the afternoon"); });
  ASSERT_TRUE(reaches(state::DictationPhase::Speech));
  std::this_thread::sleep_for(1s);
  shell("pactl unload-module module-remap-source");

  ASSERT_TRUE(reaches(state::DictationPhase::Processing)) << "nobody had to stop it";
  const Recording recorded = recording();
  EXPECT_EQ(recorded.reason, "device_stopped");
  EXPECT_EQ(recorded.gaps, "[\"UnknownTail\"]");
  EXPECT_GT(recorded.seconds, 0.9);
  ASSERT_EQ(desktop.stores.notices.active().size(), 1u);
  EXPECT_EQ(desktop.stores.notices.active()[0].code, state::NoticeCode::RecordingFailed);
  ASSERT_TRUE(reaches(state::DictationPhase::Manual));
  EXPECT_TRUE(desktop.window.texts().empty()) << "half a sentence waits for the user";
  // The first voice must have ended, or it would be heard in the next dictation.
  voice.join();

  // Another microphone is there, and the next dictation works.
  shell("pactl load-module module-remap-source master=vmic.monitor source_name=other");
  shell("pactl set-default-source other");
  const auto next = start();
  ASSERT_TRUE(listens());
  say("hello");
  desktop.coordinator.finish(next);
  EXPECT_TRUE(eventually([&] { return desktop.window.texts().size() == 1; }));
}

TEST(RecordingCues, DoNotKeepTheProgramWhenTheSoundServerHangs) {
  // The server is looked for among the children of this program's parent. The shell expands this
  // anew in each command.
  const std::string server = "$(pgrep -P " + std::to_string(getppid()) + " pulse)";
  // A stopped process keeps its connections open but answers nothing, so clients wait instead of
  // being refused.
  shell("kill -STOP " + server);
  const auto end_while_it_sounds = [] {
    std::atomic<bool> begun = false;
    // begun may be local: std::exit doesn't unwind the stack, so it still exists if the player
    // calls back during the exit.
    play(RecordingCue::Stop, CueSounds(settings::AppSettings()), [&] { return begun = true; });
    eventually([&] { return begun.load(); });
    // If the exit hangs, the alarm kills the child process that EXPECT_EXIT runs this in, and the
    // test fails because there was no exit code 0.
    alarm(15);  // libpulse itself gives up after 30 seconds
    std::exit(0);
  };
  EXPECT_EXIT(end_while_it_sounds(), testing::ExitedWithCode(0), "");
  // Wakes the server again, since it is shared with whatever runs afterwards.
  shell("kill -CONT " + server);
}

}  // namespace
}  // namespace quillvox::recording

// Not the one of gmock_main: Debian's libwebrtc_audio_processing has a function main, too.
int main(int count, char** arguments) {
  testing::InitGoogleMock(&count, arguments);
  return RUN_ALL_TESTS();
}
