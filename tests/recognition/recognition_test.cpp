/*
 * Checks how a recording becomes text: how texts are joined, where segments are cut, how quiet
 * speech is raised and silence told, and how Recognition works through a recording. A Recording
 * answers reads as a finished one would, and a ScriptedRecogniser stands in for the model and
 * counts how often it is asked. Tests that call only finish have everything recognised at the end.
 * Those that call follow publish progress, wait until the recogniser has been asked as often as
 * expected, and leave the rest to finish. The Journalled tests also write the segments into a
 * store.
 */
#include "speech/recognition/recognition.h"

#include <algorithm>
#include <cmath>

#include "profile/profile_fixture.h"
#include "recognition/scripted_recogniser.h"
#include "speech/recognition/quiet_speech_gain.h"
#include "speech/recognition/segment_journal.h"
#include "speech/recognition/segment_text.h"
#include "store/profile/guest_session.h"
#include "support/eventually.h"

namespace quillvox::recognition {
namespace {

using enum RecognitionError::Kind;
using recordings::kSampleRate;
using recordings::RecordingWindow;
using recordings::SampleTag;

// A closed recording in which every sample holds the second it belongs to.
struct Recording {
  // Second 37 is stored as 0.037, so a sample tells where it comes from. All of it counts as
  // speech until pause says otherwise.
  explicit Recording(std::size_t seconds) {
    for (std::size_t second = 0; second < seconds; ++second) {
      samples.insert(samples.end(), kSampleRate, float(second) / 1000);
      tags.insert(tags.end(), kSampleRate, SampleTag::Speech);
    }
  }
  // Changes only the tags, up to but not including the second to; the samples keep their sound.
  // Both ends must lie within the recording.
  void pause(double from, double to) {
    std::fill(tags.begin() + std::size_t(from * kSampleRate),
              tags.begin() + std::size_t(to * kSampleRate), SampleTag::Noise);
  }
  // The reader points to this recording, which must outlive it, and sees later changes to it.
  // start must not lie past the end. A longer read is cut short there, and only one that reaches
  // the end is marked Complete.
  RecordingReader reader() const {
    return
        [this](std::uint64_t start,
               std::uint64_t length) -> std::expected<RecordingWindow, recordings::RecordingError> {
          const auto end = std::min<std::uint64_t>(start + length, samples.size());
          RecordingWindow window{.start = start, .committed = samples.size()};
          window.samples.assign(samples.begin() + start, samples.begin() + end);
          window.tags.assign(tags.begin() + start, tags.begin() + end);
          window.readable_limit = samples.size();
          if (end == samples.size()) window.end_state = recordings::RecordingWindowEnd::Complete;
          return window;
        };
  }

