/*
 * Tests how a program comes to believe in a new release: the signed document, the limits on its
 * values, the share of people who get it, the form of versions, and the state kept between checks.
 * The Releases tests sign documents themselves and verify them at a fixed time. The Publishing
 * test runs the real command instead and follows its result as an installed program would, from
 * the key in the package to the digest of the archive.
 */
#include "service/update/release.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"
#include "service/update/state.h"
#include "service/update/version.h"
#include "support/temporary_folder.h"
#include "update/signed_release.h"

namespace quillvox::update {
namespace {

// A fixed present, so that dates can be tested to the second.
constexpr std::uint64_t kNow = 1'800'000'000;

class Releases : public testing::Test {
 protected:
  // The scope is signed along with the payload, so a signature made for another purpose doesn't
  // count here.
  std::string sign(const std::string& payload, std::string_view scope = test::kScope) const {
    return signer.sign(payload, scope);
  }
  std::expected<Release, ReleaseFault> verify(std::string document) const {
    return verify_release(base::as_bytes(document), signer.public_key(),
                          base::UtcTime(std::chrono::seconds(kNow)));
  }
  // A release that passes; the tests change one thing in it at a time.
  static Release release() { return test::release_of(kNow); }

  const test::Signer signer;
};

TEST_F(Releases, AreBelievedWhenTheirPublisherSignedThem) {
  const std::string payload = records::to_json(release());
  EXPECT_EQ(verify(sign(payload)).value().version, "0.12.17");
  EXPECT_EQ(verify(sign(payload, "")).error(), ReleaseFault::Signature);
  EXPECT_EQ(verify(sign(payload, "quillvox-desktop-v1")).error(), ReleaseFault::Signature);
  const std::string document = sign(payload);
  // Spaces after the document do no harm to it, so they bring it to exactly the limit. One more is
  // refused for its size alone.
  const std::string padding(kReleaseLimit - document.size(), ' ');
  EXPECT_TRUE(verify(document + padding));
  EXPECT_EQ(verify(document + padding + " ").error(), ReleaseFault::Form);
  // Properly signed, but no release can be read from it: that is Form, while a release with a
  // forbidden value is Content.
  EXPECT_EQ(verify(sign("{}")).error(), ReleaseFault::Form);
  EXPECT_EQ(verify_release(base::as_bytes(document), "c2hvcnQ", {}).error(), ReleaseFault::Key);
}

TEST_F(Releases, WithAValueThatNoneMayHaveAreRefused) {
  // 240 letters of two bytes each, 480 bytes in UTF-8. They pass and 241 don't, so the limit
  // counts characters, not bytes.
  const std::string cyrillic = [] {
    std::string text;
    for (int i = 0; i < 240; ++i) text += "я";
    return text;
  }();
  // The first of each pair tells whether the changed release is still good. Several limits are
  // tried from both sides: a release may be dated 86,400 seconds ahead, one day, but not 86,401. A
  // rollout of 0 is allowed, 101 isn't.
  const std::pair<bool, std::function<void(Release&)>> cases[] = {
      {true, [&](auto& r) { r.notes = {cyrillic}; }},
      {false, [&](auto& r) { r.notes = {cyrillic + "я"}; }},
      {false, [](auto& r) { r.notes = {"   "}; }},
      {false, [](auto& r) { r.notes = {"one\nline"}; }},
      {false, [](auto& r) { r.notes = {"\u0085"}; }},
      {false, [](auto& r) { r.notes = {}; }},
      {false, [](auto& r) { r.notes.resize(9, "a note"); }},
      {true, [](auto& r) { r.published_at = kNow + 86'400; }},
      {false, [](auto& r) { r.published_at = kNow + 86'401; }},
      {true, [](auto& r) { r.rollout = 0; }},
      {false, [](auto& r) { r.rollout = 101; }},
      {false, [](auto& r) { r.platform = "windows-x64"; }},
      {false, [](auto& r) { r.version = "0.12"; }},
      {false, [](auto& r) { r.serial = 0; }},
      {false, [](auto& r) { r.setup.size = 0; }},
      {false, [](auto& r) { r.portable.size = (512ull << 20) + 1; }},
      {false, [](auto& r) { r.portable.sha256 = std::string(64, 'A'); }},
  };
  for (const auto& [is_right, change] : cases) {
    Release changed = release();
    change(changed);
    const std::string payload = records::to_json(changed);
    // Signed after the change, so the signature is right and a refusal can only be due to the
    // value.
    const auto answer = verify(sign(payload));
    EXPECT_EQ(answer.has_value(), is_right) << payload;
    if (!answer) {
      EXPECT_EQ(answer.error(), ReleaseFault::Content) << payload;
    }
  }
}

// setup/release publishes a program that consists of next to nothing.
TEST(Publishing, MakesWhatInstalledProgramsBelieve) {
  const test::TemporaryFolder folder;
  const auto program = folder / "program", updates = folder / "web/updates";
  std::filesystem::create_directory(program);
  // The program to publish: its version is taken from installed.ini, and deployment.json already
  // has a block of its own beside the one that is looked up below.
  std::ofstream(program / "deployment.json") << R"({"product-pack":{"kid":"mine"}})";
  std::ofstream(program / "installed.ini") << "[product]\nversion=0.12.17\n[owned]\n";
  // The notes are in single quotes because a shell takes the command apart, and they would
  // otherwise fall into words.
  const std::string command = PUBLISH " " + (folder / "web").string() + " --program " +
                              program.string() + " --key " + (folder / "key").string() +
                              " --origin https://127.0.0.1 'Слышит лучше' 'And faster' >&2";
  ASSERT_EQ(std::system(command.c_str()), 0);
  const auto archive = updates / "0.12.17" / kSetupArchive;
  // Unpacked to look at what people would install, not at the folder it was made from.
  ASSERT_EQ(std::system(("tar -C " + folder.path().string() + " -xf " + archive.string()).c_str()),
            0);

  // The key comes from the package itself, so this fails if the published program carries another
  // key than the one that signed the release.
  const auto deployment = base::read_file(folder / "quillvox/deployment.json", 1 << 20).value();
  const auto block = *records::parse(base::as_text(deployment))->find("desktop-update");
  const auto key = records::from_value<std::string>(*block.find("publicKey")).value();
  const auto document = base::read_file(updates / "stable.json", kReleaseLimit).value();
  // The real clock, not kNow, since the command has only just run.
  const auto release = verify_release(document, key, base::Clock::system().utc()).value();
  EXPECT_EQ(release.version, "0.12.17");
  EXPECT_EQ(release.notes, (std::vector<std::string>{"Слышит лучше", "And faster"}));
  const auto content = base::read_file(archive, 1 << 20).value();
  // The release must describe the very archive that lies beside it, or a download would not match.
  EXPECT_EQ(release.setup.size, content.size());
  EXPECT_EQ(release.setup.sha256, base::to_hex(base::sha256(content)));
}

TEST_F(Releases, ReachAPartOfThePeople) {
  Release some = release();
  some.rollout = 30;
  int chosen = 0;
  // The numbers serve as seeds of a thousand people. A rollout of 30 percent should reach about
  // 300; 240 to 360 will do, as the choice is spread by the seed and not counted out.
  for (int i = 0; i < 1000; ++i) chosen += is_chosen(some, std::to_string(i));
  EXPECT_NEAR(chosen, 300, 60);
  some.rollout = 0;
  EXPECT_FALSE(is_chosen(some, "any"));
  some.rollout = 100;
  EXPECT_TRUE(is_chosen(some, "any"));
}

TEST(Versions, HaveOneForm) {
  EXPECT_GT(parse_version("1.0.0"), parse_version("0.99.99"));
  // Compared as numbers: as text, "0.9.0" would come after "0.12.0".
  EXPECT_LT(parse_version("0.9.0"), parse_version("0.12.0"));
  // A version has one spelling, so a leading zero, a sign or a space at the end is refused. The
  // last number is 2 to the power of 32, one more than 32 bits can hold.
  for (const char* wrong : {"", "0.12", "0.12.", "0.12.16.1", "0.012.16", "+0.12.16", "0.12.x",
                            "0.12.16 ", "0,12,16", "0.12.4294967296"}) {
    EXPECT_FALSE(parse_version(wrong)) << wrong;
  }
}

TEST(UpdateState, IsReadWithAllThatItNeeds) {
  const State state{.automatic = false, .seed = "mine", .notes = {"a note"}, .version = "0.12.16"};
  // Fields left at their defaults are written too, which matters because reading insists on them.
  const std::string text = records::to_json(state);
  EXPECT_EQ(text,
            R"({"automatic":false,"seed":"mine","next":0,"checked":0,"failures":0,"envelope":"",)"
            R"("ready":false,"notes":["a note"],"unread":false,"version":"0.12.16"})");
  // substr(1) drops the opening brace, which the new beginning brings along. An unknown field is
  // passed over, but a state with fields missing is refused.
  EXPECT_TRUE(records::from_json<State>(R"({"other":1,)" + text.substr(1)));
  EXPECT_FALSE(records::from_json<State>(R"({"automatic":true})"));
}

}  // namespace
}  // namespace quillvox::update
