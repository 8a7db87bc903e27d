/*
 * Builds speech packs from small source files in a temporary folder, opens them again and compares
 * the outcome, then feeds single faults to the index parser in memory. The fixture writes the
 * sources, build() turns them into a pack folder and a deployment file, and a SpeechPack opened on
 * both reports its check through view(). Because that check passes through a Checking phase, the
 * tests wait for its outcome before they judge it. The index test needs no folder: it signs
 * documents with a key pair of its own.
 */
#include "speech/pack/speech_pack.h"

#include <gtest/gtest.h>
#include <sodium.h>

#include <fstream>
#include <functional>

#include "base/encoding.h"
#include "speech/pack/pack_builder.h"
#include "support/temporary_folder.h"

namespace quillvox::pack {
namespace {

namespace fs = std::filesystem;

class PackTest : public testing::Test {
 protected:
  PackTest() {
    write("model/en.gguf", "description");
    write("model/acoustic/means", std::string(300'000, 'm'));
    write("model/LICENSE", "free");
    write("vad.onnx", "weights");
    write("vad.txt", "free as well");
  }

  // Names are relative to the temporary folder, so "speech-pack/..." reaches into a pack already
  // built. The stream is a temporary that closes at the end of the statement, so the content is in
  // the file before the next step reads it.
  void write(const std::string& name, const std::string& content) {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name, std::ios::binary) << content;
  }

  // ASSERT_TRUE leaves only this function. After a failed build the test is marked as failed, but
  // its caller still goes on.
  void build() {
    auto built = build_pack(sources, pack, deployment);
    ASSERT_TRUE(built) << built.error();
  }

  SpeechPack::Places places() { return {deployment, pack, "0.12.16"}; }

  // Starts at revision 0 and hands each revision it has seen back to wait_newer, so that a state
  // still in Checking is waited out instead of being read again and again.
  static PreparationView settled(SpeechPack& speech_pack) {
    for (std::uint64_t revision = 0;;) {
      auto seen = speech_pack.view().wait_newer(revision, {});
      if (seen->value.phase != PreparationPhase::Checking) return seen->value;
      revision = seen->revision;
    }
  }

  // Has to stay the first member: the paths below are made from it, and members are initialised in
  // the order of their declaration.
  test::TemporaryFolder folder;
  PackSources sources{folder / "model", folder / "vad.onnx", folder / "vad.txt", folder / "key"};
  fs::path pack = folder / "speech-pack";
  fs::path deployment = folder / "deployment.json";
};

// The files are used from inside the pack folder: model/en.gguf becomes files/models/en.gguf, and
// vad.onnx lands beside it. A first build has revision 1.
TEST_F(PackTest, IsReadyWhereItLies) {
  build();
  SpeechPack speech_pack(places());
  PreparationView view = settled(speech_pack);
  EXPECT_EQ(view.phase, PreparationPhase::Ready);
  EXPECT_EQ(view.manifest_revision->value, 1u);
  auto ready = speech_pack.ready();
  ASSERT_TRUE(ready);
  EXPECT_EQ((*ready)->asr_path(), pack / "files/models/en.gguf");
  EXPECT_EQ((*ready)->vad_path(), pack / "files/models/vad.onnx");
}

TEST_F(PackTest, NoticesAnyChangeSinceTheCheck) {
  // The first change swaps only d for D. Both texts have 11 bytes, so a comparison of sizes could
  // not notice it.
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"content of the same size",
       [&] { write("speech-pack/files/models/en.gguf", "Description"); }},
      {"a further file", [&] { write("speech-pack/files/models/acoustic/extra", ""); }},
      {"a missing file", [&] { fs::remove(pack / "files/models/acoustic/means"); }},
  };
  for (auto& [name, change] : changes) {
    // Each round builds into an empty place, so that the extra or missing file of the round before
    // has no part in the result.
    fs::remove_all(pack);
    build();
    SpeechPack speech_pack(places());
    ASSERT_EQ(settled(speech_pack).phase, PreparationPhase::Ready);
    // Taken before the change. Read after it, this could already be the revision of the failure,
    // and the loop below would wait for a state that never comes.
    auto revision = speech_pack.view().get().revision;
    change();
    EXPECT_FALSE(speech_pack.ready()) << name;
    // It is checked again by itself, and says what is wrong.
    PreparationView view;
    do {
      auto seen = speech_pack.view().wait_newer(revision, {});
      revision = seen->revision;
      view = seen->value;
    } while (view.phase == PreparationPhase::Checking);
    EXPECT_EQ(view.phase, PreparationPhase::Failed) << name;
    EXPECT_TRUE(view.can_retry);
  }
}

TEST_F(PackTest, BuilderRaisesTheRevisionOnlyForNewContent) {
  build();
  // A build from the same sources must leave index.json alone, which the unchanged time of writing
  // shows.
  auto written = fs::last_write_time(pack / "index.json");
  build();
  EXPECT_EQ(fs::last_write_time(pack / "index.json"), written);
  write("model/en.gguf", "better description");
  build();
  SpeechPack speech_pack(places());
  // Three builds ran, but only the first and the third had new content, so the revision is 2 and
  // not 3.
  EXPECT_EQ(settled(speech_pack).manifest_revision->value, 2u);
}

TEST_F(PackTest, StaysWhenTheNewModelIsOfNoUseOrComesWithABuild) {
  build();
  write("model/en.gguf", "another description");
  PackSources useless = sources;
  // The callback is given the new model, 19 bytes long, not the 11 bytes of the one in the pack.
  // Its refusal ends the build, and its text comes back unchanged as the error.
  useless.try_model = [](const fs::path& model) -> std::expected<void, std::string> {
    EXPECT_EQ(fs::file_size(model), std::string("another description").size());
    return std::unexpected("it is damaged");
  };
  EXPECT_EQ(build_pack(useless, pack, deployment).error(), "it is damaged");
  // With another key and keep_others set, the build reports success and still leaves the pack as
  // it was: the revision stays 1 although the model text differs.
  PackSources of_a_build = sources;
  of_a_build.signing_key = folder / "other key";
  of_a_build.keep_others = true;
  EXPECT_TRUE(build_pack(of_a_build, pack, deployment));
  SpeechPack speech_pack(places());
  EXPECT_EQ(settled(speech_pack).manifest_revision->value, 1u);
}

TEST_F(PackTest, SaysWhyThereIsNone) {
  {
    // Nothing has been built, so there is no deployment file either. The block ends the life of
    // this SpeechPack before build() writes to the same places.
    SpeechPack speech_pack(places());
    PreparationView view = settled(speech_pack);
    EXPECT_EQ(view.error_code, "pack_unprovisioned");
    EXPECT_FALSE(view.can_retry);
    EXPECT_EQ(speech_pack.ready().error(), PreparationError::Unprovisioned);
  }
  build();
  // The deployment file is still there, so the pack counts as expected but incomplete, not as
  // unprovisioned.
  fs::remove(pack / "index.json");
  {
    SpeechPack speech_pack(places());
    EXPECT_EQ(settled(speech_pack).error_code, "pack_incomplete");
  }
  auto misspelt = *records::parse(base::as_text(*base::read_file(deployment, 1 << 16)));
  // One unknown key among the roles spoils the whole deployment file. The index is still missing
  // from the step before, yet the error is not "pack_incomplete": the deployment file is judged
  // first.
  misspelt.find("product-pack")->find("roles")->set("editorModell", {});
  EXPECT_TRUE(base::replace_file(deployment, base::as_bytes(records::to_json(misspelt))));
  SpeechPack speech_pack(places());
  EXPECT_EQ(settled(speech_pack).error_code, "pack_unprovisioned");
}

// One valid index, changed in one place a row.
TEST(PackIndex, RefusesEachFault) {
  base::Bytes open(crypto_sign_PUBLICKEYBYTES), secret(crypto_sign_SECRETKEYBYTES);
  crypto_sign_keypair(open.data(), secret.data());
  struct Document {
    Pack pack;
    Publisher publisher;
    std::string text;  // after signing
  };
  // Only the form matters, 64 lower-case hex digits: the parser gets the index text and no files
  // to compare it with.
  const std::string digest(64, 'a');
  Document valid;
  // The total is 5 + 7 + 1 = 13, blob ids differ, and each file names the notice as its licence,
  // the notice itself included. A row that breaks one of these should be refused for that alone.
  valid.pack = {.pack_id = "p",
                .revision = 3,
                .min_app_version = "0.12.16",
                .files = {{"licenses/NOTICE.TXT", 5, digest, "licenses/NOTICE.TXT", "n"},
                          {"models/a.bin", 7, digest, "licenses/NOTICE.TXT", "a"},
                          {"models/v", 1, digest, "licenses/NOTICE.TXT", "v"}},
                .total_bytes = 13};
  valid.publisher = {.distribution_origins = {},
                     .kid = "k",
                     .pack_id = "p",
                     .public_key = base::to_base64url(open),
                     .roles = {}};
  valid.publisher.roles.asr = "models/a.bin";
  valid.publisher.roles.vad = "models/v";
  valid.publisher.roles.model_id = "m";

  constexpr auto kIntegrity = PreparationError::Integrity,
                 kUnprovisioned = PreparationError::Unprovisioned;
  // Has to run after a change to the pack, or the document would be refused for its signature and
  // not for the fault under test.
  auto sign = [&](Document& d) { d.text = sign_pack_index(d.pack, "k", secret); };
  // The version given here equals min_app_version, the lowest that may pass. The row with 0.12.17
  // asks for one step more.
  auto parse = [](const Document& d) {
    return parse_pack_index(base::as_bytes(d.text), d.publisher, "0.12.16");
  };
  // Size 0 keeps the total at 13 and blob id "x" is not yet taken, so the path is the only fault
  // of the added file.
  auto add = [&](Pack& pack, const std::string& path) {
    pack.files.push_back({path, 0, digest, "licenses/NOTICE.TXT", "x"});
  };

  // The unchanged document has to pass first. Otherwise the rows below could be refused for a
  // reason they all share.
  Document as_it_is = valid;
  sign(as_it_is);
  ASSERT_TRUE(parse(as_it_is));
  EXPECT_EQ((*parse(as_it_is))->pack.revision, 3u);

  struct Case {
    const char* name;
    std::function<void(Document&)> change;
    // Rows name an error only where it differs. Roles that contradict each other within the
    // publisher give Unprovisioned; a role for a file that the pack lacks gives Integrity.
    PreparationError failure = kIntegrity;
  };
  // Case counts in two ways. "Models/a.bin" clashes with "models/a.bin" as the same path, but a
  // licence named "licenses/notice.txt" does not find NOTICE.TXT.
  const Case before_signing[] = {
      {"version", [](auto& d) { d.pack.v = 2; }},
      {"platform", [](auto& d) { d.pack.platform = "Linux-x64"; }},
      {"another pack", [](auto& d) { d.pack.pack_id = "q"; }},
      {"a newer program", [](auto& d) { d.pack.min_app_version = "0.12.17"; }},
      {"no version", [](auto& d) { d.pack.min_app_version = "0.12"; }},
      {"total", [](auto& d) { d.pack.total_bytes = 12; }},
      {"overflow", [](auto& d) { d.pack.files[1].size = -1; }},
      {"no notices",
       [](auto& d) { d.pack.files[0].path = d.pack.files[0].license_path = "licenses/other"; }},
      {"licence elsewhere", [](auto& d) { d.pack.files[1].license_path = "models/a.bin"; }},
      {"licence in other case",
       [](auto& d) { d.pack.files[1].license_path = "licenses/notice.txt"; }},
      {"upper-case digest", [](auto& d) { d.pack.files[1].sha256[0] = 'A'; }},
      {"same blob", [](auto& d) { d.pack.files[1].blob_id = "n"; }},
      {"same path", [&](auto& d) { add(d.pack, "Models/a.bin"); }},
      {"file as folder", [&](auto& d) { add(d.pack, "models/a.bin/b"); }},
      {"folder as file", [&](auto& d) { add(d.pack, "models"); }},
      {"way out", [&](auto& d) { add(d.pack, "../x"); }},
      {"absolute", [&](auto& d) { add(d.pack, "/x"); }},
      {"hidden", [&](auto& d) { add(d.pack, "a/.x"); }},
      {"device", [&](auto& d) { add(d.pack, "a/Lpt1.txt"); }},
      {"no model", [](auto& d) { d.publisher.roles.asr = "models/b.bin"; }},
      {"two roles for one file", [](auto& d) { d.publisher.roles.vad = "Models/A.bin"; },
       kUnprovisioned},
      {"half an editor", [](auto& d) { d.publisher.roles.editor_model = "models/e"; },
       kUnprovisioned},
  };
  for (const Case& row : before_signing) {
    Document document = valid;
    row.change(document);
    sign(document);
    auto index = parse(document);
    ASSERT_FALSE(index) << row.name;
    EXPECT_EQ(index.error(), row.failure) << row.name;
  }

  // Here the text or the publisher changes once the signature is made. The last row adds
  // kIndexLimit spaces, which puts the text over the limit whatever its own length.
  const Case after_signing[] = {
      {"another key", [](auto& d) { d.publisher.public_key[0] ^= 1; }},
      {"another key's name", [](auto& d) { d.publisher.kid = "l"; }},
      {"changed payload", [](auto& d) { d.text[d.text.find("payload") + 20] ^= 1; }},
      {"padding", [](auto& d) { d.text.insert(d.text.size() - 2, "=="); }},
      {"further key", [](auto& d) { d.text.insert(1, "\"x\":1,"); }},
      {"text after the end", [](auto& d) { d.text += "x"; }},
      {"too long", [](auto& d) { d.text += std::string(kIndexLimit, ' '); }},
  };
  for (const Case& row : after_signing) {
    // Starts from the signed document and does not sign again, so the signature still belongs to
    // the unchanged payload.
    Document document = as_it_is;
    row.change(document);
    EXPECT_FALSE(parse(document)) << row.name;
  }
}

}  // namespace
}  // namespace quillvox::pack
