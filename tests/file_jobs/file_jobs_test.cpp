#include "dictation/file_jobs/file_jobs.h"

#include <gmock/gmock.h>
#include <sndfile.h>

#include <fstream>

#include "dictation/file_jobs/sound_copy.h"
#include "recognition/scripted_recogniser.h"
#include "support/eventually.h"
#include "support/temporary_folder.h"

namespace quillvox::file_jobs {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using tests::eventually;

// Lends recognisers that say "Part N." to the Nth chunk of a file.
class Recognisers final : public recording::DictationAudio {
 public:
  // Asked before each chunk is recognised.
  std::function<std::expected<std::string, std::string>()> before = [] { return ""; };
  std::atomic<int> opened = 0, heard = 0;

  std::shared_ptr<recognition::AsrSession> open_recogniser(
      const std::optional<std::string>&) override {
    ++opened;
    return std::make_shared<recognition::ScriptedRecogniser>(
        [this](std::span<const float> chunk) -> std::expected<std::string, std::string> {
          // An error from before passes for the recogniser's own, and the chunk isn't counted. So
          // heard is the number of chunks let through so far: when before sees 1, the second one
          // is about to be recognised.
          if (auto may = before(); !may) return may;
          ++heard;
          // The level in the middle of the chunk tells the part: part 3 was written at 0.03, and
          // lround(0.03 * 100) is 3. Rounding absorbs what is lost by storing 16-bit samples.
          return "Part " + std::to_string(std::lround(chunk[chunk.size() / 2] * 100)) + ".";
        });
  }
  bool try_is_idle() const override { return true; }
  std::optional<recording::RecordingConditions> conditions() override { return {}; }
  std::expected<std::unique_ptr<recording::RecordingSession>, recording::RecordingRefusal> prepare(
      const recording::RecordingRequest&) override {
    return std::unexpected(recording::RecordingRefusal::Unavailable);
  }
};

class Dictations final : public job::DictationControl {
 public:
  std::atomic<bool> somebody_dictates = false;
  mutable std::atomic<bool> for_a_moment = false;

