/*
 * Checks the neural and the spectral voice detector through the interface they share: a model
 * opens sessions, and a session turns whole frames of samples into one value each. Sessions carry
 * state from one call to the next, so reset() has to come between recordings that are to be judged
 * independently.
 */
#include "speech/engine/voice_activity.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <algorithm>
#include <cmath>
#include <fstream>

#include "support/speech.h"

namespace quillvox::engine {
namespace {

// Cuts off the incomplete frame at the end, as feed() refuses one: with frames of 512, 10000
// samples become 9728.
std::vector<float> whole_frames(std::vector<float> samples, const VadModel& model) {
  samples.resize(samples.size() / model.frame_size() * model.frame_size());
  return samples;
}

// Its calls are declared by hand: this runs every one of them, so that an update which moves them
// doesn't pass.
TEST(VoiceActivity, TheNeuralRuntimeIsWhatWeTakeItFor) {
  ASSERT_TRUE(std::filesystem::exists(default_vad_weights())) << "./run fetches them";
  EXPECT_STREQ(getenv("ORT_DISABLE_TELEMETRY"), "1");
  auto model = load_vad(default_vad_weights());
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ((*model)->frame_size(), 512u);

  const auto speech = whole_frames(tests::spoken("hello"), **model);
  auto session = (*model)->open_session();
  ASSERT_TRUE(session) << session.error().text();
  const auto first = (*session)->feed(speech);
  ASSERT_TRUE(first) << first.error().text();
  EXPECT_EQ(first->size(), speech.size() / 512);
  EXPECT_GT(std::ranges::max(*first), 0.9f) << "a probability, not yes or no";
  EXPECT_LT(std::ranges::min(*first), 0.1f);
  EXPECT_NE((*session)->feed(speech), first) << "it remembers what it heard";
  (*session)->reset();
  // After the reset the same speech gives exactly the first result again, so nothing of the
  // earlier calls is left.
  EXPECT_EQ((*session)->feed(speech), first);
}

TEST(VoiceActivity, BadWeightsAreAnError) {
  char path[] = "/tmp/quillvox-weights-XXXXXX";
  close(mkstemp(path));
  // The temporary stream is closed at the end of the statement, so the content is on disk before
  // the weights are loaded.
  std::ofstream(path) << "not a network";
  EXPECT_EQ(load_vad(path).error().status, EngineStatus::LoadFailed);
  unlink(path);
  EXPECT_EQ(load_vad(path).error().status, EngineStatus::FileNotFound);
}

TEST(VoiceActivity, TheSpectralDetectorTakesFramesOfAnySize) {
  for (std::uint32_t size : {256u, 512u}) {
    auto model = spectral_vad(size);
    auto session = *model->open_session();
    const auto speech = whole_frames(tests::spoken("hello"), *model);
    // This detector answers with exactly 0 or 1, hence the comparison with whole values.
    EXPECT_THAT(*session->feed(speech), testing::Contains(1.0f));
    session->reset();
    EXPECT_THAT(*session->feed(std::vector<float>(size * 100)), testing::Each(0.0f));
    // An incomplete frame is an error and isn't padded, and neither are samples that are not
    // numbers accepted.
    EXPECT_FALSE(session->feed(std::vector<float>(size - 1)));
    EXPECT_FALSE(session->feed(std::vector<float>(size, NAN)));
  }
}

}  // namespace
}  // namespace quillvox::engine
