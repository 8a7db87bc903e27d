/*
 * Sends commands through a dispatcher built on the real command table, with a few small commands
 * beside the real ones, and compares the text of the answers. The fixture's call() turns the
 * callback into a return value, so most checks are a table of calls and expected strings. The App
 * starts empty, and a command that needs a part of the core is refused until the test adds that
 * part. The last test depends on its order: the latch opens first, then the dispatcher stops.
 */
#include "windows/commands/dispatcher.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <latch>
#include <stdexcept>

#include "dictation/state/notice_store.h"
#include "windows/commands/all_commands.h"

namespace quillvox::commands {
namespace {

using profile::Refused;

// A few commands that show each road, beside the real ones.
std::expected<records::Counter, Refused> count(state::NoticeStore&, base::Uuid,
                                               records::Counter revision,
                                               std::optional<std::string> word) {
  // A Refused value carries its own code and seconds, so it comes out as a JSON object even though
  // this command has fixed texts for other faults.
  if (word == "wait") return std::unexpected(Refused{Refused::RateLimited, 30});
  // The page must get the fixed "crash" text and not this message, which could hold private words.
  if (word == "throw") throw std::runtime_error("what the user said");
  // Adding the word's length shows whether the optional argument arrived: 7 with "abc" gives 10,
  // while null or no word leaves 7.
  return records::Counter{revision.value + (word ? word->size() : 0)};
}
void quiet() {}
Bytes sound() {
  // The length of 5 keeps the zero byte; from the literal alone the string would end after "RIFF".
  return {"audio/wav", std::string("RIFF\0", 5)};
}
// The command is registered as a plain function and can't capture a latch, so it finds it here.
// Set this before "wait" is called.
std::latch* awaited = nullptr;
void wait() {
  awaited->wait();
}

class Calls : public ::testing::Test {
 protected:
  Calls() {
    // Each fault has a different text, so an expected answer also tells which check refused the
    // call.
    constexpr Refusals kFixed{.arguments = "\"bad\"",
                              .identifier = "\"not_found\"",
                              .revision = "\"invalid_revision\"",
                              .service = "\"missing\"",
                              .crash = "\"crash\"",
                              .window = "\"elsewhere\"",
                              .exact = true};
    table_.add(kFixed, "count", From::Pages, On::Pool, &count, "id", "revision", "word");
    // The same function without fixed texts, to see the default message that names the missing
    // key.
    table_.add({}, "count_plain", From::Main, On::Turn, &count, "id", "revision", "word");
    table_.add({}, "of_main", From::OnlyMain, On::Turn, &quiet);
    table_.add({}, "of_tray", From::Tray, On::Turn, &quiet);
    table_.add({}, "of_nobody", From::Nobody, On::Turn, &quiet);
    table_.add(kFixed, "of_family", From::Main, On::Turn, &quiet);
    table_.add({}, "sound", From::Pages, On::Turn, &sound);
    table_.add({}, "wait", From::Pages, On::Pool, &wait);
  }

  // "+" or "-" and the JSON.
  std::string call(const std::string& window, const std::string& name,
                   const std::string& arguments = "{}") {
    // A pool command may answer from another thread; get() blocks until the callback has set the
    // value.
    std::promise<Answer> answer;
    dispatcher_.call({window}, name, arguments,
                     [&](Answer got) { answer.set_value(std::move(got)); });
    const Answer got = answer.get_future().get();
    return (got.ok ? "+" : "-") + got.body;
  }

