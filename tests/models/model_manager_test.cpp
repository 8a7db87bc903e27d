/*
 * Checks how the model manager makes one list out of a catalog, the user's own files, the files of
 * a pack and a hub cache, and how it finds, chooses and deletes the files behind that list. The
 * fixture lays out a temporary folder and hands its paths to a manager through places(). Tests
 * write files first and build the manager afterwards, because it looks at the disk when it is
 * constructed. The helpers ids() and model() build a new manager for each call, while tests of
 * changes over time keep one. The last tests deal with the catalog alone.
 */
#include "speech/models/model_manager.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/data_folders.h"
#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"
#include "support/gguf_file.h"
#include "support/temporary_folder.h"

namespace quillvox::models {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The entries differ in what the list makes of them. For plain, the file that quant names, Q8, is
// offered for download, and Q4 appears once it is on disk. Only better has measurements under
// results, shipped has no repository but is featured, and nowhere has no files and is absent from
// the expected lists.
constexpr char kCatalog[] = R"({"schema": 2, "models": [
  {"id": "plain", "name": "Plain", "description": "", "repository": "us/plain", "revision": "1",
   "languages": ["en-US", "zh-Hant", "zh"], "quant": "Q8", "role": "asr",
   "capabilities": {"streaming": false, "translate": false, "languageDetection": false},
   "files": {"Q8": {"filename": "plain-Q8.gguf", "size": 3145728, "sha256": ""},
             "Q4": {"filename": "plain-Q4.gguf", "size": 2097152, "sha256": ""}}},
  {"id": "better", "name": "Better", "description": "", "repository": "us/better", "revision": "1",
   "languages": ["en"], "quant": "Q8", "role": "asr",
   "capabilities": {"streaming": false, "translate": false, "languageDetection": false},
   "files": {"Q8": {"filename": "better.gguf", "size": 1, "sha256": ""}}},
  {"id": "shipped", "name": "Shipped", "description": "", "languages": ["en"], "quant": "Q8",
   "role": "asr", "featured": 1,
   "capabilities": {"streaming": false, "translate": false, "languageDetection": false},
   "files": {"Q8": {"filename": "shipped.gguf", "size": 1, "sha256": ""}}},
  {"id": "nowhere", "name": "", "description": "", "languages": ["no"], "quant": "Q8",
   "role": "asr", "files": {},
   "capabilities": {"streaming": false, "translate": false, "languageDetection": false}}],
 "results": {"better": {"accuracy": {"en": {"error": 3.99}},
                        "performance": {"accelerated": 25.28, "cpu": 13.955}}}})";

class ModelManagerTest : public testing::Test {
 protected:
  void put(const std::string& name) const { std::ofstream(models / name) << "x"; }
  // The callback captures this, so a manager made from these places must not outlive the fixture.
  // It answers the shipped path whether or not a test has written the file: ListsTheBestFirst sees
  // shipped without one.
  ModelManager::Places places() const {
    return {.folder = models, .hub = HubCache(folder / "hub"), .packs = [this] {
              return std::vector{shipped / "shipped.gguf"};
            }};
  }
  ModelManager manager() const { return ModelManager(places(), catalog); }
  std::vector<ModelInfo> listed() const { return manager().get_available_models(); }
  std::vector<std::string> ids() const {
    std::vector<std::string> all;
    for (const ModelInfo& model : listed()) all.push_back(model.id);
    return all;
  }
  ModelInfo model(const std::string& id) const {
    for (const ModelInfo& info : listed()) {
      if (info.id == id) return info;
    }
    // ADD_FAILURE fails the test without leaving it, so the empty ModelInfo lets the caller's
    // remaining checks run.
    ADD_FAILURE() << "no model " << id;
    return {};
  }

  // Stands before the paths that are built from it, as members are initialised in the order of
  // their declaration.
  test::TemporaryFolder folder;
  const std::filesystem::path models = folder / "models", shipped = folder / "shipped";
  const Catalog catalog = Catalog::parse(kCatalog).value();
  void SetUp() override {
    create_directory(models);
    create_directory(shipped);
  }
};

TEST_F(ModelManagerTest, ListsTheBestFirst) {
  put("own.gguf");
  EXPECT_THAT(ids(),
              ElementsAre("shipped", "us/better/better.gguf", "us/plain/plain-Q8.gguf", "own"));
  EXPECT_FLOAT_EQ(model("us/better/better.gguf").accuracy_score, 0.77f);
  EXPECT_FLOAT_EQ(model("us/better/better.gguf").speed_score, 0.96f);
  // The catalog gives en-US, zh-Hant and zh; the variant with a script folds into zh, which is
  // then listed once.
  EXPECT_THAT(model("us/plain/plain-Q8.gguf").supported_languages, ElementsAre("en-US", "zh"));
}

