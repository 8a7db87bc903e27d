/*
 * Downloads a small model from a local file server that plays the hub and a mirror, and misbehaves
 * as a part of the address tells it. The fixture writes the served files, and downloads() builds a
 * catalogue from them, with a new manager and the downloader under test. requests() then reads
 * from the server what was really asked for, which shows whether a file was resumed, repeated or
 * fetched once.
 */
#include "speech/fetching/model_downloads.h"

#include <gmock/gmock.h>

#include <fstream>
#include <future>
#include <latch>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"
#include "support/eventually.h"
#include "support/file_server.h"
#include "support/gguf_file.h"
#include "support/temporary_folder.h"
#include "system/network/network.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// The repository followed by the name of the file in it, not the short id that the catalogue
// gives.
constexpr char kId[] = "us/small/small.gguf";

// A hub with one model, and a mirror of it.
class ModelDownloadsTest : public testing::Test {
 protected:
  ModelDownloadsTest() {
    create_directories(hub_folder);
    create_directories(folder / "served/mirror/us/small/main");
    describe("encoder.onnx");
    std::ofstream(hub_folder / "encoder.onnx") << std::string(300'000, 'e');
    std::ofstream(hub_folder / "tokens.txt") << "a b c";
  }

  // Writes the model file, whose metadata names the other files that belong to it. A test can pass
  // another encoder to see what happens with a bad name.
  void describe(const std::string& encoder) const {
    tests::GgufFile()
        .set("general.architecture", "whisper")
        .set("onnx.encoder", encoder)
        .set("onnx.tokens", "tokens.txt")
        .save(hub_folder / "small.gguf");
  }

  // `fault` as the server takes it. The catalogue names the files whose digests it knows.
  ModelDownloads downloads(const std::string& fault, models::Hub hub = {}) {
    // The sizes and digests are taken from the files as they are now, so a test has to change
    // files, knows_digests or time_scale before it calls this. The extension is the key:
    // tokens.txt becomes ".txt" with size 5.
    std::string files;
    for (const auto& entry : fs::directory_iterator(hub_folder)) {
      const auto content = *base::read_file(entry.path(), 1 << 20);
      files += (files.empty() ? "" : ",") + ("\"" + entry.path().extension().string()) +
               R"(": {"filename": ")" + entry.path().filename().string() + R"(", "size": )" +
               std::to_string(content.size()) + R"(, "sha256": ")" +
               (knows_digests ? base::to_hex(base::sha256(content)) : "") + "\"}";
    }
    hub.catalog = *models::Catalog::parse(R"({"schema": 2, "models": [
      {"id": "small", "name": "Small", "description": "", "repository": "us/small",
       "revision": "main", "languages": ["en"], "quant": ".gguf", "role": "asr",
       "capabilities": {"streaming": false, "translate": false, "languageDetection": false},
       "files": {)" + files + "}}]}");
    // The fault is a part of the path, so the hub can fail while a mirror on the same server
    // works.
    hub.address = server / fault + "/hub";
    // Replaces the manager of an earlier call, but over the same folders, so models that were
    // already fetched are still found.
    manager.emplace(models::ModelManager::Places{.folder = folder / "models",
                                                 .hub = models::HubCache(folder / "cache")},
                    hub.catalog);
    return ModelDownloads({.models = *manager,
                           .hub = hub,
                           .progress =
                               [this](const DownloadProgress& progress) {
                                 // fetch() may run in another thread while a test reads the last
                                 // progress.
                                 std::lock_guard lock(mutex);
                                 last = progress;
                               },
                           .time_scale = time_scale});
  }
  bool is_listed() { return manager->get_model_info(kId)->is_downloaded; }
  // Those of this file, since the last look.
  std::vector<std::string> requests(const std::string& file) {
    // Every call moves the mark past all lines, also those of other files. After 10 lines seen and
    // 4 new ones, only these 4 are searched; requests("") thus serves to forget what came before.
    const auto answer = network::fetch({.url = server / "requests"}, 1 << 20, {});
    std::istringstream lines(std::string(base::as_text(answer.value().body)));
    std::vector<std::string> found;
    std::size_t number = 0;
    for (std::string line; std::getline(lines, line); ++number) {
      if (number >= seen && line.contains("/" + file)) found.push_back(line);
    }
    seen = number;
    return found;
  }

  test::TemporaryFolder folder;
  const fs::path hub_folder = folder / "served/hub/us/small/resolve/main";
  test::FileServer server{folder / "served"};
  bool knows_digests = false;
  double time_scale = 0.005;
  std::optional<models::ModelManager> manager;
  std::mutex mutex;
  DownloadProgress last;
  std::size_t seen = 0;
};

