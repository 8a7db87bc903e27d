/*
 * Tests the way from a recording to its text: where a long recording is cut, how far quiet speech
 * is raised, what counts as silence, how pieces are joined, and what recognise() does with them.
 * Recording plays the sealed recording and ScriptedRecogniser the model, so the tests decide what
 * is heard. The Journalled tests send the segments on to a SegmentJournal in a real store, which
 * needs an identity, a job in the ledger and begin() before the first append().
 */
#include "transcription/recognition.h"

#include <algorithm>
#include <cmath>

#include "profile/guest_session.h"
#include "profile/profile_fixture.h"
#include "transcription/quiet_speech_gain.h"
#include "transcription/scripted_recogniser.h"
#include "transcription/segment_journal.h"
#include "transcription/segment_text.h"

namespace quillvox::transcription {
namespace {

using enum RecognitionError::Kind;
using spool::CaptureWindow;
using spool::kSampleRate;
using spool::SampleTag;

// A sealed recording in which every sample holds the second it belongs to.
struct Recording {
  // The value tells where a piece was taken from: second 21 holds 0.021, which first_second()
  // turns back into "21".
  explicit Recording(std::size_t seconds) {
    for (std::size_t second = 0; second < seconds; ++second) {
      samples.insert(samples.end(), kSampleRate, float(second) / 1000);
      tags.insert(tags.end(), kSampleRate, SampleTag::Speech);
    }
  }
  // Marks the samples from the first moment up to, but not including, the second. Pauses add up,
  // since nothing sets a tag back to Speech.
  void pause(double from, double to) {
    std::fill(tags.begin() + std::size_t(from * kSampleRate),
              tags.begin() + std::size_t(to * kSampleRate), SampleTag::Noise);
  }
  // The reader refers to this object instead of copying it, so the recording must outlive it, and
  // later changes to samples or tags show in the next window. The start must not lie beyond the
  // last sample.
  RecordingReader reader() const {
    return [this](std::uint64_t start,
                  std::uint64_t length) -> std::expected<CaptureWindow, spool::SpoolError> {
      // A window that reaches past the end is shortened: 30 seconds asked for at second 50 of 60
      // give 10.
      const auto end = std::min<std::uint64_t>(start + length, samples.size());
      CaptureWindow window{.start = start, .committed = samples.size()};
      window.samples.assign(samples.begin() + start, samples.begin() + end);
      window.tags.assign(tags.begin() + start, tags.begin() + end);
      window.readable_limit = samples.size();
      // Set only for the window that holds the last sample, which is how a reader's user learns
      // that nothing follows.
      if (end == samples.size()) window.end_state = spool::CaptureWindowEnd::Complete;
      return window;
    };
  }

  std::vector<float> samples;
  std::vector<SampleTag> tags;
};

// Rounded, because a float such as 0.021 times 1000 may come out slightly below 21. The piece must
// not be empty.
std::string first_second(std::span<const float> samples) {
  return std::to_string(std::lround(samples.front() * 1000));
}

// A full stop before a small letter is taken for a break that the cut made and is dropped, but
// "p.m.", "..." and "?" stay. Scripts without spaces between words get none, and pieces that hold
// nothing but a noise in brackets add nothing.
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
    // The first piece goes through join_text() as well, so the cases also cover how a text begins:
    // " (Bell) *thud* ♪" on its own leaves it empty.
    join_text(text, first);
    join_text(text, second);
    EXPECT_EQ(text, joined);
  }
}

TEST(SegmentCut, LiesInTheLongestPauseOrTheQuietestMoment) {
  Recording recording(25);
  const auto cut = [&] {
    return double(plan_segment_cut(*recording.reader()(0, spool::kLongestWindow))) / kSampleRate;
  };

  // An even loudness replaces the rising values, so that the quiet half second at 21 is the one
  // place that stands out. The cut is expected in the middle of its first tenth: 21.0 to 21.1
  // gives 21.05.
  std::ranges::fill(recording.samples, 0.1F);
  std::fill_n(recording.samples.begin() + 21 * kSampleRate, kSampleRate / 2, 0.01F);
  EXPECT_NEAR(cut(), 21.05, 0.01) << "no pause: in the first quiet tenth of a second";
  // These two seconds are the longest pause in the whole test, so they would win if length alone
  // decided.
  recording.pause(2, 4);
  EXPECT_NEAR(cut(), 21.05, 0.01) << "a pause near the beginning doesn't count";
  // One second beats half a second, and the cut lies in its middle: between 8 and 9, at 8.5.
  recording.pause(8, 9);
  recording.pause(15, 15.5);
  EXPECT_NEAR(cut(), 8.5, 0.01);
}

