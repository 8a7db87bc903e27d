/*
 * Runs the microphone test of the settings against a studio with a scripted microphone. A test
 * that has started shows its phase, level and token in view(), and ends by stop() with that token,
 * by a dictation, by another choice of microphone, by a locked screen or by a failure of the
 * device. Each way out has to leave the microphone free for the next start.
 */
#include "dictation/recording/microphone_test.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "studio.h"

namespace quillvox::recording {
namespace {

using Phase = state::MicrophoneTestPhase;

struct Listener {
  bool sees(Phase state) {
    return eventually([&] { return studio.audio.test().view().state == state; });
  }
  Studio studio;
  // Refers into studio, which therefore has to be declared first.
  MicrophoneTest& test = studio.audio.test();
};

TEST(MicrophoneTest, ShowsTheLoudestMoment) {
  Listener user;
  const auto test = user.test.start();
  ASSERT_TRUE(test);
  EXPECT_EQ(user.test.view().token, test->token);
  EXPECT_EQ(user.test.start().error(), state::MicrophoneError::Busy);
  std::vector<float> sound(3200, 0.1f);
  // The burst is a tenth of the sound with quiet after it. The average is 0.14, so a level above
  // 0.4 can only come from the peak.
  std::fill_n(sound.begin() + 640, 320, 0.5f);
  user.studio.microphone.hear(sound);
  EXPECT_TRUE(eventually([&] { return user.test.view().level > 0.4; }));

  // An empty token isn't that of the running test, which goes on, so that the next stop still
  // finds it.
  EXPECT_EQ(user.test.stop({}).error(), state::MicrophoneError::Stale);
  EXPECT_TRUE(user.test.stop(test->token));
  EXPECT_EQ(user.test.view().state, Phase::Idle);
  EXPECT_FALSE(user.test.view().token);
  EXPECT_TRUE(user.studio.audio.try_is_idle());
  EXPECT_TRUE(user.test.start());
}

TEST(MicrophoneTest, GivesWay) {
  Listener user;
  ASSERT_TRUE(user.test.start());
  {
    // The dictation lives until the end of the block; only after that can the studio become idle
    // again.
    const auto dictation = user.studio.record();
    EXPECT_EQ(user.test.view().state, Phase::Idle);
    EXPECT_EQ(user.test.start().error(), state::MicrophoneError::Busy);
    EXPECT_TRUE(dictation.session->still_current());
  }
  ASSERT_TRUE(eventually([&] { return user.studio.audio.try_is_idle(); }));

  ASSERT_TRUE(user.test.start());
  EXPECT_TRUE(user.studio.audio.select_microphone("USB Mic"));
  EXPECT_EQ(user.test.view().state, Phase::Idle);

  ASSERT_TRUE(user.test.start());
  user.studio.machine.set({.locked = true});
  EXPECT_TRUE(user.sees(Phase::Idle));
  EXPECT_EQ(user.test.start().error(), state::MicrophoneError::Device);
  user.studio.machine.set({});

  // A headset that doesn't answer keeps nobody from dictating.
  user.studio.microphone.answers_open = false;
  // start() doesn't return while the headset is silent, so it waits in a thread of its own.
  // prepare() then takes the microphone, which makes the waiting start() return Stale.
  std::jthread opening(
      [&] { EXPECT_EQ(user.test.start().error(), state::MicrophoneError::Stale); });
  EXPECT_TRUE(user.sees(Phase::Opening));
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_TRUE(user.studio.prepare());
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 2s);
}

TEST(MicrophoneTest, SaysWhyItFails) {
  Listener user;
  user.studio.microphone.allowed = false;
  EXPECT_EQ(user.test.start().error(), state::MicrophoneError::PermissionDenied);
  user.studio.microphone.allowed = true;
  user.studio.microphone.refusal = {microphone::BackendErrorKind::DeviceUnavailable, "gone"};
  EXPECT_EQ(user.test.start().error(), state::MicrophoneError::Device);
  user.studio.microphone.settle();
  user.studio.microphone.refusal.reset();

  ASSERT_TRUE(user.test.start());
  user.studio.microphone.fail({microphone::BackendErrorKind::DeviceUnavailable, "gone"});
  EXPECT_TRUE(user.sees(Phase::Idle));
  EXPECT_TRUE(user.test.start());
}

}  // namespace
}  // namespace quillvox::recording
