/*
 * Drives the updater from the check to the restart against a local file server. The fixture packs
 * `next` into an archive, signs a release that describes it and puts both under `web`; start then
 * makes an updater for that server, whose callbacks read and write the fixture's members. Tests
 * call act and compare the phase it returns with what lies on the disk, and leave stands for the
 * end of the program. The data folder outlives an updater, so a later one in the same test finds
 * what an earlier one kept.
 */
#include "service/update/updater.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "base/digest.h"
#include "base/files.h"
#include "service/update/installed_tree.h"
#include "service/update/trial.h"
#include "speech/pack/pack_builder.h"
#include "support/eventually.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"
#include "update/signed_release.h"

namespace quillvox::update {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using tests::eventually;

void write(const fs::path& file, const std::string& content) {
  fs::create_directories(file.parent_path());
  std::ofstream(file, std::ios::binary) << content;
}

// Version 0.12.16 is installed, and somebody publishes 0.12.17, whose programs are scripts.
class Updates : public testing::Test {
 protected:
  Updates() {
    setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    write(root / "0.12.16/installed.ini", list_of("0.12.16"));
    fs::create_symlink("0.12.16", root / "app");
    write(folder / "model/en.gguf", "description");
    write(folder / "model/LICENSE", "free");
    write(folder / "vad.txt", "free as well");
    const auto built =
        pack::build_pack({folder / "model", folder / "vad.txt", folder / "vad.txt", folder / "key"},
                         next / "speech-pack", next / "deployment.json");
    EXPECT_TRUE(built) << built.error();
    write(next / "installed.ini", list_of("0.12.17"));
    write(next / "quillvox", "a program");
    write(next / "install", "#!/bin/sh\n");
    fs::permissions(next / "install", fs::perms::owner_all);
    // Random bytes hardly compress, so the archive stays well above the 100,000 bytes at which
    // some tests disturb a transfer.
    std::string noise(300'000, ' ');
    for (char& c : noise) c = char(std::rand());
    write(next / "noise", noise);
    publish();
  }

  static std::string list_of(const std::string& version) {
    return "[product]\nid=local.quillvox.desktop\nversion=" + version +
           "\n[owned]\ninstalled.ini=1\nquillvox=1\ninstall=1\nnoise=1\n";
  }

  // What lies in `next`, after a change to what is said of it.
  void publish(const std::function<void(Release&)>& change = [](Release&) {}) {
    const fs::path place = web / "updates/0.12.17";
    fs::create_directories(place);
    const auto archive = (place / kSetupArchive).string();
    ASSERT_EQ(std::system(
                  ("tar -C " + next.parent_path().string() + " -czf " + archive + " next").c_str()),
              0);
    fs::copy_file(archive, place / kPortableArchive, fs::copy_options::overwrite_existing);
    const auto content = base::read_file(archive, 1 << 20).value();
    Release release =
        test::release_of(std::uint64_t(base::unix_seconds(base::Clock::system().utc())));
    release.setup = {content.size(), base::to_hex(base::sha256(content))};
    release.portable = release.setup;
    // Rises with each call, from 7 in the constructor, so that a later release counts as newer
    // than an earlier one.
    release.serial = ++serial;
    // Size, hash and serial are filled in by now and the signature is still to come, so `change`
    // can falsify a field and the document is still validly signed.
    change(release);
    write(web / "updates/stable.json", signer.sign(records::to_json(release)));
  }

  // As a start does. What is wrong with the server stands in `fault`.
  std::unique_ptr<Updater> start(const std::string& fault = "", bool is_portable = false) {
    // The fault becomes the first part of the path, as in "/cut=100000", and the updater's
    // requests go below it. With no fault the address ends in a slash, which has to go.
    std::string origin = server / fault;
    if (fault.empty()) origin.pop_back();
    return start({.origin = origin, .public_key = signer.public_key()}, is_portable);
  }
  std::unique_ptr<Updater> start(Publisher publisher, bool is_portable = false) {
    // A portable copy has no `here`. An empty pointer from `pause` means that a dictation is going
    // on and nothing may be installed now; otherwise the pointer just has to be non-null, whatever
    // it holds.
    auto updater = std::make_unique<Updater>(
        Updater::Around{.publisher = std::move(publisher),
                        .program = root / "0.12.16",
                        .here = is_portable ? std::nullopt : std::optional(here),
                        .data = folder / "data",
                        .pause = [this]() -> std::shared_ptr<void> {
                          return somebody_dictates ? nullptr : std::make_shared<int>();
                        },
                        .nobody_is_there = [this] { return nobody_is_there.load(); },
                        .may_install = [this] { ++invitations; },
                        .show = [this](const fs::path& file) { shown = file; }});
    updater->begin();
    // The phase is Disabled until begin has taken effect, and a test that acted earlier could
    // still meet it.
    EXPECT_TRUE(eventually([&] { return updater->view().value().phase != Phase::Disabled; }));
    return updater;
  }

  bool has_new_version() const { return is_installed(here, "0.12.17"); }

  const test::TemporaryFolder folder;
  const test::Signer signer;
  const fs::path root = folder / "lib", web = folder / "web", next = folder / "made/next";
  const base::Installation here{root, "0.12.16"};
  std::uint64_t serial = 6;
  // The comma creates the folder before the server is given its path.
  const test::FileServer server{(fs::create_directories(web), web)};
  std::atomic<bool> somebody_dictates = false, nobody_is_there = false;
  std::atomic<int> invitations = 0;
  fs::path shown;
};

TEST_F(Updates, ComeAndTakeOverWithTheNextStart) {
  auto updater = start();
  // With automatic updates off, a check stops at the offer, so the test can see Available before
  // anything is downloaded.
  EXPECT_EQ(updater->act(Action::Disable).automatic, false);
  const UpdateView offered = updater->act(Action::Check);
  EXPECT_EQ(offered.phase, Phase::Available);
  EXPECT_EQ(offered.version, "0.12.17");
  EXPECT_THAT(offered.notes, ElementsAre("It hears better"));
  EXPECT_FALSE(has_new_version());
  EXPECT_EQ(updater->act(Action::Download).phase, Phase::Ready);
  EXPECT_TRUE(has_new_version());
  EXPECT_FALSE(fs::exists(folder / "data/desktop-updates/0.12.17"));

  // Only with automatic updates does the end of the program bring it.
  EXPECT_FALSE(updater->leave());
  EXPECT_FALSE(fs::exists(root / "update-pending.json"));
  updater = start();
  EXPECT_EQ(updater->act(Action::Enable).phase, Phase::Ready);
  // leave returns arguments when the program is to start again at once. Here it returns nothing,
  // but the pending file makes the next start try the new version.
  EXPECT_FALSE(updater->leave());
  EXPECT_TRUE(fs::exists(root / "update-pending.json"));

  // The new version tells what is new in it.
  KnownRelease known({.public_key = signer.public_key(),
                      .program = root / "0.12.17",
                      .here = base::Installation{root, "0.12.17"},
                      .folder = folder / "data/desktop-updates"});
  known.read();
  EXPECT_TRUE(known.now().state.unread);
  EXPECT_THAT(known.now().state.notes, ElementsAre("It hears better"));
  EXPECT_FALSE(known.now().newer);
}

TEST_F(Updates, InterruptNobody) {
  auto updater = start();
  ASSERT_EQ(updater->act(Action::Download).phase, Phase::Ready);
  somebody_dictates = true;
  const UpdateView refused = updater->act(Action::Install);
  // `pause` returned null, so Install is refused as busy, yet the download isn't lost and the
  // phase remains Ready.
  EXPECT_TRUE(refused.busy);
  EXPECT_EQ(refused.phase, Phase::Ready);
  somebody_dictates = false;
  EXPECT_EQ(updater->act(Action::Background).phase, Phase::Ready);

  EXPECT_EQ(updater->act(Action::Install).phase, Phase::Installing);
  // While Installing, a change of this setting is refused; stay leads back to Ready.
  EXPECT_EQ(updater->act(Action::Disable).phase, Phase::Error);
  updater->stay();  // something wasn't safe on the disk yet
  EXPECT_EQ(updater->view().value().phase, Phase::Ready);
  EXPECT_FALSE(fs::exists(root / "update-pending.json"));

  nobody_is_there = true;
  (void)updater->act(Action::Enable);  // which looks whether there is something to do
  EXPECT_TRUE(eventually([&] { return invitations > 0; }));
  // Asked repeatedly, since the updater may not be ready for it at the moment the invitation
  // comes.
  EXPECT_TRUE(
      eventually([&] { return updater->act(Action::Background).phase == Phase::Installing; }));
  EXPECT_THAT(updater->leave().value(), ElementsAre("--start-hidden"));
  EXPECT_TRUE(fs::exists(root / "update-pending.json"));
}

TEST_F(Updates, ThatWereWithdrawnDoNotTakeOver) {
  auto updater = start();
  ASSERT_EQ(updater->act(Action::Download).phase, Phase::Ready);
  // The version is already installed here and the withdrawal stands on the server alone, so leave
  // has to go by the new document: it arranges no trial, and the installed version goes.
  publish([](Release& release) { release.rollout = 0; });
  EXPECT_FALSE(updater->leave());
  EXPECT_FALSE(fs::exists(root / "update-pending.json"));
  EXPECT_FALSE(has_new_version());
}

TEST_F(Updates, AreRefusedWhenAnythingIsWrong) {
  const auto another = test::Signer();
  const auto older = [](Release& release) { release.serial = 3; };
  struct Case {
    const char* what;
    std::function<void()> prepare;
    std::string fault = "";
    // What Download must return. For an older version that is Idle, because having nothing newer
    // to offer isn't an error.
    Phase phase = Phase::Error;
  };
  const Case cases[] = {
      {"somebody else's signature",
       [&] {
         write(web / "updates/stable.json", another.sign(records::to_json(test::release_of(1))));
       }},
      {"a lower serial", [&] { publish(older); }},
      {"an older version", [&] { publish([](Release& r) { r.version = "0.12.15"; }); }, "",
       Phase::Idle},
      {"the archive of another version",
       [&] {
         // Size, hash and signature fit this archive; just the installed.ini inside it names the
         // wrong version. The file is put back afterwards, because later cases pack the same
         // folder.
         write(next / "installed.ini", list_of("0.12.18"));
         publish();
         write(next / "installed.ini", list_of("0.12.17"));
       }},
      {"a wrong byte", [&] { publish(); }, "wrong=100000"},
      {"a cut transfer", [&] { publish(); }, "cut=100000"},
      {"no archive",
       [&] {
         publish();
         fs::remove(web / "updates/0.12.17" / kSetupArchive);
       }},
      {"no server", [&] { publish(); }, "status=500"},
  };
  for (const auto& [what, prepare, fault, phase] : cases) {
    // The cases share one data folder, so a good release with a higher serial comes first. In the
    // second round that is 9; the one after it would get 10 but is set to 3, which the updater
    // must refuse.
    publish();
    auto updater = start(fault);
    (void)updater->act(Action::Disable);
    if (fault.empty()) {
      EXPECT_EQ(updater->act(Action::Check).phase, Phase::Available) << what;
    }
    // Comes after the check, so that the updater has already seen the good release when the bad
    // one takes its place.
    prepare();
    EXPECT_EQ(updater->act(Action::Download).phase, phase) << what;
    EXPECT_FALSE(has_new_version()) << what;
  }
}

TEST_F(Updates, ComeFromWhomTheRightAuthorityVouchesFor) {
  fs::create_directory(folder / "tls");
  const test::FileServer protected_server(web, folder / "tls");
  Publisher publisher{.origin = protected_server / "", .public_key = signer.public_key()};
  publisher.origin.pop_back();
  // The release is rightly signed both times. This attempt fails because the server's certificate
  // comes from an authority that the updater hasn't been told of.
  EXPECT_EQ(start(publisher)->act(Action::Download).phase, Phase::Error);
  const auto authority = base::read_file(folder / "tls/ca.pem", 1 << 16).value();
  publisher.authority = base::as_text(authority);
  EXPECT_EQ(start(publisher)->act(Action::Download).phase, Phase::Ready);
}

TEST_F(Updates, GoOnWhereTheyStopped) {
  EXPECT_EQ(start("cut=100000")->act(Action::Download).phase, Phase::Error);
  // What arrived before the cut is kept. The second updater asks for the rest from byte 100,000
  // on, as the server's list of requests shows.
  EXPECT_EQ(fs::file_size(folder / "data/desktop-updates/0.12.17" / kSetupArchive), 100'000);
  EXPECT_EQ(start()->act(Action::Download).phase, Phase::Ready);
  const auto asked = network::fetch({.url = server / "requests"}, 1 << 16, {}).value();
  EXPECT_THAT(std::string(base::as_text(asked.body)), testing::HasSubstr("bytes=100000-"));
}

TEST_F(Updates, NameThePackagesThatAreMissing) {
  // The script prints one missing package a line, and the updater joins the lines with a space.
  // Nothing gets installed, and no `.new-update` folder is left behind.
  write(next / "install", "#!/bin/sh\necho libone\necho libtwo\n");
  publish();
  auto updater = start();
  const UpdateView refused = updater->act(Action::Download);
  EXPECT_EQ(refused.phase, Phase::Error);
  EXPECT_EQ(refused.missing_packages, "libone libtwo");
  EXPECT_FALSE(has_new_version());
  EXPECT_FALSE(fs::exists(root / ".new-update"));
}

TEST_F(Updates, ThatDidNotWorkAreNotOfferedAgain) {
  // The release on the server is in order; this record alone keeps it from being offered.
  std::ofstream(root / "update-failed.txt") << "0.12.17";
  EXPECT_EQ(start()->act(Action::Check).phase, Phase::Idle);
}

TEST_F(Updates, OfACopyThatIsCarriedAlongAreUnpackedByItsUser) {
  auto updater = start("", true);
  EXPECT_EQ(updater->act(Action::Enable).phase, Phase::Error);
  EXPECT_EQ(updater->act(Action::Check).phase, Phase::Available);
  EXPECT_TRUE(shown.empty());
  EXPECT_EQ(updater->act(Action::Download).phase, Phase::Ready);
  // Nothing is installed for such a copy: Download hands the archive to `show`, and Install leaves
  // the phase at Ready.
  EXPECT_EQ(shown.filename(), kPortableArchive);
  EXPECT_EQ(updater->act(Action::Install).phase, Phase::Ready);
  EXPECT_FALSE(updater->leave());
}

}  // namespace
}  // namespace quillvox::update