TEST(QuietSpeech, IsRaisedAsFarAsItsNoiseAllows) {
  // Ten seconds in which somebody speaks for one of three.
  const auto gain = [](float speech, float noise, float peak) {
    // Seconds 0, 3, 6 and 9 hold speech, the other six noise.
    std::vector<float> samples(10 * kSampleRate);
    for (std::size_t i = 0; i < samples.size(); ++i) {
      samples[i] = i / kSampleRate % 3 == 0 ? speech : noise;
    }
    // A single sample sets the peak without changing the loudness of the rest noticeably.
    samples.back() = peak;
    return quiet_speech_gain(samples);
  };
  // With a peak of 0.2, a gain of 4.4 brings it to 0.88. In the next case 2.8 takes 0.05 to no
  // more than 0.14, so the peak can't be what holds it back there.
  EXPECT_NEAR(gain(0.01F, 0.001F, 0.2F), 4.4, 0.001) << "the peak is the limit";
  EXPECT_NEAR(gain(0.01F, 0.002F, 0.05F), 2.8, 0.001) << "the noise is";
  // Without noise and with so low a peak, 0.88 / 0.001 would allow 880, yet the gain ends at 8.
  EXPECT_EQ(gain(0.001F, 0, 0.001F), 8);
  EXPECT_EQ(gain(0.05F, 0.001F, 0.05F), 1) << "loud enough";
  EXPECT_EQ(gain(0.01F, 0.005F, 0.01F), 1) << "hardly more than noise";
  EXPECT_EQ(gain(0.01F, 0.001F, 0.9F), 1) << "something in it is loud";
  EXPECT_EQ(gain(0, 0, 0), 1);
  EXPECT_EQ(quiet_speech_gain(std::vector(1599, 0.01F)), 1) << "too short to tell";
}

TEST(Silence, IsAWholeRecordingWithoutSpeech) {
  Recording recording(60);
  EXPECT_FALSE(*is_silent(recording.reader()));
  recording.pause(0, 60);
  EXPECT_TRUE(*is_silent(recording.reader()));
  // One sample out of 60 seconds is enough, and as it is the last, the whole recording has to be
  // looked through to find it.
  recording.tags.back() = SampleTag::DetectorFailure;
  EXPECT_FALSE(*is_silent(recording.reader())) << "nobody knows what was said there";
}

TEST(Recognition, WritesChineseInTheScriptThatTheUserReads) {
  const Recording recording(5);
  ScriptedRecogniser recogniser([](std::span<const float>) { return "发展"; });
  // Comes before loaded_info(), whose answer is used at once. The copy is changed below, not the
  // recogniser's own.
  recogniser.load();
  auto model = *recogniser.loaded_info();
  model.speaker.chinese_script = languages::ChineseScript::TraditionalTw;
  // Both languages get the same characters from the recogniser, but only Chinese text is
  // converted; in Japanese they are right as they stand.
  for (const char* language : {"zh", "ja"}) {
    recogniser.language = language;
    std::string text;
    ASSERT_TRUE(recognise(
        recording.reader(), recogniser, model, [] { return true; },
        [&](const Segment& segment) -> std::expected<void, RecognitionError> {
          text = segment.text;
          return {};
        }));
    EXPECT_EQ(text, language == std::string("zh") ? "發展" : "发展");
  }
}

TEST(Recognition, ChoosesFromTheSpeakersLanguagesUnlessOneIsChosen) {
  const Recording recording(1);
  ScriptedRecogniser recogniser([](std::span<const float>) { return "да"; });
  for (const std::string language : {"auto", "ru"}) {
    const audio::AsrModel model{.identity = {}, .info = {}, .speaker = {language, {"en", "ru"}}};
    ASSERT_TRUE(recognise(
        recording.reader(), recogniser, model, [] { return true; },
        [](const Segment&) { return std::expected<void, RecognitionError>(); }));
    // With "auto" the recogniser gets both of the speaker's languages to choose from and no fixed
    // one; with "ru" it gets that language and an empty list.
    const bool chooses = language == "auto";
    EXPECT_EQ(recogniser.options.spoken.size(), chooses ? 2 : 0);
    EXPECT_EQ(recogniser.options.language, chooses ? std::nullopt : std::optional(language));
  }
}

