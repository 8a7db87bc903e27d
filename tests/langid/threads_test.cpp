/*
 * Checks that sharing the work among threads changes no bit of the answer, even with two callers
 * on one model, and that the number of threads follows the setting. They are counted by name in
 * /proc, so this needs Linux.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <thread>

#include "langid/model.h"
#include "support/eventually.h"

namespace langid {
namespace {

// The library's own.
std::size_t threads() {
  std::size_t count = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    // If a thread ends meanwhile, its name stays empty and isn't counted.
    std::ifstream(thread.path() / "comm") >> name;
    count += name == "zembrin";
  }
  return count;
}

TEST(ZembrinThreads, GiveTheSameAnswerToTheLastBit) {
  const Image image{.width = 64, .heads = 8};
  Model model = load(image);
  const std::vector<float> sound = noise(50000);
  const std::vector<float> expected = answer(model, sound);
  EXPECT_EQ(answer<zembrin_predict_parallel>(model, sound), expected);
  EXPECT_EQ(threads(), 0);
  for (const std::uint32_t count : {2, 3, 8, 1}) {
    zembrin_set_threads(model.get(), count);
    auto call = [&] {
      for (int i = 0; i < 5; ++i)
        EXPECT_EQ(answer<zembrin_predict_parallel>(model, sound), expected);
    };
    std::thread other(call);
    call();
    other.join();
    // The caller works too, so a setting of 8 means seven threads and 1 means none. Two callers
    // don't double them.
    EXPECT_EQ(threads(), count - 1);
  }
  zembrin_set_threads(model.get(), 4);
  answer<zembrin_predict_parallel>(model, sound);
  model.reset();
  // The system may list ended threads for a moment.
  EXPECT_TRUE(quillvox::tests::eventually([] { return threads() == 0; }));
}

}  // namespace
}  // namespace langid
