/*
 * Builds small packs in a temporary folder and checks when the revision rises, what survives a
 * failed build and how a user's own pack is kept apart from the program's. The fixture writes the
 * model, the licences and the voice detector's files, build() turns them into a pack at place, and
 * revision() reads back what is installed. The signing key tells whose pack it is, so the last
 * test switches between two keys.
 */
#include "speech/pack/pack_builder.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files.h"
#include "support/temporary_folder.h"

namespace quillvox::pack {
namespace {

namespace fs = std::filesystem;

class Builder : public testing::Test {
 protected:
  Builder() {
    write("model/en.gguf", "description");
    write("model/acoustic/means", "means");
    write("model/LICENSE", "free");
    write("vad.onnx", "weights");
    write("vad.txt", "free as well");
  }

  void write(const std::string& name, const std::string& content) {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name, std::ios::binary) << content;
  }
  std::expected<void, std::string> build() {
    return build_pack(sources, place.shipped, place.deployment);
  }
  // Revisions begin at 1, so 0 can stand for no pack at all.
  std::uint64_t revision(const Place& of) const {
    const auto versions = versions_of(of, "0.12.16");
    return versions.empty() ? 0 : versions.front().index->pack.revision;
  }

  const test::TemporaryFolder folder;
  const Place place = program_place(folder / "program", folder / "data");
  const Place own = own_place(folder / "data");
  PackSources sources{folder / "model", folder / "vad.onnx", folder / "vad.txt", folder / "key"};
};

TEST_F(Builder, RaisesTheRevisionOnlyForNewContent) {
  ASSERT_TRUE(build());
  const auto written = fs::last_write_time(place.shipped / "index.json");
  ASSERT_TRUE(build());
  EXPECT_EQ(fs::last_write_time(place.shipped / "index.json"), written);
  write("model/en.gguf", "better description");
  ASSERT_TRUE(build());
  EXPECT_EQ(revision(place), 2u);
  // An index alone is no pack.
  fs::remove_all(place.shipped / "files");
  // The content equals that of the index, so comparing the two is not enough: the build also has
  // to notice that the files are gone.
  ASSERT_TRUE(build());
  EXPECT_TRUE(is_complete(versions_of(place, "0.12.16").at(0)));
}

TEST_F(Builder, LeavesTheOldPackWhenTheNewModelIsOfNoUse) {
  ASSERT_TRUE(build());
  write("model/en.gguf", "another description");
  // Called with the new model before the old pack is replaced; its error comes back from build()
  // unchanged.
  sources.try_model = [](const fs::path& model) -> std::expected<void, std::string> {
    EXPECT_EQ(fs::file_size(model), std::string("another description").size());
    return std::unexpected("it is damaged");
  };
  EXPECT_EQ(build().error(), "it is damaged");
  EXPECT_EQ(revision(place), 1u);
}

TEST_F(Builder, MovesWhatTheUserHadBesideTheProgramToTheirOwnPlace) {
  ASSERT_TRUE(build());
  keep_users_pack(place, own, folder / "key");  // it is the build's own
  EXPECT_EQ(revision(own), 0u);
  write("model/en.gguf", "the program's");
  sources.signing_key = folder / "key of the build";
  // Built elsewhere so that the second key comes into use while the pack at place keeps the first
  // one. To the next call that pack is then a stranger's, and so the user's.
  ASSERT_TRUE(build_pack(sources, folder / "elsewhere", folder / "elsewhere.json"));
  keep_users_pack(place, own, sources.signing_key);
  EXPECT_EQ(revision(own), 1u);
  ASSERT_TRUE(build());
  // The pack at place now bears the second key and would count as the user's again, but the one
  // they have must not be overwritten. Its model still reads as the first build wrote it.
  keep_users_pack(place, own, folder / "key");  // they have one already
  const auto used = version_in_use({own, place}, "0.12.16");
  EXPECT_EQ(base::as_text(*base::read_file(used->folder / "files/models/en.gguf", 99)),
            "description");
  fs::remove_all(own.deployment.parent_path());
  EXPECT_EQ(version_in_use({own, place}, "0.12.16")->folder, place.shipped);
}

}  // namespace
}  // namespace quillvox::pack