// A job in the ledger of a real store, with a journal begun for it. The 60 seconds of speech make
// three segments.
class Journalled : public testing::Test {
 protected:
  void SetUp() override {
    // The order matters: the guest session gives the identity that the ledger row names, and the
    // row is there and granted before the journal begins.
    ASSERT_TRUE(store->unseal_scope());
    who = *profile::ensure_local_guest_session(*store);
    ASSERT_TRUE(store->write([&](base::Sqlite& db) {
      db.run(
          "INSERT INTO job_ledger (operation_id, account_id, install_id, recovery_id, generation, "
          "capture_kind, capture_style, state) VALUES (?, ?, ?, ?, ?, 'dictation', 'hold', 'held')",
          job.operation_id, who.account, who.install, base::Uuid::random(),
          base::counter_blob(job.generation));
      db.run("UPDATE job_ledger SET granted = 1");
    }));
    recogniser.load();
    ASSERT_TRUE(journal().begin(*recogniser.loaded_info()));
  }
  // A new object at each call, so a test reads back what went through the store, not what a
  // journal object remembers.
  SegmentJournal journal() { return {*store, who, job}; }
  std::expected<void, RecognitionError> recognise_into_journal(const std::function<bool()>& wanted =
                                                                   [] { return true; }) {
    return recognise(recording.reader(), recogniser, *recogniser.loaded_info(), wanted,
                     [&](const Segment& segment) {
                       // Noted before the journal is asked, so segments also holds one that the
                       // journal refuses.
                       segments.push_back(segment);
                       return journal().append(segment);
                     });
  }
  // A failed ASSERT here leaves this function alone; the test that called it goes on, though it is
  // marked as failed.
  void run(const std::string& sql) {
    ASSERT_TRUE(store->write([&](base::Sqlite& db) { db.execute(sql); }));
  }

  profile::TemporaryFolder folder;
  std::unique_ptr<profile::AccessStore> store = profile::open_store(folder.path());
  profile::Identity who;
  const spool::CaptureToken job{base::Uuid::random(), 7};
  Recording recording{60};
  std::vector<std::string> heard;
  int failures = 0;
  ScriptedRecogniser recogniser{
      [this](std::span<const float> samples) -> std::expected<std::string, std::string> {
        heard.push_back(first_second(samples));
        // The third call fails if failures is above zero. The repeat is the fourth call, so it
        // succeeds, and one failure is the most this script can give.
        if (heard.size() == 3 && failures-- > 0) return std::unexpected("the worker crashed");
        return " from " + heard.back();
      }};
  std::vector<Segment> segments;
};

TEST_F(Journalled, AFailureRepeatsOnlyItsOwnSegment) {
  failures = 1;
  ASSERT_TRUE(recognise_into_journal());
  ASSERT_EQ(segments.size(), 3);
  // Four calls for three segments: the third is heard twice with the same beginning, and the first
  // two aren't repeated.
  EXPECT_EQ(heard, (std::vector{heard[0], heard[1], heard[2], heard[2]}));
  EXPECT_EQ(segments[0].start, 0);
  // An end is exclusive, so neighbours share the number and no sample is lost or heard twice.
  EXPECT_EQ(segments[1].start, segments[0].end);
  EXPECT_EQ(segments[2].start, segments[1].end);
  EXPECT_EQ(segments[2].end, recording.samples.size());
  EXPECT_EQ(*journal().read_text(), "from " + heard[0] + " from " + heard[1] + " from " + heard[2]);
}

TEST_F(Journalled, StopsWhenNobodyWantsIt) {
  // The answer turns to no during the second call. Its text is thrown away, which is why two
  // pieces are heard but one segment arrives.
  EXPECT_EQ(recognise_into_journal([this] { return heard.size() < 2; }).error(), Stale);
  EXPECT_EQ(heard.size(), 2);
  EXPECT_EQ(segments.size(), 1);
}

TEST_F(Journalled, TakesNothingForACancelledJob) {
  run("INSERT INTO job_terminal_intent SELECT operation_id, account_id, generation, capture_kind, "
      "capture_style, trial_context_id, x'0000000000000001', 'cancel', NULL FROM job_ledger");
  // The default answer is that the text is still wanted, so the refusal comes from the journal,
  // which sees the cancellation in the store.
  EXPECT_EQ(recognise_into_journal().error(), Stale);
}

TEST_F(Journalled, MakesNoTextOfSegmentsThatDontBelongTogether) {
  ASSERT_TRUE(journal().append({.index = 0, .start = 0, .end = 100, .text = "one"}));
  // Sample 100 belongs to neither segment, as the first ends before it. Both are accepted one by
  // one; the gap is found when the text is put together.
  ASSERT_TRUE(journal().append({.index = 1, .start = 101, .end = 200, .text = "two"}));
  EXPECT_EQ(journal().read_text().error(), Integrity);
}

}  // namespace
}  // namespace quillvox::transcription
