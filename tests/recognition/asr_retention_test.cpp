/*
 * Tests how long a speech model stays loaded between dictations. A session finds its model, loads
 * it and submits audio; retain then leaves the model to the next dictation for as long as memory
 * allows, while release, or the end of the session, drops it. The fixture uses a scripted engine,
 * a made-up amount of free memory and a check every 10 ms, so a test changes the memory and
 * watches whether the engine still has its model.
 */
#include "speech/recognition/asr_retention.h"

#include <gtest/gtest.h>

#include <future>

#include "support/eventually.h"
#include "support/scripted_pack.h"
#include "support/temporary_folder.h"

namespace quillvox::recognition {
namespace {

using namespace std::chrono_literals;
using tests::eventually;

constexpr std::uint64_t kGibibyte = 1 << 30;

FindModel model_of(const std::shared_ptr<const pack::VerifiedPack>& pack,
                   std::uint64_t sleeps = 0) {
  // The lambda copies the shared pointer, so the pack lives at least as long as the finder.
  return [=](const auto&) { return SpeechModelChoice{pack, {.path = pack->asr_path()}, sleeps}; };
}

class RetentionTest : public testing::Test {
 protected:
  explicit RetentionTest(const tests::Script& script = {.text = "hello"})
      : pack(folder.path(), script) {}