  state::NoticeStore notices_{[](const state::NoticesChanged&) {}};
  App app_;
  Commands table_ = all_commands();
  // Made before the constructor's body adds its commands, so it has to see what joins table_
  // later.
  Dispatcher dispatcher_{table_, app_};
};

TEST_F(Calls, EveryFaultHasItsAnswer) {
  const std::string id = R"("id":"0a1b2c3d-0000-4000-8000-000000000001")";
  EXPECT_EQ(call("main", "count", "{" + id + R"(,"revision":"7"})"), "-\"missing\"");
  app_.add(&notices_);

  // The fourth row has two faults, a capital-letter id and the revision "07". The id's answer
  // wins. A revision sent as the number 7 is a bad argument, while "07" is text of the right type
  // with a wrong form.
  const struct {
    std::string arguments, answer;
  } rows[] = {
      {id + R"(,"revision":"7")", "+\"7\""},
      {id + R"(,"revision":"7","word":"abc")", "+\"10\""},
      {id + R"(,"revision":"7","word":null)", "+\"7\""},
      {R"("id":"0A1B2C3D-0000-4000-8000-000000000001","revision":"07")", "-\"not_found\""},
      {id + R"(,"revision":"07")", "-\"invalid_revision\""},
      {id + R"(,"revision":7)", "-\"bad\""},
      {id, "-\"bad\""},
      {id + R"(,"revision":"7","more":1)", "-\"bad\""},
      {id + R"(,"revision":"7","word":"wait")",
       R"(-{"code":"rate_limited","retryAfterSeconds":30})"},
      {id + R"(,"revision":"7","word":"throw")", "-\"crash\""},
  };
  for (const auto& [arguments, answer] : rows)
    EXPECT_EQ(call("main", "count", "{" + arguments + "}"), answer) << arguments;
  EXPECT_EQ(call("main", "count", "[]"), "-\"bad\"");
  EXPECT_EQ(call("main", "count", "{"), "-\"bad\"");
  EXPECT_EQ(call("main", "count_plain", "{" + id + "}"),
            "-\"command count_plain missing required key revision\"");
}

TEST_F(Calls, AWindowGetsOnlyItsOwnCommands) {
  const std::string denied = R"(-{"code":"access_denied"})";
  const auto unknown = [](const std::string& name) {
    return "-\"Command " + name + " not found\"";
  };
  // An OnlyMain command doesn't exist for the overlay but is denied to the tray. With a window
  // text of its own, as in of_family, the overlay gets that text and the tray still gets the
  // general denial. "coordination_required" means that the call passed the window check and then
  // lacked a part of the core.
  const struct {
    std::string window, name, answer;
  } rows[] = {
      {"main", "of_main", "+null"},
      {"recording_overlay", "of_main", unknown("of_main")},
      {"dictation_tray", "of_main", denied},
      {"main", "of_tray", unknown("of_tray")},
      {"dictation_tray", "of_tray", "+null"},
      {"recording_overlay", "list_recoveries", denied},
      {"main", "list_recoveries", R"(-{"code":"coordination_required"})"},
      {"main", "dictation_copy_surface", denied},
      {"dictation_tray", "get_app_settings", denied},
      {"main", "of_nobody", unknown("of_nobody")},
      {"dictation_tray", "of_nobody", denied},
      {"recording_overlay", "of_family", "-\"elsewhere\""},
      {"dictation_tray", "of_family", denied},
      {"", "last_result", denied},
      {"main", "last_result", "-\"result_unavailable\""},
      {"main", "ordinary_result_copied", "+false"},
      {"main", "nonsense", unknown("nonsense")},
  };
  for (const auto& [window, name, answer] : rows)
    EXPECT_EQ(call(window, name), answer) << window << " " << name;
  // Run straight from the table, the command works without a window: the dispatcher does that
  // check, not run().
  EXPECT_EQ(table_.find("of_nobody")->run(app_, {}, "").body, "null");
}

TEST_F(Calls, BytesTravelAsTheyAre) {
  // call() would drop the type, so this goes to the table directly.
  const Answer answer = table_.find("sound")->run(app_, {}, "{}");
  EXPECT_EQ(answer.type, "audio/wav");
  EXPECT_EQ(answer.body, std::string("RIFF\0", 5));
}

TEST_F(Calls, SlowCommandsHoldUpNobodyButTheEnd) {
  std::latch go(1);
  awaited = &go;
  std::atomic<int> done = 0;
  for (int i = 0; i < 20; ++i) dispatcher_.call({"main"}, "wait", "{}", [&](Answer) { ++done; });
  // This answer arrives while the 20 calls still wait for the latch, so it can't have queued
  // behind them.
  EXPECT_EQ(call("main", "stop_capture"), R"(-{"code":"coordination_required"})");
  EXPECT_EQ(done, 0);

  // The latch has to open before stop(), which lets the waiting calls finish and would otherwise
  // block on them.
  go.count_down();
  dispatcher_.stop();
  EXPECT_EQ(done, 20);
  // A stopped dispatcher still answers, or call() would wait forever.
  EXPECT_EQ(call("main", "wait"), "-\"command failed\"");
}

}  // namespace
}  // namespace quillvox::commands
