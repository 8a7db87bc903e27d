/*
 * Drives dictations from prepare() over open() to the closed recording, with a scripted
 * microphone, machine state and models. Sound goes in through studio.microphone; what comes of it
 * is read from the session while it runs and from the closed file after end(). A dictation holds
 * the microphone until it is destroyed, which is why many tests put one in a block and then wait
 * for the studio to be idle. The last part checks which speech model a dictation gets.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "dictation/recording/recording_sink.h"
#include "recording/studio.h"
#include "support/speech.h"

namespace quillvox::recording {
namespace {

using recordings::RecordingEnd;
using recordings::SampleTag;
using state::NoticeCode;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Recording, IsSealedWithAllThatWasSaid) {
  Studio studio;
  const auto dictation = studio.record();
  EXPECT_FALSE(dictation.session->now().started);

  auto speech = tests::spoken("hello");
  speech.resize(speech.size() + 8000);  // and a pause
  const auto middle = speech.begin() + 8000;
  // The first 8000 samples have to show as speech while the recording runs. The rest follows
  // afterwards, so usable_end and the samples read back must cover both parts without a seam.
  studio.microphone.hear({speech.begin(), middle});
  RecordingMoment reading;
  EXPECT_TRUE(eventually([&] {
    reading = dictation.session->now();
    return reading.level && reading.level->speech;
  }));
  EXPECT_TRUE(reading.active && reading.started);
  studio.microphone.hear({middle, speech.end()});

  const auto closed = dictation.end();
  ASSERT_TRUE(closed);
  EXPECT_TRUE(closed->verified);
  EXPECT_THAT(closed->gaps, IsEmpty());
  EXPECT_EQ(closed->end_reason, RecordingEnd::Stopped);
  EXPECT_EQ(closed->usable_end, speech.size());
  const auto window = studio.read(dictation);
  ASSERT_TRUE(window);
  EXPECT_EQ(window->samples, speech) << "recorded as it was heard, however quiet";
  EXPECT_THAT(window->tags, Contains(SampleTag::Speech));
  EXPECT_TRUE(dictation.session->still_current());
  EXPECT_THAT(studio.notices.active(), IsEmpty());
}

TEST(Recording, TellsOfPausesWhatCanBeReadAlready) {
  Studio studio;
  const auto dictation = studio.record();
  const auto& progress = dictation.session->progress();
  const auto reaches = [&](const std::function<bool(const recordings::RecordingProgress&)>& state) {
    return eventually([&] { return state(progress.value()); });
  };
  const auto speech = tests::spoken("hello");
  const auto is_silent = [](float sample) { return std::abs(sample) < 0.01f; };
  // Searches from the back for the last sample that isn't silent; its distance from rend() is its
  // index plus one. Were it index 6 of 10, said would be three steps from rbegin() and end would
  // be 7.
  const auto said = std::find_if_not(speech.rbegin(), speech.rend(), is_silent);
  const double end = speech.rend() - said;

  studio.microphone.hear(speech);
  studio.microphone.hear(std::vector<float>(4096));
  // An empty optional compares less than any value, so pause > 0u also means that there is a
  // pause, and *now.pause may be read after it.
  ASSERT_TRUE(reaches([](const auto& now) {  // not the pause before the word
    return now.pause > 0u && now.written >= *now.pause + recordings::RecordingProgress::kPause;
  }));
  EXPECT_NEAR(*progress.value().pause, end, recordings::kSampleRate / 10);
  EXPECT_FALSE(progress.value().long_pause);

  const auto pause = progress.value().pause;
  studio.microphone.hear(std::vector<float>(8192));
  // 4096 samples of silence made a pause but not a long one; with 8192 more the same position
  // becomes the long pause. New speech then moves pause on, while long_pause keeps the old
  // position.
  EXPECT_TRUE(reaches([&](const auto& now) { return now.long_pause == pause; }));
  studio.microphone.hear(speech);
  EXPECT_TRUE(reaches([&](const auto& now) { return now.pause != pause; }));
  EXPECT_EQ(progress.value().long_pause, pause);
}

TEST(Recording, SaysWhatInterruptedIt) {
  using Do = std::function<void(Studio&, Studio::Dictation&)>;
  // In the case of the locker the callback changes nothing in the state and just returns true;
  // that alone has to interrupt the dictation.
  struct {
    const char* what;
    bool abandoned;  // nobody is there: no reason to report a failure
    Do interrupt;
  } interruptions[] = {
      {"the microphone is unplugged", false,
       [](Studio& studio, auto&) {
         studio.microphone.fail({microphone::BackendErrorKind::DeviceUnavailable, "gone"});
       }},
      {"the machine sleeps", true,
       [](Studio& studio, auto&) {
         studio.machine.change([](auto& state) { return ++state.sleeps; });
       }},
      {"the screen is locked", true,
       [](Studio& studio, auto&) {
         studio.machine.change([](auto& state) { return state.locked = true; });
       }},
      {"a locker is asked to lock it, and may tell no more", true,
       [](Studio& studio, auto&) { studio.machine.change([](auto&) { return true; }); }},
      {"another microphone is chosen", false,
       [](Studio& studio, auto&) {
         // Writes the setting directly, since select_microphone answers Busy during a dictation.
         ASSERT_TRUE(studio.settings.update([](auto& all) { all.selected_microphone = "other"; }));
       }},
      {"the microphone sends rubbish", false,
       [](Studio& studio, auto&) { studio.microphone.hear(std::vector<float>(1024, NAN)); }},
      {"the user forbids it", false,
       [](Studio&, Studio::Dictation& dictation) { dictation.session->request_interruption(); }},
  };
  // One studio serves all cases, so whatever an interruption leaves behind would show in the next
  // one.
  Studio studio;
  for (const auto& [what, abandoned, interrupt] : interruptions) {
    SCOPED_TRACE(what);
    auto dictation = studio.record();
    studio.microphone.hear(std::vector<float>(16'000, 0.1f));
    // Without this wait the interruption could come before the recording has begun, which is
    // another case.
    ASSERT_TRUE(eventually([&] { return dictation.session->now().started; }));
    EXPECT_TRUE(dictation.session->now().active);
    interrupt(studio, dictation);
    EXPECT_TRUE(eventually([&] { return !dictation.session->now().active; }));
    EXPECT_FALSE(dictation.session->still_current());
    EXPECT_EQ(dictation.session->now().abandoned, abandoned);

    const auto closed = dictation.end();
    ASSERT_TRUE(closed);
    // A recording that the user stops has the reason Stopped and no gaps. Here end() comes too
    // late for that, so the unknown end must be on record, while the part before it still
    // verifies.
    EXPECT_EQ(closed->end_reason, RecordingEnd::DeviceStopped);
    EXPECT_THAT(closed->gaps, Contains(recordings::Gap(recordings::UnknownTail{})));
    EXPECT_TRUE(closed->verified);
    // Each time the next dictation works.
    studio.machine.change([](auto& state) { return std::exchange(state.locked, false); });
  }
}

TEST(Recording, LostAudioIsOnRecord) {
  Studio studio;
  auto dictation = studio.record();
  studio.microphone.hear(std::vector<float>(16'000, 0.1f));
  studio.microphone.lose(1600);
  // Ends like any ordinary dictation, but the 1600 lost samples turn the reason from Stopped into
  // DeviceStopped.
  const auto closed = dictation.end();
  ASSERT_TRUE(closed);
  EXPECT_EQ(closed->end_reason, RecordingEnd::DeviceStopped);
  EXPECT_THAT(closed->gaps, ElementsAre(recordings::Gap(recordings::UnknownTail{})));
}

TEST(Recording, TellsAtOnceThatTheDiskFails) {
  Studio studio;
  const auto dictation = studio.record();
  std::filesystem::remove_all(studio.recording_files);
  // Each attempt feeds another 1600 samples, because a missing folder can only be noticed when
  // there is something to write.
  EXPECT_TRUE(eventually([&] {
    studio.microphone.hear(std::vector<float>(1600, 0.1f));
    studio.microphone.settle();
    std::this_thread::sleep_for(20ms);
    return !dictation.session->now().active;
  }));
  EXPECT_FALSE(dictation.end());
}

// Hears nothing but its own failure.
struct BrokenDetector final : engine::VadModel {
  struct Session final : engine::VadSession {
    engine::EngineResult<std::vector<float>> feed(std::span<const float>) override {
      return std::unexpected(engine::EngineError{engine::EngineStatus::Backend});
    }
    void reset() override {}
  };
  std::uint32_t sample_rate() const override { return recordings::kSampleRate; }
  std::uint32_t frame_size() const override { return 512; }
  // Opening succeeds, so the gate can be built and the failure comes with the first frame.
  engine::EngineResult<std::unique_ptr<engine::VadSession>> open_session() const override {
    return std::make_unique<Session>();
  }
};

TEST(Recording, GoesOnWithoutItsDetector) {
  const test::TemporaryFolder folder;
  const auto job = test::new_job();
  const auto signals = std::make_shared<RecordingSignals>();
  RecordingSessionSink sink(
      *SpeechGate::open(BrokenDetector()),
      *recordings::start_recording(folder / "spool", job, test::owner_of(job)), signals,
      {.started = [] {}, .continuous = [] { return true; }});
  const std::vector<float> frame(512, 0.1f);
  // Calls the sink directly, with no microphone in between. All ten frames must be stored, 5120
  // samples, although the detector fails on the first.
  for (int i = 0; i < 10; ++i) sink.deliver({frame, frame.size()});
  // The two failures are kept apart: signals->failed would mean the recording itself,
  // detector_failed() only costs the verdicts on speech.
  EXPECT_FALSE(signals->failed);
  EXPECT_TRUE(sink.detector_failed());
  // The files are moved out of the sink, so nothing may be delivered to it after this.
  const auto closed =
      recordings::close_recording(std::move(sink.files()), RecordingEnd::DeviceStopped);
  ASSERT_TRUE(closed);
  EXPECT_EQ(closed->usable_end, 10 * frame.size());
}

TEST(Recording, TheUserIsToldWhyItCannotBegin) {
  using Kind = microphone::BackendErrorKind;
  const std::pair<Kind, NoticeCode> refusals[] = {
      {Kind::DeviceUnavailable, NoticeCode::NoMicrophone},
      {Kind::PermissionDenied, NoticeCode::MicPermissionDenied},
      {Kind::DeviceBusy, NoticeCode::RecordingFailed},
  };
  Studio studio;
  for (const auto& [refusal, notice] : refusals) {
    studio.microphone.refusal = {refusal, "no"};
    // A refusing microphone doesn't show yet in prepare(); the refusal comes from open().
    auto dictation = studio.prepare();
    ASSERT_TRUE(dictation);
    EXPECT_EQ(studio.open(*dictation).error(), RecordingRefusal::Microphone);
    // Still one in the second and third round, though nothing clears the notices: a new failure
    // takes the place of the last.
    ASSERT_EQ(studio.notices.active().size(), 1u);
    EXPECT_EQ(studio.notices.active()[0].code, notice);
    EXPECT_EQ(studio.notices.active()[0].token->id, dictation->job.identity.dictation.id);
    studio.microphone.settle();
  }
  studio.microphone.refusal.reset();
  studio.record();
}

TEST(Recording, OnlyOneDictationGetsTheMicrophone) {
  Studio studio;
  {
    // prepare() alone reserves the microphone, even if open() is never called, and destroying its
    // result gives it back.
    const auto first = studio.prepare();
    ASSERT_TRUE(first);
    EXPECT_FALSE(studio.audio.try_is_idle());
    EXPECT_EQ(studio.prepare().error(), RecordingRefusal::Unavailable);
  }
  EXPECT_TRUE(studio.audio.try_is_idle());

  // What the user saw when the key went down no longer holds.
  const auto before = studio.audio.conditions();
  // Only the count goes up; asleep isn't set. So conditions seen before a sleep are stale even
  // when the machine is awake again.
  studio.machine.change([](auto& state) { return ++state.sleeps; });
  const auto cancelled = std::make_shared<std::atomic<bool>>(false);
  EXPECT_EQ(studio.audio.prepare({{}, *before, cancelled}).error(), RecordingRefusal::Stale);
  studio.machine.change([](auto& state) { return state.asleep = true; });
  EXPECT_FALSE(studio.audio.conditions());
  // set() replaces the whole state, asleep included, so here the lock alone is the reason.
  studio.machine.set({.locked = true});
  EXPECT_FALSE(studio.audio.conditions()) << "somebody else may stand before the machine";
}

TEST(Recording, AnotherMicrophoneIsForTheNextOne) {
  Studio studio;
  const auto chosen = [&] { return studio.settings.get_settings()->selected_microphone; };
  {
    const auto dictation = studio.record();
    EXPECT_EQ(studio.audio.select_microphone("USB Mic").error(), state::MicrophoneError::Busy);
    // A refused choice must not reach the settings either, or it would interrupt the running
    // dictation.
    EXPECT_EQ(chosen(), std::nullopt);
    EXPECT_TRUE(dictation.session->still_current());
  }
  ASSERT_TRUE(eventually([&] { return studio.audio.try_is_idle(); }));
  EXPECT_TRUE(studio.audio.select_microphone("USB Mic"));
  EXPECT_EQ(chosen(), "USB Mic");
  const auto next = studio.prepare();
  ASSERT_TRUE(next);
  EXPECT_TRUE(studio.open(*next));
  EXPECT_EQ(studio.microphone.opened, "USB Mic");
}

// A Bluetooth headset may take seconds to answer.
TEST(Recording, AnOpeningCanBeCancelled) {
  Studio studio;
  studio.microphone.answers_open = false;
  auto dictation = studio.prepare();
  ASSERT_TRUE(dictation);
  const auto begun = std::chrono::steady_clock::now();
  // open() blocks this thread, so the cancelling has to come from another one. It is declared
  // after dictation and thus joined before the flag it writes to goes away.
  std::jthread user([&] {
    std::this_thread::sleep_for(100ms);
    *dictation->cancelled = true;
  });
  EXPECT_EQ(studio.open(*dictation).error(), RecordingRefusal::Stale);
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 8s) << "an opening may take ten seconds";
  // The user cancelled it, so there is nothing to report.
  EXPECT_THAT(studio.notices.active(), IsEmpty());
  dictation->session.reset();
  EXPECT_TRUE(eventually([&] { return studio.audio.try_is_idle(); }));
}

TEST(Recording, AMicrophoneThatDoesNotCloseIsLeftAloneUntilItDoes) {
  Studio studio;
  studio.microphone.confirms_release = false;
  {
    const auto dictation = studio.record();
    EXPECT_EQ(dictation.end().error().error, recordings::RecordingError::WriterLost);
  }
  ASSERT_EQ(studio.notices.active().size(), 1u);
  EXPECT_EQ(studio.notices.active()[0].detail, "Microphone closure could not be confirmed.");
  // The dictation is gone by now, but a microphone that may still be open blocks the next one:
  // there are no conditions to prepare it with.
  EXPECT_FALSE(studio.audio.conditions());
  EXPECT_FALSE(studio.audio.try_is_idle());

  // This answers for the release that is still pending; the flag below lets later ones, such as
  // that of the last line, confirm by themselves.
  studio.microphone.confirm_release();
  studio.microphone.confirms_release = true;
  EXPECT_TRUE(eventually([&] { return studio.audio.conditions().has_value(); }));
  studio.record();
}

// ---- The model that the user chose ----

class ChosenModel : public testing::Test {
 protected:
  ChosenModel() { create_directory(studio.models.folder()); }
  void choose(const tests::Script& script) {
    const tests::ScriptedModel model(script);
    // Overwrites a file of the same name, so a broken model can be replaced by a working one. The
    // rescan comes before the setting, so that "mine" is known when it is chosen.
    copy_file(model.path(), file, std::filesystem::copy_options::overwrite_existing);
    studio.models.rescan();
    EXPECT_TRUE(studio.settings.update([](auto& all) { all.selected_model = "mine"; }));
  }
  // What a dictation hears now.
  std::string heard() {
    // Opens a new session on each call, since a session keeps its model. A second of silence will
    // do, as the scripted model answers with its text anyway; an error is returned in place of the
    // text.
    const auto session = studio.audio.open_recogniser({});
    session->load();
    EXPECT_TRUE(session->loaded_info());
    auto text = session->submit(std::vector<float>(16'000), {}, [] { return true; });
    return text ? text->text : text.error();
  }

  Studio studio{{.text = "of the pack"}};
  const std::filesystem::path file = studio.models.folder() / "mine.gguf";
};

TEST_F(ChosenModel, Dictates) {
  EXPECT_EQ(heard(), "of the pack");
  // Loaded before the choice and used after it.
  const auto before = studio.audio.open_recogniser({});
  before->load();
  choose({.text = "mine"});
  EXPECT_EQ(heard(), "mine");
  const auto text = before->submit(std::vector<float>(16'000), {}, [] { return true; });
  ASSERT_TRUE(text) << text.error();
  EXPECT_EQ(text->text, "of the pack") << "a dictation keeps the model that it began with";
  EXPECT_NE(before->loaded_info()->identity, file);

  remove(file);
  EXPECT_EQ(heard(), "of the pack");
  // The missing file also clears the choice, so later dictations don't look for it again.
  EXPECT_EQ(studio.settings.get_settings()->selected_model, "");
  ASSERT_EQ(studio.notices.active().size(), 1);
  EXPECT_EQ(studio.notices.active()[0].code, NoticeCode::ModelLoadFailed);
}

TEST_F(ChosenModel, GivesWayWhereItCantBeLoaded) {
  choose({.text = "mine", .fault = "load error"});
  EXPECT_EQ(heard(), "of the pack");
  ASSERT_EQ(studio.notices.active().size(), 1);
  // Cleared so that a second notice about the same model would be seen below.
  studio.notices.clear(state::NoticeSource::Model);
  EXPECT_EQ(heard(), "of the pack");
  EXPECT_THAT(studio.notices.active(), IsEmpty()) << "the user knows it already";

  EXPECT_FALSE(studio.audio.try_model("mine"));
  // Same name, but a file that loads: the earlier failure must not be held against it.
  choose({.text = "mine"});
  EXPECT_TRUE(studio.audio.try_model("mine"));
  EXPECT_THAT(studio.notices.active(), IsEmpty());
  EXPECT_EQ(studio.audio.recognisers().loaded(), file);
  EXPECT_TRUE(studio.audio.recognisers().unload());
  EXPECT_FALSE(studio.audio.recognisers().loaded());
  // A session that has loaded the model keeps it in use. Before, with no session left, unload()
  // succeeded.
  const auto using_it = studio.audio.open_recogniser({});
  using_it->load();
  EXPECT_FALSE(studio.audio.recognisers().unload());
}

}  // namespace
}  // namespace quillvox::recording
