/*
 * Two starts of the program meet in a temporary folder: the first claim holds it and serves, and a
 * later claim hands over its arguments and comes back empty. Both tests also show that the folder
 * can be claimed again once its holder is gone.
 */
#include "shell/single_instance.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/watch.h"
#include "support/temporary_folder.h"

namespace quillvox::shell {
namespace {

using namespace std::chrono_literals;

TEST(SingleInstance, HandsALaterStartsWordsToTheFirst) {
  test::TemporaryFolder folder;
  base::Watch<SingleInstance::Arguments> heard;
  auto first = SingleInstance::claim(folder.path(), {"quillvox"});
  ASSERT_TRUE(first);
  // The second start comes while the first is not ready yet.
  std::jthread second([&] {
    // The quote and the line break show that such characters arrive unchanged.
    EXPECT_FALSE(SingleInstance::claim(folder.path(), {"quillvox", "--cancel", "a\n\"b"}));
  });
  std::this_thread::sleep_for(50ms);
  first->serve([&](const auto& arguments) { heard.set(arguments); });
  EXPECT_EQ(heard.wait_newer(0, {})->value,
            (SingleInstance::Arguments{"quillvox", "--cancel", "a\n\"b"}));
  second.join();

  first.reset();
  EXPECT_TRUE(SingleInstance::claim(folder.path(), {"quillvox"}));
}

TEST(SingleInstance, TakesThePlaceOfOneThatCrashed) {
  test::TemporaryFolder folder;
  pid_t child = fork();
  // _exit runs no destructors, so the child dies with its claim still held; status 7 tells the
  // parent that it really had one.
  if (child == 0) {
    auto claim = SingleInstance::claim(folder.path(), {});
    _exit(claim ? 7 : 1);  // without any clean-up
  }
  int status = 0;
  waitpid(child, &status, 0);
  ASSERT_EQ(WEXITSTATUS(status), 7);
  EXPECT_TRUE(SingleInstance::claim(folder.path(), {}));
}

}  // namespace
}  // namespace quillvox::shell