  bool drop_if_silent(const recordings::DictationId&) override { return false; }
  // for_a_moment holds for a single question, because exchange(false) clears it as it is read;
  // that is why it is mutable. While somebody_dictates is true it isn't looked at and stays set.
  std::optional<recordings::DictationId> latest_live() const override {
    return somebody_dictates || for_a_moment.exchange(false)
               ? std::optional(recordings::DictationId())
               : std::nullopt;
  }
  std::expected<recordings::DictationId, job::Refused> start(const job::StartRequest&) override {
    return std::unexpected(job::Refused::Unavailable);
  }
  bool finish(const recordings::DictationId&) override { return false; }
  bool request_original(const recordings::DictationId&) override { return false; }
  std::optional<recordings::DictationId> cancel_latest() override { return {}; }
  std::expected<state::DictationOutcome, job::Refused> retire_job(
      const recordings::DictationId&) override {
    return std::unexpected(job::Refused::Unavailable);
  }
  bool absorb_cancel_press() override { return false; }
};

// A minute and a half of hum, louder in each quarter. Without speech, that is where it is cut.
void write_recording(const std::filesystem::path& path, int parts = 4) {
  SF_INFO info{0, 16'000, 1, SF_FORMAT_WAV | SF_FORMAT_PCM_16, 0, 0};
  const Sound file(sf_open(path.c_str(), SFM_WRITE, &info));
  std::vector<float> samples;
  // resize() fills just the new samples, so earlier parts keep their level. A part is 360'000
  // samples, or 22.5 seconds at 16'000 a second, and four make 90 seconds. With no parts the file
  // is valid but empty.
  for (int part = 1; part <= parts; ++part) samples.resize(part * 360'000, part * 0.01f);
  sf_write_float(file.get(), samples.data(), sf_count_t(samples.size()));
}

constexpr char kText[] = "Part 1.\n\nPart 2.\n\nPart 3.\n\nPart 4.";

struct FileJobsTest : testing::Test {
  FileJobsTest() : settings(data.path()) {
    write_recording(data / "talk.wav");
    (void)settings.open();
    start();
  }

  void start() {
    // Tests call start() again to play a restart of the program. The old jobs must end first,
    // since the new store opens the same folder.
    jobs.reset();
    auto opened = FileTexts::open(data.path(), [this](const HistoryUpdatePayload& update) {
                    updates.push_back(records::to_json(update));
                  }).value();
    // Taken before the store moves into the jobs, which own it from then on. The next start()
    // replaces it.
    texts = opened.get();
    jobs = std::make_unique<FileJobs>(
        FileJobs::Parts{std::move(opened), settings, notices, recognisers, dictations,
                        [this](const TranscriptionJob& job) {
                          std::lock_guard lock(mutex);
                          told.push_back(records::to_json(job.status));
                        }});
  }
  std::int64_t add() { return jobs->add(data / "talk.wav").value().id; }
  std::string text(std::int64_t id) { return texts->find(id).value()->transcription_text; }
  // Looks at the latest report alone, so a state that has already been followed by another is
  // missed, and an old "finished" still counts.
  bool was_told(const std::string& words) {
    std::lock_guard lock(mutex);
    return !told.empty() && told.back().contains(words);
  }
  std::vector<std::string> sounds() {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(data / "recordings")) {
      names.push_back(file.path().filename());
    }
    return names;
  }

  const test::TemporaryFolder data;
  settings::SettingsStore settings;
  state::NoticeStore notices{[](const auto&) {}};
  Recognisers recognisers;
  Dictations dictations;
  std::mutex mutex;
  std::vector<std::string> told, updates;
  FileTexts* texts = nullptr;
  // Declared last and so destroyed first: the jobs use the members above until they end.
  std::unique_ptr<FileJobs> jobs;
};

TEST_F(FileJobsTest, AFileBecomesATextInParagraphs) {
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  EXPECT_EQ(text(id), kText);
  EXPECT_EQ(texts->find(id).value()->source_name, "talk.wav");
  EXPECT_THAT(updates, ElementsAre(HasSubstr(R"("action":"added")")));
  // Four chunks of equal length give steps of 25. The last one reports 99, and the end is told by
  // "finished" alone.
  EXPECT_THAT(told, ElementsAre(R"({"state":"queued"})", R"({"state":"running","percent":0})",
                                R"({"state":"running","percent":25})",
                                R"({"state":"running","percent":50})",
                                R"({"state":"running","percent":75})",
                                R"({"state":"running","percent":99})", R"({"state":"finished"})"));
  EXPECT_THAT(texts->unfinished().value(), IsEmpty());
}

TEST_F(FileJobsTest, GivesWayToADictation) {
  recognisers.before = [&]() -> std::expected<std::string, std::string> {
    // The dictation begins as the second chunk is recognised. That chunk still counts, but its
    // text is dropped, which leaves "Part 1." in the progress. Later it is done again with the two
    // that follow: 2 + 3 = 5.
    if (recognisers.heard == 1) dictations.somebody_dictates = true;
    return "";
  };
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return dictations.somebody_dictates && was_told("queued"); }));
  EXPECT_EQ(recognisers.heard, 2);
  EXPECT_EQ(texts->progress(id).value().text, "Part 1.");
  dictations.somebody_dictates = false;
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  EXPECT_EQ(text(id), kText);
  EXPECT_EQ(recognisers.heard, 5) << "one chunk twice";
  EXPECT_EQ(recognisers.opened, 1);
}

TEST_F(FileJobsTest, ADictationThatIsOverAtOnceIsNoFailure) {
  recognisers.before = [&] {
    // Set ahead of the second chunk, so one question finds a dictation and the next finds none.
    // The job must take that as giving way and not as an error.
    dictations.for_a_moment = recognisers.heard == 1;
    return "";
  };
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished") || was_told("failed"); }));
  EXPECT_EQ(text(id), kText);
}

TEST_F(FileJobsTest, TheNextStartGoesOn) {
  recognisers.before = [&] {
    // The third chunk is heard but not kept. After the restart the job goes on behind the two
    // stored parts and hears two more: 3 + 2 = 5.
    if (recognisers.heard == 2) dictations.somebody_dictates = true;
    return "";
  };
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return recognisers.heard == 3; }));
  start();
  dictations.somebody_dictates = false;
  recognisers.before = [] { return ""; };
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  EXPECT_EQ(text(id), kText);
  EXPECT_EQ(recognisers.heard, 5);
}

TEST_F(FileJobsTest, OpensARecogniserAnewWhenItsModelIsGone) {
  recognisers.before = [&]() -> std::expected<std::string, std::string> {
    // Fails with the first recogniser only, so the same chunk succeeds once a second one is
    // opened.
    if (recognisers.heard == 2 && recognisers.opened == 1) return std::unexpected("no model");
    return "";
  };
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  EXPECT_EQ(text(id), kText);
  EXPECT_EQ(recognisers.opened, 2);
}