TEST_F(ModelDownloadsTest, BringAModelWithItsParts) {
  auto some = downloads("rate=1000000");
  EXPECT_FALSE(is_listed());
  // Two callers want the same model. Both are told of success, but the server's list shows that
  // the content was sent once.
  auto first = std::async([&] { return some.fetch(kId); });
  auto second = std::async([&] { return some.fetch(kId); });
  EXPECT_TRUE(tests::eventually([&] { return manager->get_model_info(kId)->is_downloading; }));
  EXPECT_EQ(first.get(), true);
  EXPECT_EQ(second.get(), true);
  EXPECT_EQ(requests("encoder.onnx").size(), 2) << "a question, and the content, once";
  EXPECT_TRUE(is_listed());
  EXPECT_FALSE(manager->get_model_info(kId)->is_downloading);
  EXPECT_EQ(last.downloaded, last.total);
  EXPECT_GT(last.total, 300'000);

  const auto file = manager->get_model_path(kId).value();
  EXPECT_EQ(fs::file_size(file.parent_path() / "encoder.onnx"), 300'000);
  EXPECT_EQ(file.parent_path().filename(), "c0ffee");
  EXPECT_TRUE(fs::is_symlink(file));
  EXPECT_TRUE(manager->remove(kId));
  // The model's file is only a link into the blobs, so removing the model has to delete the
  // contents behind the links too.
  EXPECT_TRUE(fs::is_empty(folder / "cache/models--us--small/blobs"));
}

TEST_F(ModelDownloadsTest, GoOnWhereTheyStopped) {
  // The connection ends after every 100000 bytes. The 300000 of the encoder therefore take three
  // requests, each starting where the last one stopped, after a question for a single byte.
  EXPECT_EQ(downloads("cut=100000").fetch(kId), true);
  EXPECT_THAT(requests("encoder.onnx"),
              testing::ElementsAre(HasSubstr("bytes=0-0"), HasSubstr("encoder.onnx"),
                                   HasSubstr("bytes=100000-"), HasSubstr("bytes=200000-")));
}

TEST_F(ModelDownloadsTest, CanBeStoppedAndTakenUpAgain) {
  time_scale = 1;
  auto some = downloads("rate=200000");
  auto end = std::async([&] { return some.fetch(kId); });
  ASSERT_TRUE(tests::eventually([&] {
    std::lock_guard lock(mutex);
    return last.downloaded > 100'000;
  }));
  // The download has ended by the time stop() returns, so the manager no longer shows it as
  // running.
  EXPECT_TRUE(some.stop(kId));
  EXPECT_FALSE(manager->get_model_info(kId)->is_downloading);
  EXPECT_FALSE(some.stop(kId)) << "whoever asks for it now would only hear of the old end";
  // False means stopped, which is neither success nor an error.
  EXPECT_EQ(end.get(), false);
  EXPECT_FALSE(is_listed());
  // Drops the requests of the stopped download, so that the count below covers the second fetch
  // alone.
  requests("");
  EXPECT_EQ(some.fetch(kId), true);
  EXPECT_EQ(requests("encoder.onnx").size(), 2);
}

TEST_F(ModelDownloadsTest, WrongContentIsNeverSeen) {
  const auto refused = downloads("wrong=9").fetch(kId);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error(),
            "Hugging Face download failed after 4 attempt(s): the file is corrupt");
  EXPECT_FALSE(is_listed());

  // A model's metadata comes from the download, so a name that leads out of the model's folder
  // must be refused. The file has to be rewritten before downloads() measures it.
  describe("../../../settings_store.json");
  EXPECT_THAT(downloads("").fetch(kId).error(), HasSubstr("outside its folder"));
}

TEST_F(ModelDownloadsTest, TurnToAMirror) {
  knows_digests = true;
  const auto mirror = folder / "served/mirror/us/small/main";
  fs::copy(hub_folder, mirror, fs::copy_options::recursive);
  // The first mirror answers 404, so success means that the second was tried as well.
  const models::Hub mirrored{.mirrors = {server / "status=404/mirror", server / "mirror"}};
  EXPECT_EQ(downloads("status=500", mirrored).fetch(kId), true);
  EXPECT_TRUE(is_listed());
  // The hub is asked four times in all before the mirrors get their turn.
  EXPECT_EQ(requests("hub/us/small").size(), 4);

  // Without this the model would still be there, and the next fetch would have nothing to
  // download.
  EXPECT_TRUE(manager->remove(kId));
  // The hub accepts the request and stays silent. The 60 s without progress are 0.3 s in this
  // test, but the message names the unscaled time.
  const auto failed = downloads("silent=1", {.mirrors = {server / "nowhere"}}).fetch(kId);
  EXPECT_EQ(failed.error(),
            "Download failed from Hugging Face (Hugging Face download failed after 2 attempt(s): "
            "transfer stalled: no progress for 60s) and 1 mirror(s)");
}

TEST_F(ModelDownloadsTest, WithoutAHubNobodyIsAsked) {
  // Called for the manager it sets up, which knows the model from the catalogue; the downloader
  // itself isn't used.
  auto none = downloads("");
  // Without an address or mirrors, a known model and an unknown one must still give different
  // errors, and the server must see no request.
  ModelDownloads nowhere({.models = *manager, .hub = {}});
  EXPECT_EQ(nowhere.fetch(kId).error(), "No download source for model");
  EXPECT_EQ(nowhere.fetch("other").error(), "Model not found: other");
  EXPECT_TRUE(requests("").empty());
}

}  // namespace
}  // namespace quillvox::fetching