  std::vector<float> samples;
  std::vector<SampleTag> tags;
};

std::string text_of(const Recording& recording, ScriptedRecogniser& recogniser) {
  recogniser.load();
  std::string text;
  Recognition recognition({recording.reader(), recogniser, [] { return true; },
                           [&](const auto&, const Segment& segment) -> Recognition::Done {
                             join_text(text, segment.text);
                             return {};
                           }});
  return recognition.finish() ? text : "failed";
}

// Names a sound by its first sample: 0.037 gives "37". It rounds since a float times 1000 may fall
// just short of the whole number.
std::string first_second(std::span<const float> samples) {
  return std::to_string(std::lround(samples.front() * 1000));
}

// Chinese and Thai are joined without a space, Russian and English with one. A full stop goes if
// the next text continues in lower case, but that of "p.m." stays, as do "..." and "?". Sounds in
// brackets are left out if they are the whole text; "(again)" within a sentence and a bracket that
// never closes stay.
TEST(SegmentText, JoinsAsTheScriptDemands) {
  constexpr struct {
    std::string_view first, second, joined;
  } kCases[] = {
      {"Hello", " world\n", "Hello world"},
      {"你好", "世界", "你好世界"},
      {"Hello", "世界", "Hello世界"},
      {"Hello", "　 ", "Hello"},
      {"", "Hello", "Hello"},
      {"สวัสดี", "ครับ", "สวัสดีครับ"},
      {"Привет", "мир", "Привет мир"},
      {"The purpose of this test.", "is to give you", "The purpose of this test is to give you"},
      {"Цель этой проверки.", "показать", "Цель этой проверки показать"},
      {"This is a test.", "Is it?", "This is a test. Is it?"},
      {"We meet at 3 p.m.", "in the hall.", "We meet at 3 p.m. in the hall."},
      {"Wait...", "what?", "Wait... what?"},
      {".", "what", "what"},
      {"Ready?", "yes", "Ready? yes"},
      {"One.", "[BLANK_AUDIO]", "One."},
      {"", " (Bell) *thud* ♪", ""},
      {"", "【拍手】", ""},
      {"[Music]", "Hello (again).", "Hello (again)."},
      {"", "(and so on", "(and so on"},
  };
  for (const auto& [first, second, joined] : kCases) {
    std::string text;
    join_text(text, first);
    join_text(text, second);
    EXPECT_EQ(text, joined);
  }
}

// A paragraph needs both a finished sentence before it and a beginning that isn't in lower case; a
// digit will do. Otherwise the texts are joined as join_text does it, and "[Music]" adds not even
// the break.
TEST(SegmentText, BeginsAParagraphAfterAWholeSentence) {
  constexpr struct {
    std::string_view first, second, joined;
  } kCases[] = {
      {"It rained.", "Then it stopped.", "It rained.\n\nThen it stopped."},
      {"“It rained.”", "1 hour later", "“It rained.”\n\n1 hour later"},
      {"下雨了。", "后来停了。", "下雨了。\n\n后来停了。"},
      {"It rained.", "and stopped.", "It rained and stopped."},
      {"It rained", "Then it stopped.", "It rained Then it stopped."},
      {"It rained.", "[Music]", "It rained."},
      {"", "It rained.", "It rained."},
  };
  for (const auto& [first, second, joined] : kCases) {
    std::string text(first);
    join_paragraphs(text, second);
    EXPECT_EQ(text, joined);
  }
}

TEST(SegmentCut, LiesInTheLongestPauseOrTheQuietestMoment) {
  Recording recording(25);
  const auto cut = [&] {
    return double(plan_segment_cut(*recording.reader()(0, recordings::kLongestWindow))) /
           kSampleRate;
  };

  std::ranges::fill(recording.samples, 0.1F);
  // Half a second from 21 s on is equally quiet, so the first tenth wins, 21.0 to 21.1, and the
  // cut lies in its middle.
  std::fill_n(recording.samples.begin() + 21 * kSampleRate, kSampleRate / 2, 0.01F);
  EXPECT_NEAR(cut(), 21.05, 0.01) << "no pause: in the first quiet tenth of a second";
  recording.pause(2, 4);
  EXPECT_NEAR(cut(), 21.05, 0.01) << "a pause near the beginning doesn't count";
  recording.pause(8, 9);
  recording.pause(15, 15.5);
  // Of 1 s and 0.5 s the longer pause wins and is cut in its middle, (8 + 9) / 2; the quiet moment
  // at 21 s no longer matters.
  EXPECT_NEAR(cut(), 8.5, 0.01);
}

TEST(QuietSpeech, IsRaisedAsFarAsItsNoiseAllows) {
  // Ten seconds in which somebody speaks for one of three.
  const auto gain = [](float speech, float noise, float peak) {
    std::vector<float> samples(10 * kSampleRate);
    for (std::size_t i = 0; i < samples.size(); ++i) {
      // Divides into whole seconds first, so seconds 0, 3, 6 and 9 hold the speech.
      samples[i] = i / kSampleRate % 3 == 0 ? speech : noise;
    }
    samples.back() = peak;
    return quiet_speech_gain(samples);
  };
  // 0.2 x 4.4 is 0.88, so the loudest sample stays below 1.
  EXPECT_NEAR(gain(0.01F, 0.001F, 0.2F), 4.4, 0.001) << "the peak is the limit";
  EXPECT_NEAR(gain(0.01F, 0.002F, 0.05F), 2.8, 0.001) << "the noise is";
  // Neither peak nor noise stands in the way here, and yet no more than 8 is expected, which makes
  // 0.001 only 0.008.
  EXPECT_EQ(gain(0.001F, 0, 0.001F), 8);
  EXPECT_EQ(gain(0.05F, 0.001F, 0.05F), 1) << "loud enough";
  EXPECT_EQ(gain(0.01F, 0.005F, 0.01F), 1) << "hardly more than noise";
  EXPECT_EQ(gain(0.01F, 0.001F, 0.9F), 1) << "something in it is loud";
  EXPECT_EQ(gain(0, 0, 0), 1);
  EXPECT_EQ(quiet_speech_gain(std::vector(1599, 0.01F)), 1) << "too short to tell";
}

// None means that there is speech or may be, Quiet that there is sound but no speech, Muted that
// all samples are 0. A single sample other than 0 turns Muted into Quiet, however late it comes.
TEST(Silence, IsAWholeRecordingWithoutSpeech) {
  Recording recording(60);
  EXPECT_EQ(find_silence(recording.reader()), Silence::None);
  recording.pause(0, 60);
  EXPECT_EQ(find_silence(recording.reader()), Silence::Quiet);
  std::ranges::fill(recording.samples, 0);
  EXPECT_EQ(find_silence(recording.reader()), Silence::Muted);
  recording.samples[40 * kSampleRate] = 0.001F;
  EXPECT_EQ(find_silence(recording.reader()), Silence::Quiet);
  recording.tags.back() = SampleTag::DetectorFailure;
  EXPECT_EQ(find_silence(recording.reader()), Silence::None) << "nobody knows what was said there";

  // Second 0 is stored as 0, so this one is muted without a fill. A whole second suffices to say
  // so; a sample less doesn't.
  Recording brief(1);
  brief.pause(0, 1);
  EXPECT_EQ(find_silence(brief.reader()), Silence::Muted);
  brief.samples.pop_back();
  brief.tags.pop_back();
  EXPECT_EQ(find_silence(brief.reader()), Silence::Quiet) << "perhaps it had hardly begun";
}

TEST(Recognition, WritesChineseInTheScriptThatTheUserReads) {
  const Recording recording(5);
  for (const char* language : {"zh", "ja"}) {
    ScriptedRecogniser recogniser([](std::span<const float>) { return "发展"; });
    recogniser.speaker.chinese_script = base::ChineseScript::TraditionalTw;
    recogniser.language = language;
    // Makes a string of one side, since two const char* would compare addresses. The same
    // characters heard as Japanese stay as they are.
    EXPECT_EQ(text_of(recording, recogniser), language == std::string("zh") ? "發展" : "发展");
  }
}

TEST(Recognition, TellsTheModelOfTheUsersWordsIfItListens) {
  const Recording recording(1);
  for (const bool listens : {false, true}) {
    ScriptedRecogniser recogniser([](auto) { return "yes"; });
    recogniser.info.supports_vocabulary = listens;
    recogniser.load();
    Recognition recognition({.read = recording.reader(),
                             .recogniser = recogniser,
                             .wanted = [] { return true; },
                             .keep = [](auto&&...) { return Recognition::Done(); },
                             .vocabulary = [] { return std::vector<std::string>{"Quillvox"}; }});
    EXPECT_TRUE(recognition.finish());
    EXPECT_EQ(recogniser.options.vocabulary.size(), listens ? 1 : 0);
  }
}

TEST(Recognition, ChoosesFromTheSpeakersLanguagesUnlessOneIsChosen) {
  const Recording recording(1);
  for (const std::string language : {"auto", "ru"}) {
    ScriptedRecogniser recogniser([](std::span<const float>) { return "да"; });
    recogniser.speaker = {language, {"en", "ru"}};
    EXPECT_EQ(text_of(recording, recogniser), "да");
    const bool chooses = language == "auto";
    EXPECT_EQ(recogniser.options.spoken.size(), chooses ? 2 : 0);
    EXPECT_EQ(recogniser.options.language, chooses ? std::nullopt : std::optional(language));
  }
}

// Somebody speaks, pauses, and speaks on; the recogniser's texts say how much it has heard, in
// tenths of a second.
TEST(Recognition, TellsTheLanguageOfMostOfTheText) {
  // Sixty seconds take more than one segment, so a short German one is followed by English. The
  // longer text decides, not the language heard first.
  const Recording recording(60);
  int heard = 0;
  ScriptedRecogniser recogniser([&](auto) {
    // submit reads language only after the script has returned, so this already holds for the
    // segment at hand.
    recogniser.language = ++heard == 1 ? "de" : "en";
    return heard == 1 ? "Ja." : "And so we went on.";
  });
  recogniser.load();
  Recognition recognition({recording.reader(), recogniser, [] { return true; },
                           [](auto&&...) { return Recognition::Done(); }});
  EXPECT_EQ(recognition.language(), "");
  ASSERT_TRUE(recognition.finish());
  EXPECT_GT(heard, 1);
  EXPECT_EQ(recognition.language(), "en");
}

TEST(Recognition, ListensWhileOneSpeaks) {
  struct Moment {
    recordings::RecordingProgress progress;
    int heard;  // how often the recogniser has listened by then
  };
  const auto samples = [](double seconds) { return std::uint64_t(seconds * kSampleRate); };
  // Somebody is speaking at this second, so pause stays unset; an earlier long pause counts as the
  // last breath too.
  const auto speaks = [&](double second, std::optional<double> last_long_pause = {}) {
    const auto pause = last_long_pause.transform(samples);
    return recordings::RecordingProgress{
        .written = samples(second), .breath = pause, .long_pause = pause};
  };
  // Silent since second, for length. 0.2 s is merely a pause, 0.25 s also a breath and 0.5 s also
  // a long pause: pauses(7, 0.6) has written 7.6 s and sets all three to 7 s, while pauses(7, 0.3)
  // leaves long_pause unset.
  const auto pauses = [&](double second, double length = 0.2,
                          std::optional<double> last_long_pause = {}) {
    if (length >= 0.5) last_long_pause = second;
    auto progress = speaks(second + length, last_long_pause);
    progress.pause = samples(second);
    if (length >= 0.25) progress.breath = progress.pause;
    return progress;
  };
  const auto speaks_after_breath = [&](double second, double breath) {
    auto progress = speaks(second);
    progress.breath = samples(breath);
    return progress;
  };
  using Texts = std::vector<std::string>;
  // What was heard in a pause stands if the recording ends in that pause: "30" of 4 s, heard once.
  // If somebody speaks on, it is heard again from the segment's start, hence "40" and 2. A long
  // pause at 7 s ends a segment and what was heard up to it is reused, so "70" and "40" take two
  // submissions; one at 3 s doesn't end it. A breath does at 11 s but not at 7 s. Without a pause
  // a segment is cut while somebody speaks.
  const struct {
    std::string_view what;
    std::vector<Moment> moments;
    std::size_t length;  // of the recording, in seconds
    Texts texts;
    int heard;
  } kCases[] = {
      {"let go in a pause", {{pauses(3), 1}}, 4, {"30"}, 1},
      {"let go in a word", {{speaks(3), 0}}, 4, {"40"}, 1},
      {"let go in a word after a pause", {{pauses(3), 1}, {speaks(4), 1}}, 4, {"40"}, 2},
      {"nobody speaks at first", {{pauses(0, 1), 0}, {pauses(3), 1}}, 4, {"30"}, 1},
      {"short pauses",
       {{pauses(7), 1}, {speaks(8), 1}, {pauses(9), 2}, {speaks(10), 2}},
       10,
       {"100"},
       3},
      {"a long pause",
       {{pauses(7), 1}, {pauses(7, 0.6), 1}, {speaks(9, 7), 1}, {pauses(11, 0.2, 7), 2}},
       12,
       {"70", "40"},
       2},
      {"a long pause near the beginning", {{pauses(3, 0.6), 1}, {speaks(5, 3), 1}}, 6, {"60"}, 2},
      {"a breath", {{pauses(7, 0.3), 1}, {speaks_after_breath(9, 7), 1}}, 10, {"100"}, 2},
      {"a breath after ten seconds",
       {{pauses(11, 0.3), 1}, {speaks_after_breath(13, 11), 1}},
       14,
       {"110", "29"},
       2},
      {"no pause", {{speaks(20), 0}, {speaks(26), 1}}, 30, {"190", "109"}, 2},
      {"a word and a long silence", {{pauses(3), 1}, {pauses(3, 27), 1}}, 30, {"30", ""}, 1},
  };
  for (const auto& [what, moments, length, texts, heard] : kCases) {
    SCOPED_TRACE(what);
    Recording recording(length);
    // Marks the silence in the tags, so the second segment is kept with an empty text without
    // asking the recogniser: heard stays 1.
    if (what.ends_with("silence")) recording.pause(4, length);
    ScriptedRecogniser recogniser([](std::span<const float> sound) {
      // Rounds down, so two parts that divide a tenth between them lose it: 19.05 s and 10.95 s
      // become "190" and "109".
      return std::to_string(sound.size() * 10 / kSampleRate);
    });
    Texts kept;
    base::Watch<recordings::RecordingProgress> progress;
    Recognition recognition({recording.reader(), recogniser, [] { return true; },
                             [&](const auto&, const Segment& segment) -> Recognition::Done {
                               kept.push_back(segment.text);
                               return {};
                             }});
    recognition.follow(progress);
    for (const Moment& moment : moments) {
      progress.set(moment.progress);
      // Waits, or the next moment could overtake this one. Where the count isn't to grow this
      // holds at once, and the total after finish shows whether there was one too many.
      ASSERT_TRUE(tests::eventually([&] { return recogniser.submitted == moment.heard; }));
    }
    ASSERT_TRUE(recognition.finish());
    EXPECT_EQ(kept, texts);
    EXPECT_EQ(recogniser.submitted, heard);
  }
}

// What was heard in a pause is worth nothing once somebody speaks on, and a failure then neither.
TEST(Recognition, LosesNothingThatItHeardInVain) {
  const Recording recording(4);
  for (const bool fails : {false, true}) {
    base::Watch<recordings::RecordingProgress> progress;
    std::vector<std::size_t> heard;
    ScriptedRecogniser recogniser(
        [&](std::span<const float> sound) -> std::expected<std::string, std::string> {
          heard.push_back(sound.size());
          // A failure is tried once more, so both attempts in the pause fail; the third, for the
          // whole recording, succeeds.
          if (fails && heard.size() <= 2) return std::unexpected("the worker crashed");
          progress.set({.written = 3 * kSampleRate});  // somebody speaks on
          return "hello";
        });
    std::string text;
    Recognition recognition({recording.reader(), recogniser, [] { return true; },
                             [&](const auto&, const Segment& segment) -> Recognition::Done {
                               text += segment.text;
                               return {};
                             }});
    progress.set({.written = 2 * kSampleRate, .pause = kSampleRate});
    recognition.follow(progress);
    ASSERT_TRUE(tests::eventually([&] { return recogniser.submitted == (fails ? 2 : 1); }));
    ASSERT_TRUE(recognition.finish());
    EXPECT_EQ(text, "hello");
    EXPECT_EQ(heard.back(), recording.samples.size());
  }
}

// It is quicker with what it has heard before. So it goes on when somebody speaks on, until the
// next pause.
TEST(Recognition, IsStoppedOnceThereIsMoreToHear) {
  const Recording recording(4);
  for (const bool pauses_again : {false, true}) {
    base::Watch<recordings::RecordingProgress> progress;
    ScriptedRecogniser recogniser([&](auto) {
      recordings::RecordingProgress now{.written = 3 * kSampleRate};
      // At 2.5 s, a new pause after that at 1 s, so wanted turns false and submit counts a
      // cancellation. The second time the script sets the same pause again, which isn't new and
      // cancels nothing.
      if (pauses_again) now.pause = now.written - kSampleRate / 2;
      progress.set(now);
      return "hello";
    });
    Recognition recognition({recording.reader(), recogniser, [] { return true; },
                             [](const auto&, const auto&) { return Recognition::Done(); }});
    progress.set({.written = 2 * kSampleRate, .pause = kSampleRate});
    recognition.follow(progress);
    ASSERT_TRUE(tests::eventually([&] { return recogniser.submitted == (pauses_again ? 2 : 1); }));
    EXPECT_TRUE(recognition.finish());
    EXPECT_EQ(recogniser.cancelled, pauses_again ? 1 : 0);
  }
}

// One that needs its time isn't bothered with what may be in vain, only with whole segments.
TEST(Recognition, LeavesASlowRecogniserAloneInPauses) {
  const Recording recording(10);
  ScriptedRecogniser recogniser([](std::span<const float>) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1300));
    return "hello";
  });
  base::Watch<recordings::RecordingProgress> progress;
  Recognition recognition({recording.reader(), recogniser, [] { return true; },
                           [](const auto&, const auto&) { return Recognition::Done(); }});
  progress.set({.written = 2 * kSampleRate, .pause = kSampleRate});
  recognition.follow(progress);
  ASSERT_TRUE(tests::eventually([&] { return recogniser.submitted == 1; }));
  progress.set({.written = 4 * kSampleRate, .pause = 3 * kSampleRate});
  // submitted grows as a call begins, so the first may still run for 1.3 s. This outlasts it and
  // leaves 0.2 s for a needless second one to show.
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  EXPECT_EQ(recogniser.submitted, 1);
  // A long pause at 6 s ends a segment, which even a slow recogniser has to hear; finish adds the
  // rest as the third.
  progress.set({.written = 7 * kSampleRate, .long_pause = 6 * kSampleRate});
  ASSERT_TRUE(tests::eventually([&] { return recogniser.submitted == 2; }));
  EXPECT_TRUE(recognition.finish());
  EXPECT_EQ(recogniser.submitted, 3);
}

