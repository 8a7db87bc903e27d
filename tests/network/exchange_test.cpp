/*
 * Checks single requests, from what is sent to how an answer, a failure or a stop comes back. Most
 * tests go through ask(), which calls fetch() with a limit on the answer's size and a shared time
 * budget, while some call exchange() with a receiver of their own. A local server plays the faults
 * named in the path and keeps a log of requests, which requests() reads back. The tests of Head
 * need no server and check how header fields are interpreted.
 */
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "base/files.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"
#include "system/network/network.h"

// Looks up names in place of the C library's, for libcurl, too: one of them takes its time.
extern "C" int getaddrinfo(const char*, const char*, const addrinfo*, addrinfo**) {
  // Far longer than the one second that EndsAtOnceWhenItIsStopped allows, so an exchange that
  // waited for the lookup to finish would fail there.
  std::this_thread::sleep_for(std::chrono::seconds(5));
  return EAI_AGAIN;
}

namespace quillvox::network {
namespace {

using namespace std::chrono_literals;
using base::OperationBudget;

// Puts the reason of a failure into the text, so that a failed comparison shows it.
std::string text_of(const std::expected<Answer, Failure>& answer) {
  return answer ? std::string(base::as_text(answer->body)) : "failed: " + answer.error().text;
}

class Exchange : public testing::Test {
 protected:
  Exchange() { std::ofstream(folder / "model") << "a model"; }

  std::expected<Answer, Failure> ask(Request request, std::uint64_t largest = 1000) {
    if (request.url.contains("silent")) request.silence = 300ms;
    return fetch(request, largest, budget);
  }
  std::string requests() { return text_of(ask({.url = server / "requests"})); }