  std::shared_ptr<AsrSession> open(std::uint64_t sleeps = 0) {
    auto ready = *pack.ready();
    return retention.open(model_of(ready, sleeps), {});
  }
  std::shared_ptr<AsrSession> load(std::uint64_t sleeps = 0) {
    auto session = open(sleeps);
    session->load();
    EXPECT_TRUE(session->loaded_info());
    return session;
  }
  static std::expected<engine::Transcript, std::string> recognise(AsrSession& session) {
    return session.submit(std::vector<float>(16'000), {}, [] { return true; });
  }
  bool is_loaded() { return engine->loaded_info().has_value(); }

  // The order of these members matters: pack is built from the folder, and retention, which uses
  // engine and memory, comes last and is therefore destroyed first.
  test::TemporaryFolder folder;
  tests::ScriptedPack pack;
  engine::EngineHandle engine = tests::start_scripted_engine();
  // Atomic because the test changes it while the retention's checks read it.
  std::atomic<std::uint64_t> memory = 16 * kGibibyte;
  AsrRetention retention{
      engine, {.available_memory = [this] { return memory.load(); }, .check_interval = 10ms}};
};

TEST_F(RetentionTest, KeepsTheModelWhileThereIsMemory) {
  auto first = load();
  EXPECT_EQ(recognise(*first)->text, "hello");
  first->retain();
  EXPECT_FALSE(recognise(*first)) << "it is the next dictation's now";
  EXPECT_FALSE(first->loaded_info());
  std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(is_loaded());

  auto second = open();
  // 3 GiB lies between two rows of the table in RetentionTime: 2 GiB (60 s warm, 0 s cold) and 4
  // GiB (180 s, 15 s). A model used again soon still gets some time there, while below 2 GiB both
  // times are 0 s.
  memory = 3 * kGibibyte;
  std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(is_loaded()) << "in use";
  second->load();
  second->retain();  // soon after the first, for which it may stay even now
  std::this_thread::sleep_for(100ms);
  EXPECT_TRUE(is_loaded());
  memory = kGibibyte;
  EXPECT_TRUE(eventually([&] { return !is_loaded(); }));
}

TEST_F(RetentionTest, DropsTheModelOfACancelledDictation) {
  load()->release();
  EXPECT_TRUE(eventually([&] { return !is_loaded(); }));
  load();  // and of one that is simply gone
  EXPECT_TRUE(eventually([&] { return !is_loaded(); }));

  // With the release first, the load that comes after it must not bring the model in.
  auto session = open();
  session->release();
  session->load();
  EXPECT_FALSE(session->loaded_info());
  EXPECT_FALSE(is_loaded());
}

struct HangingOnceTest : RetentionTest {
  HangingOnceTest() : RetentionTest({.text = "hello", .fault = "run hang", .faults = 1}) {}
};

TEST_F(HangingOnceTest, ACancelledDictationLeavesTheNextOneAlone) {
  const auto hanging = (*pack.ready())->asr_path().string() + ".faults";
  auto cancelled = load(), next = load();
  auto text = std::async(std::launch::async, [&] { return recognise(*cancelled); });
  auto next_text = std::async(std::launch::async, [&] { return recognise(*next); });
  // One of them hangs in the recogniser, the other waits for it.
  ASSERT_TRUE(eventually([&] { return std::filesystem::exists(hanging); }));
  cancelled->release();
  EXPECT_FALSE(text.get());
  auto recognised = next_text.get();
  ASSERT_TRUE(recognised) << recognised.error();
  EXPECT_EQ(recognised->text, "hello");
}

// As after a crash of the worker, when another one couldn't be started at once.
TEST_F(RetentionTest, AModelThatIsLostIsLoadedAgainWhileThereIsAnEngine) {
  auto session = load();
  // Takes the model away behind the session's back; the next submit has to load it again by
  // itself.
  ASSERT_TRUE(engine->unload());
  EXPECT_EQ(recognise(*session)->text, "hello");

  engine->shutdown();
  EXPECT_FALSE(recognise(*session)) << "an error, and no reason to wait";
  auto late = open();
  late->load();
  EXPECT_FALSE(late->loaded_info());
}

// Right after the program's start it is still being checked.
TEST_F(RetentionTest, WaitsUntilTheModelIsFound) {
  std::atomic<bool> is_checked = false;
  const auto ready = *pack.ready();
  const FindModel find_model = [&](const auto& wanted) -> ModelFound {
    while (!is_checked && wanted()) std::this_thread::sleep_for(1ms);
    if (!is_checked) return std::unexpected("nobody waits");
    return SpeechModelChoice{ready, {.path = ready->asr_path()}};
  };
  auto given_up = retention.open(find_model, {}), session = retention.open(find_model, {});
  auto loading = std::async(std::launch::async, [&] { given_up->load(); });
  given_up->release();
  // Returns only when the finder has stopped polling. is_checked is still false here, so it must
  // be the release that turned wanted() false.
  loading.get();
  loading = std::async(std::launch::async, [&] { session->load(); });
  is_checked = true;
  // Waits for the load on the other thread instead of answering that there is no model yet.
  EXPECT_TRUE(session->loaded_info());
  EXPECT_EQ(recognise(*session)->text, "hello");
}

TEST_F(RetentionTest, ReleaseEndsTheWaitForAModel) {
  auto session = open();
  // Nobody calls load here, so only the release can end this wait.
  auto info = std::async(std::launch::async, [&] { return session->loaded_info(); });
  session->release();
  EXPECT_FALSE(info.get());
}

TEST_F(RetentionTest, TheProgramNeedNotWaitForAKeptModel) {
  const auto begun = std::chrono::steady_clock::now();
  {
    AsrRetention other(engine);
    auto ready = *pack.ready();
    auto session = other.open(model_of(ready), {});
    session->load();
    // The block ends with the model still kept, and destroying the retention must not sit out the
    // time it was granted.
    session->retain();
  }
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
}

TEST(RetentionTime, FollowsMemoryAndUse) {
  const struct {
    // The rows sit on the limits: one byte under 2 GiB gives no time at all, exactly 8 GiB still
    // gives 180 s, and one byte more gives 300 s.
    std::uint64_t memory;
    std::chrono::seconds warm, cold;
  } rows[] = {
      {2 * kGibibyte - 1, 0s, 0s}, {2 * kGibibyte, 60s, 0s},       {4 * kGibibyte, 180s, 15s},
      {8 * kGibibyte, 180s, 15s},  {8 * kGibibyte + 1, 300s, 30s},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(retention_keep_alive(row.memory, true), row.warm) << row.memory;
    EXPECT_EQ(retention_keep_alive(row.memory, false), row.cold) << row.memory;
  }
  // Asks the real system, so the bar is low: 64 MiB.
  EXPECT_GT(available_memory(), kGibibyte / 16);
}

}  // namespace
}  // namespace quillvox::recognition
