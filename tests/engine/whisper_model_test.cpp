// With the model that the program ships with.
#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <random>

#include "base/data_folders.h"
#include "speech/engine/cpu_engine.h"
#include "support/speech.h"

namespace quillvox::engine {
namespace {

// Each test loads the model anew. No model at all is a failure, while one of another architecture
// only skips the test.
class WhisperModelTest : public testing::Test {
 protected:
  void SetUp() override {
    const auto bin = base::executable_path().parent_path() / "../../bin";
    for (const auto& entry :
         std::filesystem::directory_iterator(bin / "speech-pack/files/models")) {
      if (entry.path().extension() != ".gguf") continue;
      auto loaded = engine->load_model(entry.path(), EngineBackend::Auto, {});
      ASSERT_TRUE(loaded) << loaded.error().text();
      model = std::move(*loaded);
    }
    ASSERT_TRUE(model);
    if (model->arch() != "whisper") GTEST_SKIP() << "it couldn't be fetched";
  }
  // An error comes back as its text, so a failed run shows up in the comparison and can't pass for
  // silence.
  std::string hear(const std::vector<float>& samples, const RunOptions& options = {}) {
    const auto heard = model->run(options, samples, {});
    return heard ? heard->text : heard.error().text();
  }

  // Declared before the model, so that the model is destroyed first.
  std::unique_ptr<SpeechEngine> engine = make_cpu_engine();
  std::unique_ptr<SpeechModel> model;
};

TEST_F(WhisperModelTest, WritesTheUsersWordsWhereTheyAreSaid) {
  const RunOptions taught{.spoken = {"en"}, .vocabulary = {"Grzegorz", "Kowalczyk", "Quillvox"}};
  EXPECT_EQ(
      hear(tests::spoken("Please call Grzegorz Kowalczyk about the Quillvox release"), taught),
      "Please call Grzegorz Kowalczyk about the Quillvox release.");
  // The taught words must not creep into a sentence that doesn't contain them.
  const auto other = tests::spoken("Thank you for your help with the garden");
  EXPECT_EQ(hear(other, taught), "Thank you for your help with the garden.");
}

TEST_F(WhisperModelTest, HearsNothingWhereNobodySpeaks) {
  std::vector<float> silence(4 * kSampleRate), tone, noise;
  // Seeded with its default, so the noise is the same in every run.
  std::mt19937 random;
  std::normal_distribution<float> loudness(0, 0.05f);
  for (std::size_t i = 0; i < silence.size(); ++i) {
    // At 16 kHz, 0.17 radians a sample make a steady tone of about 433 Hz.
    tone.push_back(0.1f * std::sin(0.17f * i));
    noise.push_back(loudness(random));
  }
  EXPECT_EQ(hear(silence), "");
  EXPECT_EQ(hear(tone), "");
  EXPECT_EQ(hear(noise), "");
}

}  // namespace
}  // namespace quillvox::engine
