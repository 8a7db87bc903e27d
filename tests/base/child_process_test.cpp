/*
 * Runs real shell scripts as children and watches them from outside, through their pipes, their
 * end and /proc. shell() starts a script and output_of() reads what it prints. The tests cover
 * what a child inherits, how it is killed together with its own children, what happens to one that
 * outlives its object, and whether many of them leave descriptors, threads or processes behind.
 * Loops that wait for another process have a budget of ten seconds, so a failure can't hang them.
 */
#include "base/child_process.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "support/temporary_folder.h"

namespace quillvox::base {
namespace {

using namespace std::chrono_literals;
using base::OperationBudget;

// The options are a copy, so the caller's stay as they are; program and arguments are overwritten
// here.
ChildProcess shell(const std::string& script, ChildOptions options = {}) {
  options.program = "/bin/sh";
  options.arguments = {"-c", script};
  auto child = ChildProcess::start(options);
  EXPECT_TRUE(child);
  return std::move(*child);
}

std::string output_of(ChildProcess& child) {
  auto output = child.take_output();
  return std::string(base::as_text(*base::read_all(output.get(), 1 << 20)));
}

// For /proc/self/fd this includes the descriptor that the iterator itself has open. It is in both
// counts that are compared, so it cancels out.
std::size_t count_entries(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder),
                       std::filesystem::directory_iterator());
}

TEST(ChildProcess, HasItsPipesItsEnvironmentAndNothingElse) {
  setenv("QUILLVOX_INHERITED", "yes", 1);
  setenv("QUILLVOX_REMOVED", "yes", 1);
  // dup2 gives a descriptor without the close-on-exec flag, so the child would inherit it if
  // nothing were done about it.
  ASSERT_EQ(dup2(0, 77), 77);  // a careless library's descriptor
  ChildOptions options;
  options.environment = {{"QUILLVOX_ADDED", "a b"}, {"QUILLVOX_REMOVED", std::nullopt}};
  auto child = shell(
      "read line; echo \"$line/$QUILLVOX_INHERITED/$QUILLVOX_ADDED/$QUILLVOX_REMOVED\";"
      "[ -e /proc/$$/fd/77 ] && echo leaked; exit 7",
      options);
  close(77);
  auto input = child.take_input();
  ASSERT_TRUE(base::write_all(input.get(), base::as_bytes("hello\n")));
  EXPECT_EQ(output_of(child), "hello/yes/a b/\n");
  auto end = child.wait(OperationBudget::lasting(10s));
  ASSERT_TRUE(end);
  EXPECT_EQ(end->text(), "exit code: 7");
}

TEST(ChildProcess, ReportsAProgramThatIsNotThere) {
  ChildOptions options;
  options.program = "/no/such/program";
  // The failure comes from start itself, not as an exit code from a later wait.
  EXPECT_EQ(ChildProcess::start(options).error(), base::FileError::NotFound);
}

TEST(ChildProcess, IsEndedWithAllThatItStarted) {
  // Neither the child nor its own child cares for its input or a polite signal.
  auto child = shell("trap '' TERM HUP; sleep 1000 & echo $!; wait; sleep 1000");
  auto output = child.take_output();
  char text[32] = {};
  // The number arrives only after the trap is set and the grandchild is started, so the signals
  // are already ignored from here on. One byte is kept back for the zero that ends the text.
  ASSERT_GT(read(output.get(), text, sizeof text - 1), 0);
  pid_t grandchild = std::stoi(text);
  child.take_input().close();
  EXPECT_FALSE(child.wait(OperationBudget::lasting(50ms)));
  child.kill();
  auto end = child.wait(OperationBudget::lasting(10s));
  ASSERT_TRUE(end);
  EXPECT_EQ(end->text(), "signal: 9");
  auto gone = OperationBudget::lasting(10s);
  // Signal 0 only asks whether the process exists. A killed grandchild still does until its new
  // parent has collected it, hence the loop.
  while (kill(grandchild, 0) == 0 && gone.sleep_for(1ms)) {
  }
  EXPECT_NE(kill(grandchild, 0), 0);
}

TEST(ChildProcess, LeavesWhatItStartedWhenItIsToOutliveUs) {
  test::TemporaryFolder folder;
  ChildOptions options;
  options.outlives = true;
  options.folder = folder.path();
  { auto child = shell("sleep 0.2; echo done > result.new; mv result.new result", options); }
  auto budget = OperationBudget::lasting(10s);
  while (!std::filesystem::exists(folder / "result") && budget.sleep_for(5ms)) {
  }
  EXPECT_TRUE(std::filesystem::exists(folder / "result"));
}

// "Z" when only its end is left to collect. Empty: there is no such process.
std::string state_of(pid_t process) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string number, name, state;
  // Splitting at spaces works here because the name of the shell, in its parentheses, contains
  // none.
  file >> number >> name >> state;
  return state;
}

TEST(ChildProcess, IsCollectedThoughItOutlivedItsObject) {
  pid_t released = 0;
  {
    ChildOptions options;
    options.outlives = true;
    // The object is gone at the end of this statement, and only the number is kept. With its input
    // closed, "read line" ends and so does the shell.
    released = shell("read line", options).pid();
  }
  auto budget = OperationBudget::lasting(10s);
  while (state_of(released) != "Z" && budget.sleep_for(1ms)) {
  }
  ASSERT_EQ(state_of(released), "Z");
  // The life of a further child is what collects the released one.
  shell("true");
  EXPECT_EQ(state_of(released), "");
}

TEST(ChildProcess, TwoHundredLeaveNothingBehind) {
  std::size_t descriptors = count_entries("/proc/self/fd"),
              threads = count_entries("/proc/self/task");
  // Half of them would sleep on and half wait for input. Each fourth, always a "cat", is killed by
  // hand; the other 150 are left to the destructor.
  for (int i = 0; i < 200; ++i) {
    auto child = shell(i % 2 ? "sleep 1000" : "cat");
    if (i % 4 == 0) child.kill();
  }
  EXPECT_EQ(count_entries("/proc/self/fd"), descriptors);
  EXPECT_EQ(count_entries("/proc/self/task"), threads);
  std::ifstream children("/proc/self/task/" + std::to_string(gettid()) + "/children");
  std::string left;
  children >> left;
  EXPECT_EQ(left, "");
}

}  // namespace
}  // namespace quillvox::base
