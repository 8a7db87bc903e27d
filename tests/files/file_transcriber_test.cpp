#include "speech/files/file_transcriber.h"

#include <gmock/gmock.h>

#include "support/scripted_model.h"

namespace quillvox::files {
namespace {

// A transcriber whose only model, "model", does as it is told.
struct Fixture {
  Fixture(const tests::Script& script, settings::AppSettings settings = {})
      : file(script),
        models({.models = file.path().parent_path(), .shipped = {}}),
        transcriber(models, std::make_shared<const settings::AppSettings>(std::move(settings)),
                    engine::EngineSupervisor::start({.worker = tests::scripted_worker()}).value()) {
  }

  const tests::ScriptedModel file;
  const models::ModelManager models;
  FileTranscriber transcriber;
};

TEST(FileTranscriber, RecognisesALongRecordingInPieces) {
  Fixture f({.text = "Uh, one"}, {.filler_word_removal_enabled = true});
  ASSERT_TRUE(f.transcriber.load_model("model"));
  std::vector<std::size_t> done;
  const std::vector<float> samples(70 * 16'000);
  const auto text =
      f.transcriber.transcribe(samples, [&](std::size_t count) { done.push_back(count); });
  EXPECT_EQ(text, "One one");
  EXPECT_THAT(done, testing::ElementsAre(samples.size() / 2, samples.size()));
}

TEST(FileTranscriber, SaysWhatFailed) {
  Fixture f({.fault = "run error"});
  const std::vector<float> samples(16'000);
  EXPECT_EQ(f.transcriber.load_model("none").error(), "Model not found: none");
  EXPECT_EQ(f.transcriber.transcribe(samples).error(), "no transcription model is loaded");
  ASSERT_TRUE(f.transcriber.load_model("model"));
  EXPECT_THAT(f.transcriber.transcribe(samples).error(), testing::HasSubstr("as scripted"));
  EXPECT_EQ(f.transcriber.transcribe({}), "");
}

}  // namespace
}  // namespace quillvox::files
