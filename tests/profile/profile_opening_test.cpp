/*
 * Exercises opening a profile folder: what survives a reopen, which files are refused, and what a
 * replaced, copied or wrongly keyed profile still answers. The tests work on real files in a
 * temporary folder, and some compare the file's bytes before and after to show that a refusal
 * wrote nothing. Opening and unsealing are separate steps: a profile from elsewhere still opens,
 * and it is the calls on the store that fail.
 */
#include <fstream>
#include <iterator>

#include "dictation_rows.h"
#include "profile_fixture.h"
#include "store/profile/guest_session.h"

namespace quillvox::profile {
namespace {

namespace fs = std::filesystem;

std::string content_of(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(ProfileOpening, KeepsItsIdentitiesAndItsGuest) {
  TemporaryFolder folder;
  const fs::path root = folder / "new" / "profile";
  auto store = open_store(root);
  ASSERT_TRUE(store->unseal_scope());
  const auto profile = store->profile_id(), install = store->install_id();
  const auto guest = ensure_local_guest_session(*store);
  ASSERT_TRUE(guest);
  EXPECT_EQ(guest->install, install);
  // Closes the first store before the folder is opened again; a plain assignment would open the
  // second one while the first still lived.
  store.reset();

  store = open_store(root);
  EXPECT_TRUE(store->unseal_scope());
  EXPECT_EQ(store->profile_id(), profile);
  EXPECT_EQ(store->install_id(), install);
  EXPECT_EQ(ensure_local_guest_session(*store), guest);
  auto session = store->current_session();
  ASSERT_TRUE(session);
  EXPECT_EQ(session->identity, *guest);
  EXPECT_EQ(session->scope_epoch, 1u);
  EXPECT_TRUE(session->is_local);
  EXPECT_EQ(fs::status(root / ProfileDb::kFileName).permissions(),
            fs::perms::owner_read | fs::perms::owner_write);
}

TEST(ProfileOpening, RefusesLinksAndFolders) {
  struct Case {
    void (*prepare)(const fs::path& file);
    const char* reason;
  };
  // The symlink dangles, as nothing named "elsewhere" is made, so the refusal has to concern the
  // link itself and not its target.
  for (auto [prepare, reason] :
       {Case{[](const fs::path& file) { fs::create_symlink("elsewhere", file); },
             "profile file symlink unsupported"},
        Case{[](const fs::path& file) {
               std::ofstream(file.string() + "2").flush();
               fs::create_hard_link(file.string() + "2", file);
             },
             "profile database hard links unsupported"},
        Case{[](const fs::path& file) { fs::create_directory(file); },
             "profile database is not a file"}}) {
    TemporaryFolder folder;
    prepare(folder / ProfileDb::kFileName);
    auto store = AccessStore::open(folder.path(), user_key());
    ASSERT_FALSE(store) << reason;
    EXPECT_EQ(store.error(), reason);
  }
}

TEST(ProfileOpening, WritesNothingToAFileThatReplacedItsOwn) {
  TemporaryFolder folder;
  const fs::path path = folder / ProfileDb::kFileName;
  auto store = open_store(folder.path());
  // The copy has the same bytes but is another file, and the rename puts it at the store's path in
  // one step. Only the identity of the file can tell the two apart.
  fs::copy_file(path, folder / "copy");
  fs::rename(folder / "copy", path);
  const std::string before = content_of(path);
  EXPECT_EQ(ensure_local_guest_session(*store).error(), Refused::Storage);
  EXPECT_EQ(store->effect().error(), Refused::Superseded);
  EXPECT_EQ(content_of(path), before);
}

TEST(ProfileOpening, RefusesAProfileThatBelongsElsewhere) {
  TemporaryFolder folder;
  const fs::path original = folder / "one";
  {
    // The block ends the store's life before its folder is copied.
    auto store = open_store(original);
    ASSERT_TRUE(store->unseal_scope());
    ASSERT_TRUE(ensure_local_guest_session(*store));
  }
  const fs::path copy = folder / "two";
  fs::copy(original, copy, fs::copy_options::recursive);
  const std::string before = content_of(copy / ProfileDb::kFileName);
  auto refused = [](std::unique_ptr<AccessStore> store) {
    EXPECT_EQ(store->unseal_scope().error(), Refused::Storage);
    EXPECT_EQ(store->current_session().error(), Refused::Storage);
    EXPECT_EQ(ensure_local_guest_session(*store).error(), Refused::Storage);
  };
  refused(open_store(copy));
  EXPECT_EQ(content_of(copy / ProfileDb::kFileName), before);
  // The original folder with another key gets the same refusals as the copied folder with the
  // right one.
  refused(open_store(original, base::Clock::system(), user_key(2)));
}

TEST(ProfileOpening, TakesOverResultsOnlyWithTheirSignInRecord) {
  TemporaryFolder folder;
  auto store = open_store(folder.path());
  auto db = base::Sqlite::open(folder / ProfileDb::kFileName, base::Sqlite::Mode::ReadWrite);
  // Adds a dictation over a second connection while there is no guest session yet; unsealing is
  // refused until that record exists too.
  DictationRows(db).dictate("done");
  EXPECT_EQ(store->unseal_scope().error(), Refused::Storage);
  ASSERT_TRUE(ensure_local_guest_session(*store));
  EXPECT_TRUE(store->unseal_scope());
}

TEST(ProfileOpening, SealsTextsForOneUse) {
  TemporaryFolder folder;
  auto store = open_store(folder.path());
  const auto account = base::as_bytes("account"), text = base::as_bytes("text");
  const base::Bytes sealed = store->scoped_protect("history", account, text);
  EXPECT_EQ(store->scoped_unprotect("history", account, sealed), base::secret_copy(text));
  // Purpose and account are both bound to the sealed bytes, so changing either one makes unsealing
  // fail.
  EXPECT_FALSE(store->scoped_unprotect("results", account, sealed));
  EXPECT_FALSE(store->scoped_unprotect("history", text, sealed));
}

}  // namespace
}  // namespace quillvox::profile