TEST_F(FileJobsTest, WhatIsCancelledOrFailsKeepsItsText) {
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));

  // Keeps the repeated job in the queue, so that the cancel reaches it before a chunk is heard.
  dictations.somebody_dictates = true;
  jobs->retry(id);
  ASSERT_TRUE(eventually([&] { return was_told("queued"); }));
  jobs->cancel(id);
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  dictations.somebody_dictates = false;
  EXPECT_EQ(text(id), kText);

  recognisers.before = [] { return std::unexpected("no model"); };
  jobs->retry(id);
  ASSERT_TRUE(eventually([&] { return was_told(R"({"state":"failed","error":"no model"})"); }));
  EXPECT_EQ(text(id), kText);
  ASSERT_EQ(notices.active().size(), 1u);
  EXPECT_EQ(notices.active()[0].detail, "talk.wav: no model");
  EXPECT_THAT(texts->unfinished().value(), IsEmpty());

  recognisers.before = [] { return ""; };
  jobs->retry(id);
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  EXPECT_THAT(notices.active(), IsEmpty());
}

TEST_F(FileJobsTest, ARecordingWithoutSoundFails) {
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  // Empties the store's own copy, which is what a retry reads, and not the file that was added.
  write_recording(texts->recording_path(texts->find(id).value()->file_name).value(), 0);
  jobs->retry(id);
  ASSERT_TRUE(eventually([&] { return was_told("No speech was heard in the file"); }));
  EXPECT_EQ(text(id), kText);
}

TEST_F(FileJobsTest, OneThatBreaksDoesNotHoldUpTheNext) {
  // Throws on the first call alone. An exception ends the job without a second try, which would
  // have succeeded, so the first text stays empty while the worker goes on.
  recognisers.before = [broke = false]() mutable -> std::expected<std::string, std::string> {
    if (!std::exchange(broke, true)) throw std::runtime_error("no memory");
    return "";
  };
  const auto first = add(), next = add();
  ASSERT_TRUE(eventually([&] { return text(next) == kText; }));
  EXPECT_EQ(text(first), "");
  EXPECT_THAT(texts->unfinished().value(), IsEmpty());
}

TEST_F(FileJobsTest, TwoClicksAtOnceAreOneJob) {
  const auto id = add();
  ASSERT_TRUE(eventually([&] { return was_told("finished"); }));
  {
    const std::jthread other_click([&] { jobs->retry(id); });
    jobs->retry(id);
  }
  const auto next = add();  // which comes after all that is done once more
  ASSERT_TRUE(eventually([&] { return text(next) == kText; }));
  // The first run, one repeat and the next file, at four chunks each. A second repeat would make
  // it 16.
  EXPECT_EQ(recognisers.heard, 3 * 4);
}

TEST_F(FileJobsTest, NothingIsLeftOfADeletedFile) {
  dictations.somebody_dictates = true;
  const auto id = add(), next = add();
  ASSERT_TRUE(jobs->remove(id));
  ASSERT_TRUE(jobs->remove(next));
  EXPECT_THAT(sounds(), IsEmpty());
  EXPECT_THAT(texts->list({}, {}).value(), IsEmpty());
  EXPECT_THAT(texts->unfinished().value(), IsEmpty());
  EXPECT_EQ(updates.back(), R"({"action":"deleted","id":)" + std::to_string(next) + "}");

  // A sound that can't be removed keeps its text: the user may try again.
  const auto stuck = add();
  const auto path = texts->recording_path(texts->find(stuck).value()->file_name).value();
  std::filesystem::remove(path);
  std::filesystem::create_directory(path);
  EXPECT_FALSE(jobs->remove(stuck));
  EXPECT_TRUE(texts->find(stuck).value());
}

TEST_F(FileJobsTest, TheStartRemovesWhatWasLeftHalfDone) {
  dictations.somebody_dictates = true;
  const auto whole = add(), without_sound = add();
  // One entry loses its sound, and below a half-written copy has no entry. The start must clear
  // away both and keep the whole one waiting.
  std::filesystem::remove(
      texts->recording_path(texts->find(without_sound).value()->file_name).value());
  std::ofstream(data / "recordings/.quillvox-new-0123456789abcdef") << "the first minutes";
  start();
  EXPECT_EQ(texts->list({}, {}).value().size(), 1u);
  EXPECT_THAT(texts->unfinished().value(), ElementsAre(whole));
  EXPECT_THAT(sounds(), ElementsAre(texts->find(whole).value()->file_name));
}

}  // namespace
}  // namespace quillvox::file_jobs