// Gives each test a store with one job in it, a minute of speech and a recogniser that can fail at
// the third sound. What is recognised goes both into segments and into the job's journal.
class Journalled : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(store->unseal_scope());
    who = *profile::ensure_local_guest_session(*store);
    ASSERT_TRUE(store->write([&](base::Sqlite& db) {
      db.run(
          "INSERT INTO job_ledger (operation_id, account_id, install_id, recovery_id, generation, "
          "capture_kind, capture_style, state) VALUES (?, ?, ?, ?, ?, 'dictation', 'hold', 'held')",
          job.id, who.account, who.install, base::Uuid::random(),
          base::counter_blob(job.generation.value));
      db.run("UPDATE job_ledger SET granted = 1");
    }));
    recogniser.load();
  }
  // Makes a new one each time, so read_text has to find in the store what another one has
  // appended.
  SegmentJournal journal() { return {*store, who, job}; }
  std::expected<void, RecognitionError> recognise_into_journal(const std::function<bool()>& wanted =
                                                                   [] { return true; }) {
    Recognition recognition({recording.reader(), recogniser, wanted,
                             [&](const AsrModel& model, const Segment& segment) {
                               // Noted before it is appended, so segments also has those that the
                               // journal refuses.
                               segments.push_back(segment);
                               return journal().append(model, segment);
                             }});
    return recognition.finish();
  }
  void run(const std::string& sql) {
    ASSERT_TRUE(store->write([&](base::Sqlite& db) { db.execute(sql); }));
  }

  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  profile::Identity who;
  const recordings::DictationId job{base::Uuid::random(), 7};
  Recording recording{60};
  std::vector<std::string> heard;
  int failures = 0;
  ScriptedRecogniser recogniser{
      [this](std::span<const float> samples) -> std::expected<std::string, std::string> {
        heard.push_back(first_second(samples));
        // heard grows with each call, so this can fail just once in a test: the repeat is the
        // fourth. && leaves failures untouched in the other calls.
        if (heard.size() == 3 && failures-- > 0) return std::unexpected("the worker crashed");
        return " from " + heard.back();
      }};
  std::vector<Segment> segments;
};

