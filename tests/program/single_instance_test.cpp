/*
 * Tests how starts that share a folder settle which one runs: claim gives the first an instance,
 * and a later one null once its arguments are handed over. The place is free again when its holder
 * ends, cleanly or not.
 */
#include "program/single_instance.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/watch.h"
#include "support/temporary_folder.h"

namespace quillvox::program {
namespace {

using namespace std::chrono_literals;

TEST(SingleInstance, HandsALaterStartsWordsToTheFirst) {
  test::TemporaryFolder folder;
  base::Watch<SingleInstance::Arguments> heard;
  auto first = SingleInstance::claim(folder.path(), folder.path(), {"quillvox"}).value();
  ASSERT_TRUE(first);
  // The second start comes while the first is not ready yet.
  std::jthread second([&] {
    EXPECT_EQ(
        SingleInstance::claim(folder.path(), folder.path(), {"quillvox", "--cancel", "a\n\"b"}),
        nullptr);
  });
  // Gives the second start time to wait inside claim before anyone serves it.
  std::this_thread::sleep_for(50ms);
  auto serving = first->serve([&](const auto& arguments) { heard.set(arguments); });
  // The newline and the quote must arrive unchanged, as part of one argument.
  EXPECT_EQ(heard.wait_newer(0, {})->value,
            (SingleInstance::Arguments{"quillvox", "--cancel", "a\n\"b"}));
  second.join();

  // One that comes while the first is ending takes its place.
  serving = {};
  std::jthread third([&] {
    auto claim = SingleInstance::claim(folder.path(), folder.path(), {"quillvox"});
    EXPECT_TRUE(claim && *claim);
  });
  std::this_thread::sleep_for(50ms);
  first.reset();
}

TEST(SingleInstance, TakesThePlaceOfOneThatCrashed) {
  test::TemporaryFolder folder;
  pid_t child = fork();
  if (child == 0) {
    auto claim = SingleInstance::claim(folder.path(), folder.path(), {});
    // 7 marks a claim that succeeded, so the parent can't mistake a failed one for a crash after
    // claiming.
    _exit(claim && *claim ? 7 : 1);  // without any clean-up
  }
  int status = 0;
  waitpid(child, &status, 0);
  ASSERT_EQ(WEXITSTATUS(status), 7);
  EXPECT_NE(SingleInstance::claim(folder.path(), folder.path(), {}), nullptr);
}

}  // namespace
}  // namespace quillvox::program