TEST_F(ModelManagerTest, FindsTheUsersFiles) {
  // Only the last two of these eight names are taken. The others are an unfinished download, a
  // hidden file, an extension in capitals, two other kinds of file and a name that is not valid
  // UTF-8.
  for (const char* name : {"model.gguf.partial", ".hidden.gguf", "Model.GGUF", "notes.txt",
                           "words.lm.bin", "bad\xFF.gguf", "my_model-v2.gguf", "plain-Q4.gguf"}) {
    put(name);
  }
  create_directory(models / "folder.gguf");
  // What the file says of itself goes before its file name: the name comes without its outer
  // spaces, and zh-Hans and zh become one zh.
  tests::GgufFile()
      .set("general.name", " Deutsch ")
      .set("general.languages", std::vector<std::string>{"de", "zh-Hans", "zh"})
      .save(models / "de.gguf");
  EXPECT_THAT(ids(), testing::UnorderedElementsAre("shipped", "us/better/better.gguf",
                                                   "us/plain/plain-Q8.gguf",
                                                   "us/plain/plain-Q4.gguf", "my_model-v2", "de"));
  EXPECT_EQ(model("my_model-v2").name, "My Model V2");
  EXPECT_EQ(model("de").name, "Deutsch");
  EXPECT_THAT(model("de").supported_languages, ElementsAre("de", "zh"));
  // The file name matches the catalog's Q4, so the file takes that entry's id and name. Its single
  // byte, against 2097152 in the catalog, does not keep it from counting as downloaded.
  EXPECT_EQ(model("us/plain/plain-Q4.gguf").name, "Plain (Q4)");
  EXPECT_TRUE(model("us/plain/plain-Q4.gguf").is_downloaded);
  EXPECT_FALSE(model("us/plain/plain-Q8.gguf").is_downloaded);
}

TEST_F(ModelManagerTest, AnswersTheFileToLoad) {
  std::ofstream(shipped / "shipped.gguf") << "x";
  put("own.gguf");
  put("half.gguf");
  // A .partial beside the finished name marks the download as unfinished, so half is known and yet
  // refused.
  put("half.gguf.partial");
  ModelManager manager(places(), catalog);
  EXPECT_EQ(manager.get_model_path("shipped"), shipped / "shipped.gguf");
  EXPECT_EQ(manager.get_model_path("own"), models / "own.gguf");
  EXPECT_EQ(manager.get_model_path("OWN").error(), "Model not found: OWN");
  EXPECT_EQ(manager.get_model_path("half").error(), "Model file is incomplete: half");
  EXPECT_EQ(manager.get_model_path("us/better/better.gguf").error(),
            "Model not available: us/better/better.gguf");
  // The manager still knows own from its construction, but checks the disk again when it is asked
  // for the path.
  std::filesystem::remove(models / "own.gguf");
  EXPECT_EQ(manager.get_model_path("own").error(), "Complete model file not found: own");
}

TEST_F(ModelManagerTest, ThePacksModelDictatesWithoutAChoice) {
  std::ofstream(shipped / "shipped.gguf") << "x";
  put("own.gguf");
  ModelManager manager(places(), catalog);
  EXPECT_EQ(manager.model_in_use(""), "shipped");
  EXPECT_EQ(manager.model_in_use("own"), "own");
  EXPECT_EQ(manager.model_in_use("us/better/better.gguf"), "shipped") << "it is on no disk";
}

TEST_F(ModelManagerTest, FollowsTheDisk) {
  int changes = 0;
  auto places = this->places();
  places.changed = [&] { ++changes; };
  ModelManager manager(places, catalog);
  EXPECT_FALSE(manager.rescan());
  put("own.gguf");
  EXPECT_TRUE(manager.rescan());
  EXPECT_EQ(manager.get_model_path("own"), models / "own.gguf");
  std::filesystem::remove(models / "own.gguf");
  // Asking for a file that has gone drops its entry without a rescan. That is the second change
  // counted below; the first was the rescan that found own.
  EXPECT_EQ(manager.get_model_path("own").error(), "Complete model file not found: own");
  EXPECT_FALSE(manager.get_model_info("own"));
  EXPECT_EQ(changes, 2);
}