TEST_F(Journalled, AFailureRepeatsOnlyItsOwnSegment) {
  failures = 1;
  ASSERT_TRUE(recognise_into_journal());
  ASSERT_EQ(segments.size(), 3);
  EXPECT_EQ(heard, (std::vector{heard[0], heard[1], heard[2], heard[2]}));
  EXPECT_EQ(segments[0].start, 0);
  EXPECT_EQ(segments[1].start, segments[0].end);
  EXPECT_EQ(segments[2].start, segments[1].end);
  EXPECT_EQ(segments[2].end, recording.samples.size());
  EXPECT_EQ(*journal().read_text(), "from " + heard[0] + " from " + heard[1] + " from " + heard[2]);
}

TEST_F(Journalled, StopsWhenNobodyWantsIt) {
  // Turns false once the script has heard the second sound, so that one is dropped and only the
  // first is kept.
  EXPECT_EQ(recognise_into_journal([this] { return heard.size() < 2; }).error(), Stale);
  EXPECT_EQ(heard.size(), 2);
  EXPECT_EQ(segments.size(), 1);
}

TEST_F(Journalled, TakesNothingForACancelledJob) {
  // Takes the ids from the job's own row, so the intent to cancel is for this job. wanted stays
  // true, so Stale comes from the journal.
  run("INSERT INTO job_terminal_intent SELECT operation_id, account_id, generation, capture_kind, "
      "capture_style, trial_context_id, x'0000000000000001', 'cancel', NULL FROM job_ledger");
  EXPECT_EQ(recognise_into_journal().error(), Stale);
}

TEST_F(Journalled, MakesNoTextOfSegmentsThatDontBelongTogether) {
  // Ends at 100 where the next begins at 101, one sample too late: append takes both, and the gap
  // is found only on reading.
  ASSERT_TRUE(journal().append({}, {.index = 0, .start = 0, .end = 100, .text = "one"}));
  ASSERT_TRUE(journal().append({}, {.index = 1, .start = 101, .end = 200, .text = "two"}));
  EXPECT_EQ(journal().read_text().error(), Integrity);
}

}  // namespace
}  // namespace quillvox::recognition
