#include <malloc.h>
#include <sys/resource.h>

#include <cstring>

#include "langid/model.h"

namespace langid {
namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kCanLimitMemory = false;  // the sanitizers take terabytes of addresses
#else
constexpr bool kCanLimitMemory = true;
#endif

// What is large goes back to the system as soon as it isn't used, so that a limit is felt.
[[maybe_unused]] const int kMallopt = mallopt(M_MMAP_THRESHOLD, 1 << 16);

// Whether it holds in a process that can have no more memory than that.
void expect_with_memory(rlim_t bytes, const auto& holds) {
  if (!kCanLimitMemory) return;
  auto run = [&] {
    const rlimit limit{bytes, bytes};
    setrlimit(RLIMIT_AS, &limit);
    std::_Exit(holds() ? 0 : 1);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

constexpr rlim_t kMegabyte = 1 << 20;

struct Change {
  const char* what;
  std::size_t place;
  std::uint32_t number;
};

constexpr std::size_t kFirstLabel = 7 * 4 + 2 * 4;
constexpr std::size_t kFirstTensor = kFirstLabel + 5 * 3 + 5 * 201 * 4;

TEST(ZembrinImage, IsRefusedWhenAFieldIsDamaged) {
  const std::string sound = Image().bytes();
  ASSERT_TRUE(load(sound));
  std::vector<std::pair<std::string, std::string>> damaged = {
      {"empty", ""},
      {"a part of the header", sound.substr(0, 27)},
      {"the last byte missing", sound.substr(0, sound.size() - 1)},
      {"a byte too many", sound + '\0'}};
  for (const auto& [what, place, number] :
       std::initializer_list<Change>{{"magic", 0, 0x52424d5b},
                                     {"version", 4, 2},
                                     {"bands", 8, 1024},
                                     {"width", 12, 8192},
                                     {"heads", 16, 0},
                                     {"heads", 16, 3},
                                     {"blocks", 20, 64},
                                     {"blocks", 20, 0xffffffff},
                                     {"languages", 24, 4096},
                                     {"hidden width", 28, 65536},
                                     {"length of a label", kFirstLabel, 0xffffffff},
                                     {"letters of a label", kFirstLabel + 1, 0xffffffff},
                                     {"kind of a tensor", kFirstTensor, 2},
                                     {"rows", kFirstTensor + 1, 0xffffffff},
                                     {"columns", kFirstTensor + 5, 0xffffffff},
                                     {"size of the groups", kFirstTensor + 9, 0},
                                     {"size of the groups", kFirstTensor + 9, 7}}) {
    std::string bytes = sound;
    std::memcpy(&bytes[place], &number, sizeof(number));
    damaged.emplace_back(what, bytes);
  }
  auto refused = [&] {
    return std::ranges::all_of(damaged, [](const auto& each) {
      EXPECT_FALSE(load(each.second)) << each.first;
      return !load(each.second);
    });
  };
  EXPECT_TRUE(refused());
  expect_with_memory(200 * kMegabyte, [&] { return load(sound) && refused(); });
}

TEST(ZembrinImage, HasLimits) {
  auto is_taken = [](const auto& change) {
    Image image{.hidden = {4}};
    change(image);
    return load(image) != nullptr;
  };
  EXPECT_TRUE(is_taken([](Image& image) { image.bands = 1024; }));
  EXPECT_TRUE(is_taken([](Image& image) { image.width = 4; }));
  EXPECT_TRUE(is_taken([](Image& image) { image.hidden.resize(64); }));
  EXPECT_TRUE(is_taken([](Image& image) { image.hidden = {65536}; }));
  EXPECT_TRUE(is_taken([](Image& image) { image.labels.resize(4096); }));
  EXPECT_FALSE(is_taken([](Image& image) { image.bands = 0; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.bands = 1025; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.width = 0; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.width = 2, image.heads = 1; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.width = 15, image.heads = 1; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.hidden.resize(65); }));
  EXPECT_FALSE(is_taken([](Image& image) { image.hidden = {65537}; }));
  EXPECT_FALSE(is_taken([](Image& image) { image.labels.resize(4097); }));
}

TEST(ZembrinImage, GetsNoMemoryForWhatItDoesntHold) {
  constexpr std::uint32_t kWidth = 8192;
  std::string bytes = "ZMBR";
  auto put = [&](std::initializer_list<std::uint32_t> numbers) {
    for (const std::uint32_t number : numbers) {
      bytes.append(reinterpret_cast<const char*>(&number), sizeof(number));
    }
  };
  put({1, 1, kWidth, 1, 0, 0});
  bytes.append(201 * 4, 0);  // the filter
  for (const std::uint32_t columns : {3, 1}) {
    bytes += '\0';
    put({kWidth, columns});
    bytes.append(kWidth * columns * 4, 0);
  }
  bytes += '\0';
  put({kWidth, kWidth * 3});  // 800 MB
  EXPECT_FALSE(load(bytes));
  expect_with_memory(200 * kMegabyte, [&] { return !load(bytes); });
}

TEST(ZembrinImage, ShortMemoryIsAnAnswer) {
  const std::string bytes = Image{.hidden = {65536}}.bytes();
  const Model model = load(bytes);
  ASSERT_TRUE(model);
  expect_with_memory(0, [&] {
    const float sample = 0;
    float out[5];
    return !load(bytes) && zembrin_predict(model.get(), &sample, 1, 16000, 1, out) == -1;
  });
}

}  // namespace
}  // namespace langid