  const test::TemporaryFolder folder;
  const test::FileServer server{folder.path()};
  const OperationBudget budget = OperationBudget::lasting(60s);
};

TEST_F(Exchange, AnyStatusIsAnAnswerAndAllElseAFailure) {
  const struct {
    std::string url;
    long status;  // 0: as a file
  } answers[] = {{server / "model", 200},
                 {server / "no-length/model", 200},
                 {server / "chunked/model", 200},
                 {server / "nothing", 404},
                 {server / "status=503/model", 503},
                 {server / "redirect/model", 302},
                 {"file://" + (folder / "model").string(), 0}};
  for (const auto& [url, status] : answers) {
    const auto answer = ask({.url = url});
    ASSERT_TRUE(answer) << url << ": " << answer.error().text;
    EXPECT_EQ(answer->status, status) << url;
    const bool is_model = status == 200 || status == 0;
    EXPECT_EQ(text_of(answer) == "a model", is_model) << url << ": " << text_of(answer);
  }
  // Only a silent server counts as timed out. The length of 1001 is one more than the 1000 that
  // ask() accepts, and port 1 stands for a computer that does not answer, which is told apart from
  // a server that answers wrongly.
  const struct {
    std::string url;
    Trouble kind;
    bool timed_out = false;
  } failures[] = {{server / "cut=3/model", Trouble::Interrupted},
                  {server / "chunked,cut=3/model", Trouble::Interrupted},
                  {server / "silent=3/model", Trouble::Interrupted, true},
                  {server / "length=1001/model", Trouble::Content},
                  {server / "babble/model", Trouble::Server},
                  {server / "endless-head/model", Trouble::Server},
                  {"http://127.0.0.1:1/model", Trouble::Offline},
                  {"https://127.0.0.1:1/model", Trouble::Offline},
                  {"file://" + (folder / "nothing").string(), Trouble::Server},
                  // Nothing leaves the computer unencrypted.
                  {"http://192.0.2.1/model", Trouble::Server},
                  {"ftp://127.0.0.1/model", Trouble::Server},
                  {"model", Trouble::Server}};
  for (const auto& [url, kind, timed_out] : failures) {
    const auto answer = ask({.url = url});
    ASSERT_FALSE(answer) << url;
    EXPECT_EQ(answer.error().kind, kind) << url << ": " << answer.error().text;
    EXPECT_EQ(answer.error().timed_out, timed_out) << url;
  }
}

TEST_F(Exchange, SendsWhatItWasGivenOnce) {
  const auto answer =
      ask({.url = server / "v1/access",
           .body = base::secret_copy(base::as_bytes("{\"a\": 1}")),
           .token = base::secret_copy(base::as_bytes("a-token")),
           .headers = {"Content-Type: application/json", "Cache-Control: no-store"}});
  // Cuts the seven characters of the scheme and the closing slash from the URL, hence size - 8. A
  // URL of 23 characters leaves 15 for host and port.
  const std::string host = (server / "").substr(7, (server / "").size() - 8);
  EXPECT_EQ(text_of(answer), "POST /v1/access HTTP/1.1\nHost: " + host +
                                 "\nAccept: */*\nContent-Type: application/json\n"
                                 "Cache-Control: no-store\nAuthorization: Bearer a-token\n"
                                 "Content-Length: 8\n\n{\"a\": 1}");
  // The answer breaks off after one byte. A second POST could carry out the same thing twice, so
  // the log below must show it once.
  EXPECT_FALSE(ask({.url = server / "cut=1/renew", .body = {'x'}}));
  EXPECT_EQ(requests(), "POST /v1/access\nPOST /cut=1/renew");
}

TEST_F(Exchange, FollowsARedirectWhereItMay) {
  EXPECT_EQ(text_of(ask({.url = server / "redirect/model", .redirects = true})), "a model");
}

TEST_F(Exchange, LetsTheReceiversExceptionsThrough) {
  // The receiver is called from within libcurl, which is C code that an exception must not unwind
  // through. It still has to reach the caller of exchange() with its type.
  const Receiver receiver{[](const Head&) { return Done(); },
                          [](base::ByteView) -> Done { throw std::runtime_error("no memory"); }};
  EXPECT_THROW((void)exchange({.url = server / "model"}, budget, receiver), std::runtime_error);
}

TEST_F(Exchange, ASlowUploadIsNoSilence) {
  // At 32,000,000 bytes a second the upload takes about three seconds, longer than the two seconds
  // of silence allowed. Bytes that go out must therefore count as activity, although nothing comes
  // back meanwhile.
  const Request upload{.url = server / "rate=32000000/recording",
                       .body = base::SecretBytes(100'000'000, 'x'),
                       .silence = 2s};
  const auto answer = fetch(upload, 1000, budget);
  // The server would send all of it back.
  ASSERT_FALSE(answer);
  EXPECT_EQ(answer.error().text, "the answer is too large");
}

TEST_F(Exchange, TrustsOnlyTheAuthorityThatTheRequestNames) {
  const test::TemporaryFolder ours, others;
  const test::FileServer secure(folder.path(), ours.path());
  const test::FileServer other(folder.path(), others.path());
  const auto authority = base::read_file(ours / "ca.pem", 10'000);
  const std::string pem(base::as_text(*authority));
  EXPECT_EQ(text_of(ask({.url = secure / "model", .authority = pem})), "a model");
  // The cases are no authority given, a server whose certificate comes from another authority, and
  // an authority that cannot be read. The last must fail instead of falling back to some other
  // list.
  for (const Request& request :
       {Request{.url = secure / "model"}, Request{.url = other / "model", .authority = pem},
        Request{.url = secure / "model", .authority = "no certificate"}}) {
    const auto answer = ask(request);
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().kind, Trouble::Server) << answer.error().text;
  }
}

// Whatever it is waiting for.
TEST_F(Exchange, EndsAtOnceWhenItIsStopped) {
  for (const std::string& url : {server / "silent=3/model", std::string("https://slow.test/model"),
                                 std::string("file:///dev/zero")}) {
    const OperationBudget stopped;
    // Holds the moment of the stop, so the check measures only the time from there to the return.
    // An exchange that returned before the stop would find the clock's zero here and fail the
    // check as well.
    std::atomic<std::chrono::steady_clock::time_point> at;
    const std::jthread user([&] {
      std::this_thread::sleep_for(200ms);
      at = std::chrono::steady_clock::now();
      stopped.stop();
    });
    // Accepts everything and sets no limit, so the endless file can end only by the stop.
    const Receiver receiver{[](const Head&) { return Done(); },
                            [](base::ByteView) { return Done(); }};
    const Done done = exchange({.url = url}, stopped, receiver);
    EXPECT_LT(std::chrono::steady_clock::now() - at.load(), 1s) << url;
    ASSERT_FALSE(done) << url;
    EXPECT_EQ(done.error().kind, Trouble::Stopped) << url << ": " << done.error().text;
  }
  // A budget that runs out by itself is reported as an interruption with timed_out set, not as
  // Stopped, which is kept for the user's wish.
  const auto late = fetch({.url = server / "silent=3/model"}, 1000, OperationBudget::lasting(50ms));
  ASSERT_FALSE(late);
  EXPECT_EQ(late.error().kind, Trouble::Interrupted);
  EXPECT_TRUE(late.error().timed_out);
}

TEST(Head, TellsWhenToAskAgain) {
  using Fields = std::vector<std::string>;
  // Only one field made up of decimal digits counts, and it must fit into 32 bits: 4294967295 is
  // the largest. Two fields give no value even when they agree.
  const struct {
    Fields values;
    std::optional<std::uint32_t> seconds;
  } cases[] = {{{}, {}},
               {{"30"}, 30},
               {{"012"}, 12},
               {{"4294967295"}, 4294967295},
               {{"4294967296"}, {}},
               {{"+5"}, {}},
               {{""}, {}},
               {{"Fri, 01 Jan 2027 12:00:00 GMT"}, {}},
               {{"5", "5"}, {}}};
  for (const auto& [values, seconds] : cases) {
    Head head;
    for (const auto& value : values) head.fields.emplace_back("retry-after", value);
    EXPECT_EQ(head.retry_after_seconds(), seconds) << testing::PrintToString(values);
  }
}

TEST(Head, TellsWhetherACacheHasAnswered) {
  // One no-store in any Cache-Control field is enough, in either case of letters, but it must be a
  // whole directive. A value with bytes outside ASCII is not believed, and Age: 0 does no harm
  // while a further Age: 3 does.
  const struct {
    decltype(Head::fields) fields;
    bool uncached;
  } cases[] = {{{}, false},
               {{{"cache-control", "private, NO-STORE"}}, true},
               {{{"Cache-Control", "private"}, {"Cache-Control", "no-store"}}, true},
               {{{"Cache-Control", "no-store-at-all"}}, false},
               {{{"Cache-Control", "no-store, \xc3\xa4"}}, false},
               {{{"Cache-Control", "no-store"}, {"Age", "0"}}, true},
               {{{"Cache-Control", "no-store"}, {"Age", "0"}, {"Age", "3"}}, false}};
  for (const auto& [fields, uncached] : cases) {
    EXPECT_EQ(Head{.fields = fields}.is_uncached(), uncached) << testing::PrintToString(fields);
  }
}

TEST(Head, TellsTheServersTime) {
  const auto date = [](const char* text) { return Head{.fields = {{"Date", text}}}.date(); };
  EXPECT_EQ(date("Fri, 01 Jan 2027 12:00:00 GMT"), base::parse_rfc3339("2027-01-01T12:00:00Z"));
  EXPECT_EQ(date("tomorrow"), std::nullopt);
  EXPECT_EQ(Head().date(), std::nullopt);
}

}  // namespace
}  // namespace quillvox::network
