/*
 * Checks SoundFile against tones that ffmpeg writes on the spot. A test hands its shell command to
 * Read, which runs it in a temporary folder, opens the file called sound and collects the samples
 * and the final problem. The expected counts rest on output at 16,000 samples a second in one
 * channel.
 */
#include "speech/files/sound_file.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>

#include "support/temporary_folder.h"

namespace quillvox::files {
namespace {

using Samples = std::vector<std::int16_t>;

// What ffmpeg makes of these tones, read back.
struct Read {
  explicit Read(const std::string& tones) {
    const test::TemporaryFolder folder;
    // make is a shell function, so a test names just its source and output options; the cd makes
    // relative names land in the folder.
    const std::string command = "cd " + folder.path().string() + "; make() { ffmpeg -nostdin " +
                                "-v error -f lavfi -i \"$@\"; }; " + tones;
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    auto file = SoundFile::open(folder / "sound");
    if (!file) {
      problem = file.error();
      return;
    }
    // An empty block ends the loop both at the end of the file and where reading broke off, so
    // problem() is asked afterwards to tell which it was.
    for (Samples more = file->next(); !more.empty(); more = file->next()) {
      samples.insert(samples.end(), more.begin(), more.end());
    }
    problem = file->problem();
  }
  Samples samples;
  std::string problem;
};

TEST(SoundFile, KeepsTheLengthAtAnyRate) {
  const Read second("make sine=1000:sample_rate=44100:duration=1 -ac 2 -f wav sound");
  EXPECT_EQ(second.samples.size(), 16'000u);
  EXPECT_EQ(second.problem, "");
  // The first and the last hundredth of it are as loud as all of it: nothing was put in front.
  const auto peak = [&](std::size_t from) {
    // 160 samples are ten whole periods of the 1000 Hz tone, so its peak is among them.
    return *std::max_element(&second.samples[from], &second.samples[from] + 160);
  };
  EXPECT_GT(peak(0), 2800);
  EXPECT_GT(peak(15'840), 2800);

  const Read moment("make sine=1000:sample_rate=48000 -af atrim=end_sample=10 -f wav sound");
  // 10 / 48,000 × 16,000 is 3.33, which has to come out as 4.
  EXPECT_EQ(moment.samples.size(), 4u);
}

TEST(SoundFile, GivesTheMeanOfAllChannels) {
  const Read three("make 'aevalsrc=0.3|0.1|-0.1:s=16000:d=0.1' -f wav sound");
  ASSERT_EQ(three.samples.size(), 1600u);
  // (0.3 + 0.1 - 0.1) / 3 is 0.1, and a tenth of 32,768 is 3276.8; the range leaves room for
  // rounding.
  EXPECT_THAT(three.samples, testing::Each(testing::AllOf(testing::Ge(3275), testing::Le(3279))));
}

TEST(SoundFile, BreaksOffWhereTheRateChanges) {
  const Read both(
      "make sine=1000:sample_rate=44100:duration=3 -f mp3 a && "
      "make sine=1000:sample_rate=48000:duration=1 -f mp3 b && cat a b > sound");
  // The three seconds before the change are kept, 3 × 16,000 samples; the tolerance is for what
  // MP3 coding adds at the ends.
  EXPECT_NEAR(both.samples.size(), 48'000, 1000);
  EXPECT_EQ(both.problem, "The file's sample rate changes partway through");
}

}  // namespace
}  // namespace quillvox::files
