/*
 * Runs downloads against a local file server that misbehaves as the start of the path tells it to,
 * and checks the result, the reported progress and what is left in the partial file. That file is
 * both the target and the memory between tries: a test puts a beginning there with leave() or by
 * an earlier run, and the next run goes on from it. The size and digest that wanted() fills in
 * decide whether the outcome is accepted. The last test feeds the rate meter with made-up times.
 */
#include "system/network/download.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "base/digest.h"
#include "base/encoding.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"

namespace quillvox::network {
namespace {

using namespace std::chrono_literals;
using base::OperationBudget;

std::string content_of(const std::filesystem::path& file) {
  std::ifstream stream(file, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

class Downloads : public testing::Test {
 protected:
  Downloads() {
    // Counting upwards makes the text differ from place to place, so a piece that is lost, doubled
    // or shifted shows in a comparison. The loop ends after 51851, at 300,002 bytes.
    for (int i = 0; model.size() < 300'000; ++i) model += std::to_string(i) + " ";
    std::ofstream(folder / "model") << model;
    std::ofstream(folder / "empty");
  }

  Download wanted(const std::string& path) const {
    // Size and digest are those of the model whatever the path, so a server that sends something
    // else has to be found out. The short silence keeps the tests of a stalled server quick.
    return {.from = {.url = server / path, .silence = path.contains("silent") ? 300ms : 60s},
            .partial = folder / "partial",
            .size = model.size(),
            .sha256 = base::to_hex(base::sha256(base::as_bytes(model)))};
  }
  Done run(const Download& download) {
    return network::download(download, budget, [&](std::uint64_t present, auto total) {
      progress.emplace_back(present, total);
    });
  }
  void leave(std::string_view content) { std::ofstream(folder / "partial") << content; }
  std::string present() const { return content_of(folder / "partial"); }

  std::string model;
  const test::TemporaryFolder folder;
  const test::FileServer server{folder.path()};
  const OperationBudget budget = OperationBudget::lasting(60s);
  std::vector<std::pair<std::uint64_t, std::optional<std::uint64_t>>> progress;
};

TEST_F(Downloads, GoOnWhereTheyStopped) {
  // Each round adds 100,000 bytes: the first answer breaks off there, and the second begins at
  // 100,000 and then stalls until the 300 ms of silence are over. Both leave what they got,
  // 200,000 bytes in all.
  for (const std::string fault : {"cut=100000/", "silent=100000/"}) {
    const Done cut = run(wanted(fault + "model"));
    ASSERT_FALSE(cut);
    EXPECT_EQ(cut.error().kind, Trouble::Interrupted) << cut.error().text;
  }
  EXPECT_EQ(present(), model.substr(0, 200'000));
  struct stat facts;
  stat((folder / "partial").c_str(), &facts);
  EXPECT_EQ(facts.st_mode & 0777, 0600u);

  progress.clear();
  const Done done = run(wanted("model"));
  EXPECT_TRUE(done) << done.error().text;
  EXPECT_EQ(present(), model);
  EXPECT_EQ(progress.front(), std::pair(200'000ul, std::optional(model.size())));
  EXPECT_EQ(progress.back(), std::pair(model.size(), std::optional(model.size())));

  // The first request names no range because nothing was there yet; the later ones begin at the
  // size of the partial file.
  const std::string asked =
      "GET /cut=100000/model\nGET /silent=100000/model bytes=100000-\n"
      "GET /model bytes=200000-";
  EXPECT_TRUE(run(wanted("model")));  // it is there: nobody is asked
  const auto requests = fetch({.url = server / "requests"}, 1000, budget);
  EXPECT_EQ(base::as_text(requests->body), asked);
}

// What a server does to somebody who has the first 100,000 bytes.
TEST_F(Downloads, NeverMixUpWhatTheyGet) {
  const std::string some = model.substr(0, 100'000), other(100'000, 'x');
  // How much the caller knows beforehand: size and digest, the digest alone, or neither. Failure
  // messages print it as 0, 1 or 2.
  enum Known { All, Digest, Nothing };
  const struct {
    std::string path;
    std::string present;
    Known known;
    std::optional<Trouble> trouble;  // none: the model is there
    std::size_t left = 0;            // for the next try
  } cases[] = {
      {"model", some, All, {}},
      {"model", some, Nothing, {}},
      {"model", model, Digest, {}},
      {"no-range/model", some, All, {}},
      {"no-length/model", some, All, {}},
      {"no-length/model", some, Digest, {}},
      {"chunked/model", some, Nothing, {}},
      {"redirect/model", some, All, {}},
      {"model", model + "more", All, {}},
      // What came is of no use.
      {"model", other, All, Trouble::Content},
      {"model", model.substr(1), Digest, Trouble::Content},
      {"wrong=200000/model", some, All, Trouble::Content},
      {"more,no-length/model", some, All, Trouble::Content},
      {"other-range/model", some, All, Trouble::Content},
      {"empty", some, All, Trouble::Content},
      {"chunked,no-range/empty", some, All, Trouble::Content},
      // What is there stays.
      {"more/model", some, All, Trouble::Content, 100'000},
      {"no-range/empty", some, All, Trouble::Content, 100'000},
      {"no-length,cut=50000/model", some, All, Trouble::Interrupted, 150'000},
      {"no-length,cut=50000/model", some, Nothing, Trouble::Interrupted, 150'000},
      {"status=503/model", some, All, Trouble::Server, 100'000},
      {"length=1000000000000000/model", some, Digest, Trouble::NoSpace, 100'000},
  };
  for (const auto& [path, before, known, trouble, left] : cases) {
    leave(before);
    Download download = wanted(path);
    download.from.redirects = true;
    // Nothing passes both conditions and so loses the size here and the digest below.
    if (known != All) download.size.reset();
    if (known == Nothing) download.sha256.reset();
    const Done done = run(download);
    EXPECT_EQ(done ? std::nullopt : std::optional(done.error().kind), trouble)
        << path << ", " << known << ": " << (done ? "" : done.error().text);
    // After a failure the file holds the first left bytes of the model. With 100,000 there and
    // cut=50000 that is 150,000, and with the default of 0 the file has been emptied.
    EXPECT_EQ(present(), trouble ? model.substr(0, left) : model) << path << ", " << known;
  }
}

TEST_F(Downloads, ComeFromFoldersAsWell) {
  Download download = wanted("");
  // Once from the start and once going on from a beginning, as a file URL has to support both.
  for (const std::string& before : {std::string(), model.substr(0, 100'000)}) {
    leave(before);
    download.from.url = "file://" + (folder / "model").string();
    const Done done = run(download);
    EXPECT_TRUE(done) << done.error().text;
    EXPECT_EQ(present(), model);
    // One that has become shorter.
    leave(before);
    download.from.url = "file://" + (folder / "empty").string();
    const Done shorter = run(download);
    ASSERT_FALSE(shorter);
    EXPECT_EQ(shorter.error().kind, Trouble::Content) << shorter.error().text;
    EXPECT_EQ(present(), "");
  }
}

TEST_F(Downloads, StopAndTellHowFarTheyAre) {
  const auto begun = std::chrono::steady_clock::now();
  const Done done =
      network::download(wanted("rate=300000/model"), budget, [&](std::uint64_t now, auto) {
        progress.emplace_back(now, 0);
        if (now > 200'000) budget.stop();
      });
  ASSERT_FALSE(done);
  EXPECT_EQ(done.error().kind, Trouble::Stopped);
  // The last report and the file must agree to the byte: nothing may be written after the stop
  // that was not reported.
  EXPECT_EQ(present(), model.substr(0, progress.back().first));
  // Ten times a second at most, after the first one.
  EXPECT_LE(progress.size(), 1 + (std::chrono::steady_clock::now() - begun) / 100ms);
}

TEST(RateMeter, TellsTheRateOfTheLastSeconds) {
  const base::MonotonicTime start{};
  RateMeter meter(1000);
  EXPECT_EQ(meter.record(1000, start), std::nullopt);
  EXPECT_EQ(meter.record(2000, start + 1s), std::nullopt);
  EXPECT_EQ(meter.record(2500, start + 1900ms), std::nullopt);
  // The last second brought 4000 - 2000 bytes. An average since the start, (4000 - 1000) / 2,
  // would give 1500.
  EXPECT_EQ(meter.record(4000, start + 2s), 2000);
  // After these slow seconds the fast beginning must no longer count: the rate is 100, where the
  // average since the start would be about 243.
  for (int i = 3; i <= 20; ++i) meter.record(4000 + 100 * i, start + 1s * i);
  EXPECT_EQ(meter.record(6100, start + 21s), 100);
  EXPECT_EQ(meter.record(6100, start + 31s), 0);  // nothing has come for long
  EXPECT_EQ(meter.record(10, start + 32s), 0);    // it has begun anew
}

}  // namespace
}  // namespace quillvox::network