TEST_F(ModelManagerTest, RemovesAModelWithItsParts) {
  std::ofstream(shipped / "shipped.gguf") << "x";
  // Both descriptions name the same tokens file, which must stay until its last user goes, and a
  // decoder outside the models folder, which must survive both removals.
  const auto describe = [&](const char* name, const char* encoder) {
    tests::GgufFile()
        .set("onnx.encoder", encoder)
        .set("onnx.tokens", "tokens.txt")
        .set("onnx.decoder", "../secret.txt")
        .save(models / name);
  };
  describe("one.gguf", "one.onnx");
  describe("other.gguf", "other.onnx");
  std::ofstream(folder / "secret.txt") << "not theirs";
  for (const char* part : {"one.onnx", "other.onnx", "tokens.txt"}) put(part);
  ModelManager manager(places(), catalog);
  EXPECT_FALSE(manager.remove("shipped")) << "it came with a pack";
  EXPECT_TRUE(manager.remove("one"));
  EXPECT_FALSE(exists(models / "one.gguf") || exists(models / "one.onnx"));
  EXPECT_TRUE(exists(models / "tokens.txt")) << "the other one needs it";
  EXPECT_TRUE(manager.remove("other"));
  EXPECT_TRUE(std::filesystem::is_empty(models));
  EXPECT_TRUE(exists(folder / "secret.txt"));

  // An unfinished download alone is enough for the retired model to count as removed. Its id
  // differs from its file name.
  put("giga-am-v3.int8.onnx.partial");
  EXPECT_TRUE(remove_retired_model(models, "gigaam-v3-e2e-ctc"));
  EXPECT_TRUE(std::filesystem::is_empty(models));
  EXPECT_FALSE(remove_retired_model(models, "own"));
}

// As the tools that share the cache leave it.
class HubTest : public ModelManagerTest {
 protected:
  // A model of one part, which is called the same in each snapshot.
  void add(const std::string& commit, const std::string& name, const std::string& part) const {
    const auto snapshot = repository / "snapshots" / commit;
    create_directories(snapshot);
    create_directories(repository / "blobs");
    // The model's blob is named after commit and file, so aaa and a.gguf give aaaa.gguf. The
    // part's blob has only the part's name, and snapshots that use the same part share it.
    tests::GgufFile().set("onnx.tokens", part).save(repository / "blobs" / (commit + name));
    std::ofstream(repository / "blobs" / part) << "x";
    create_symlink("../../blobs/" + commit + name, snapshot / name);
    // Taking the error code keeps this from throwing when the link exists already, as with two
    // models of one commit that share a part.
    std::error_code there;
    create_symlink("../../blobs/" + part, snapshot / part, there);
  }
  const std::filesystem::path repository = folder / "hub/models--us--speech";
};

TEST_F(HubTest, ListsTheSnapshotThatMainNames) {
  add("aaa", "a.gguf", "tokens.txt");
  add("bbb", "a.gguf", "tokens.txt");
  create_directory(repository / "refs");
  // Both snapshots hold a.gguf, so this reference has to decide between them. The newline must not
  // become part of the commit's name.
  std::ofstream(repository / "refs/main") << "bbb\n";
  tests::GgufFile()
      .set("general.architecture", "llama")
      .save(repository / "snapshots/bbb/chat.gguf");
  const auto found = model("us/speech/a.gguf");
  EXPECT_EQ(std::get<HuggingFaceSource>(found.source).revision, "bbb");
  EXPECT_EQ(manager().get_model_path(found.id), repository / "snapshots/bbb/a.gguf");
  EXPECT_THAT(ids(), testing::Not(testing::Contains("us/speech/chat.gguf")));
}

TEST_F(HubTest, ContentGoesWithItsLastUser) {
  add("aaa", "a.gguf", "tokens.txt");
  add("bbb", "b.gguf", "tokens.txt");
  ModelManager manager(places(), catalog);
  EXPECT_TRUE(manager.remove("us/speech/a.gguf"));
  // The link in bbb still leads to this blob. Deleting it together with a.gguf would leave b.gguf
  // without its tokens.
  EXPECT_TRUE(exists(repository / "blobs/tokens.txt"));
  EXPECT_TRUE(manager.get_model_path("us/speech/b.gguf"));
  EXPECT_FALSE(manager.get_model_info("us/speech/a.gguf"));
  EXPECT_TRUE(manager.remove("us/speech/b.gguf"));
  EXPECT_TRUE(std::filesystem::is_empty(repository / "blobs"));
}

TEST_F(HubTest, TellsWhereAModelWasLookedFor) {
  add("aaa", "a.gguf", "tokens.txt");
  ModelManager manager(places(), catalog);
  std::filesystem::remove_all(repository);
  EXPECT_EQ(manager.get_model_path("us/speech/a.gguf").error(),
            "Complete model file not found in HF cache or models dir: us/speech/a.gguf");
}

TEST(Catalog, RefusesOtherSchemas) {
  EXPECT_FALSE(Catalog::parse(R"({"schema": 3, "models": []})"));
}

TEST(Catalog, DescribesTheModelThatIsShipped) {
  const auto pack = base::executable_path().parent_path() / "../../bin/speech-pack/files/models";
  // Takes the first file of the first entry, so the shipped model has to stay at the head of the
  // built-in catalog. A changed model file needs its new size and digest there.
  const CatalogFile& described = Catalog::builtin().entries().front().files.front();
  const auto file = base::read_file(pack / described.filename, 1 << 20);
  ASSERT_TRUE(file);
  EXPECT_EQ(described.size, file->size());
  EXPECT_EQ(described.sha256, base::to_hex(base::sha256(*file)));
}

}  // namespace
}  // namespace quillvox::models
