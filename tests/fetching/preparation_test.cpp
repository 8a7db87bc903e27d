/*
 * Has a pack fetched from a local file server into temporary folders and judges the outcome by
 * what a Preparation reports. The fixture builds the pack, names the server as its origin and lays
 * nothing but the index beside the program. A Preparation then works in the background and is
 * watched until its view shows the wanted phase; a wish written beforehand makes it fetch unasked.
 * The server's log shows what was downloaded and what was reused. A second fixture puts the whole
 * pack beside the program and names no origin.
 */
#include "speech/fetching/preparation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "speech/pack/pack_builder.h"
#include "support/eventually.h"
#include "support/file_server.h"
#include "support/temporary_folder.h"

namespace quillvox::fetching {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using pack::PreparationError;
using pack::PreparationPhase;
using pack::PreparationView;
using tests::eventually;

constexpr char kVersion[] = "0.12.16";

void write(const fs::path& file, const std::string& content) {
  fs::create_directories(file.parent_path());
  std::ofstream(file, std::ios::binary) << content;
}

// A publisher's folder on a web server, and a program that came without the pack's files.
class Fetching : public testing::Test {
 protected:
  // The order counts: publish() makes deployment.json and the index, which read_publisher() and
  // ship() then need.
  Fetching() {
    write(folder / "model/en.gguf", "description");
    // The one big file. The marks at 500'000, 700'000 and 2'000'000 bytes that later tests use lie
    // within it, and the other files are too small to reach them.
    write(folder / "model/acoustic/means", std::string(2'100'000, 'm'));
    write(folder / "model/acoustic/words", "one two three");
    write(folder / "model/LICENSE", "free");
    write(folder / "vad.onnx", "weights");
    write(folder / "vad.txt", "free as well");
    publish();
    const auto published = pack::read_publisher(home / "deployment.json").value();
    ship(published, server / "home/speech-pack");
  }

  // Builds the pack from what the folder holds now. Called again after a source has changed, it
  // makes the next revision, while the program keeps the index it was shipped with.
  void publish() {
    const auto built = pack::build_pack(
        {folder / "model", folder / "vad.onnx", folder / "vad.txt", folder / "key"},
        home / "speech-pack", home / "deployment.json");
    ASSERT_TRUE(built) << built.error();
  }
  // What comes with the program: whom to trust, and the index.
  void ship(pack::Publisher publisher, const std::string& source) {
    publisher.distribution_origins = {source};
    fs::create_directories(program.shipped);
    ASSERT_TRUE(pack::write_publisher(program.deployment, publisher));
    fs::copy_file(home / "speech-pack/index.json", program.shipped / "index.json",
                  fs::copy_options::overwrite_existing);
  }

  // A fault becomes the first part of the path: with "cut=700000" a file is asked for below
  // /cut=700000/home/speech-pack/files/, while the index keeps its normal address. The lambdas
  // copy the fault, because the Preparation may call them after this function has returned.
  std::unique_ptr<Preparation> start(const std::string& fault = "") {
    // The faults belong to the files alone.
    const auto source = [this, fault](const pack::Publisher& publisher,
                                      const std::string& version) {
      auto real = source_of(publisher, version);
      if (!real || fault.empty()) return real;
      real->file = [this, fault](const auto&, const pack::PackMember& member, const auto&) {
        return network::Request{.url = server / (fault + "/home/speech-pack/files/" + member.path),
                                .silence = 200ms};
      };
      return real;
    };
    return std::make_unique<Preparation>(
        Preparation::Around{.places = {own, program},
                            .app_version = kVersion,
                            .own_model_failed = [this](bool failed) { own_failed = failed; },
                            .source = source});
  }

  // If the phase doesn't come in time, the test fails but goes on, since a function that returns a
  // value can't use ASSERT. The view is read anew after the wait, so this suits phases that last.
  static PreparationView reach(Preparation& preparation, PreparationPhase phase) {
    EXPECT_TRUE(eventually([&] { return preparation.view().value().phase == phase; }))
        << records::to_json(preparation.view().value());
    return preparation.view().value();
  }

  // What the server was asked for since the last call.
  std::vector<std::string> requests() {
    // The log is read whole and the lines handed out before are skipped: with 3 seen and 5 there,
    // the last 2 come back. Some tests call this just to drop earlier requests.
    const auto answer = network::fetch({.url = server / "requests"}, 1 << 20, {}).value();
    std::istringstream lines(std::string(base::as_text(answer.body)));
    std::vector<std::string> all;
    for (std::string line; std::getline(lines, line);) all.push_back(line);
    const std::vector fresh(all.begin() + seen_, all.end());
    seen_ = all.size();
    return fresh;
  }

  // The order of members counts: the server and the places are made from the folder, and the
  // server ends before the folder does.
  const test::TemporaryFolder folder;
  const test::FileServer server{folder.path()};
  const fs::path home = folder / "home";
  const pack::Place own = pack::own_place(folder / "data");
  const pack::Place program = pack::program_place(folder / "program", folder / "data");
  std::atomic<bool> own_failed = false;

 private:
  std::size_t seen_ = 0;
};

const std::string kIndex = "GET /home/speech-pack/index.json";
const std::string kFiles = "GET /home/speech-pack/files/models/";

TEST_F(Fetching, BringsThePackOnceAndForAll) {
  {
    const auto preparation = start();
    const auto offered = reach(*preparation, PreparationPhase::Unprepared);
    EXPECT_GT(offered.required_download_bytes.value, 2'100'000u);
    EXPECT_EQ(preparation->ready().error(), PreparationError::Network);

    ASSERT_TRUE(preparation->start());
    reach(*preparation, PreparationPhase::Ready);
    const auto pack = preparation->ready();
    ASSERT_TRUE(pack);
    EXPECT_EQ((*pack)->folder().parent_path().parent_path(), program.versions);
    EXPECT_EQ(read_wish(program), Wish::Nothing);
  }
  // Nobody need answer any more.
  ship(pack::read_publisher(program.deployment).value(), "http://127.0.0.1:9/speech-pack");
  const auto preparation = start();
  reach(*preparation, PreparationPhase::Ready);
  EXPECT_TRUE(preparation->ready());
}

TEST_F(Fetching, TakesNothingButTheRightFiles) {
  // A broken answer does no harm when the next request can go on from there: 2'100'000 bytes are
  // three pieces of 700'000. Without ranges a new try has to begin at zero, and when it is cut at
  // 2'000'000 it is 100'000 bytes short again.
  const struct {
    const char* fault;
    std::optional<std::string> problem;  // none: the pack comes all the same
  } rows[] = {
      {"cut=700000", {}},
      {"silent=700000", {}},
      {"no-range,cut=2000000", "download_interrupted"},
      {"no-length", {}},
      {"chunked", {}},
      {"wrong=5", "integrity_failed"},
      {"more", "integrity_failed"},
      {"length=9", "integrity_failed"},
      {"status=503", "server"},
      {"status=404", "server"},
      {"babble", "server"},
  };
  for (const auto& [fault, problem] : rows) {
    SCOPED_TRACE(fault);
    // Otherwise the pack of a row that went well would make the next one Ready at once. The wish
    // comes after the removal, so that it can't be taken along, and anew, since success uses it
    // up.
    fs::remove_all(program.versions.parent_path());
    write_wish(program, Wish::Fetch);
    const auto preparation = start(fault);
    if (!problem) {
      reach(*preparation, PreparationPhase::Ready);
    } else {
      EXPECT_EQ(reach(*preparation, PreparationPhase::Failed).error_code, problem);
      EXPECT_FALSE(preparation->ready());
    }
  }
}

TEST_F(Fetching, PausesAndGoesOn) {
  write_wish(program, Wish::Fetch);
  {
    const auto preparation = start("rate=1000000");
    ASSERT_TRUE(eventually([&] {
      const auto now = preparation->view().value();
      return now.phase == PreparationPhase::Downloading && now.downloaded_bytes.value > 500'000;
    }));
    EXPECT_EQ(preparation->ready().error(), PreparationError::Network);
    EXPECT_EQ(preparation->pause("another").error(), Refusal::Overtaken);
    ASSERT_TRUE(preparation->pause(preparation->view().value().id.text()));
    // No wait here: pause() has changed the view by the time it returns.
    EXPECT_EQ(preparation->view().value().phase, PreparationPhase::Paused);
  }
  const auto preparation = start();
  const auto paused = reach(*preparation, PreparationPhase::Paused);
  EXPECT_GT(paused.downloaded_bytes.value, 500'000u);
  requests();
  ASSERT_TRUE(preparation->resume(paused.id.text()));
  reach(*preparation, PreparationPhase::Ready);
  // Six or seven digits mean that the range begins at 100'000 or later, so the first part wasn't
  // fetched again.
  EXPECT_THAT(requests(),
              testing::Contains(testing::MatchesRegex(".*/acoustic/means bytes=[0-9]{6,7}-")));
}

TEST_F(Fetching, AsksAgainOnlyWhenTheDownloadHasGrown) {
  const auto preparation = start();
  reach(*preparation, PreparationPhase::Unprepared);
  // The user has been shown some 2.1 million bytes. This pack is published but not shipped, so its
  // larger size comes to light after start(), and that needs a second yes.
  write(folder / "model/acoustic/means", std::string(5'100'000, 'm'));
  publish();
  ASSERT_TRUE(preparation->start());
  const auto asked = reach(*preparation, PreparationPhase::AwaitingConfirmation);
  EXPECT_GT(asked.required_download_bytes.value, 5'100'000u);
  const auto revision = std::to_string(asked.revision.value);
  // A yes names the id and the revision it answers. One for a revision that isn't the current one
  // is refused.
  EXPECT_EQ(preparation->confirm(asked.id.text(), "1").error(), Refusal::Overtaken);
  ASSERT_TRUE(preparation->confirm(asked.id.text(), revision));
  reach(*preparation, PreparationPhase::Ready);
}

TEST_F(Fetching, BringsANewerPackWhileTheOldOneIsInUse) {
  write_wish(program, Wish::Fetch);
  // The temporary Preparation ends with this statement, so the next one has the folders to itself.
  reach(*start(), PreparationPhase::Ready);
  write(folder / "model/acoustic/words", "four five six");
  publish();

  const auto preparation = start();
  reach(*preparation, PreparationPhase::Ready);
  ASSERT_TRUE(eventually([&] { return preparation->update().value().has_value(); }));
  // 13 is the length of "four five six": the unchanged files don't count.
  EXPECT_EQ(preparation->update().value(), (PackUpdate{"available", 13}));
  auto old = preparation->ready().value();
  requests();
  preparation->fetch_update();
  ASSERT_TRUE(eventually([&] { return !preparation->update().value(); }));
  EXPECT_EQ(requests(), (std::vector{kIndex, kFiles + "acoustic/words"}));
  EXPECT_EQ(preparation->view().value().phase, PreparationPhase::Ready);
  const auto fresh = preparation->ready().value();
  EXPECT_EQ(fresh->index().pack.revision, 2u);

  // The old one is there until nobody holds it.
  EXPECT_TRUE(old->recheck());
  const auto folder_of_old = old->folder().parent_path();
  old.reset();
  const auto next = start();
  EXPECT_TRUE(eventually([&] { return !fs::exists(folder_of_old); }));
}

TEST_F(Fetching, BringsAPackWhoseFilesDoOtherThings) {
  write_wish(program, Wish::Fetch);
  reach(*start(), PreparationPhase::Ready);
  // The content stays as it was and just the name changes, so comparing contents alone would miss
  // this update.
  fs::rename(folder / "model/en.gguf", folder / "model/better.gguf");
  publish();
  const auto preparation = start();
  ASSERT_TRUE(eventually([&] { return preparation->update().value().has_value(); }));
  preparation->fetch_update();
  ASSERT_TRUE(eventually([&] { return !preparation->update().value(); }));
  EXPECT_EQ(preparation->ready().value()->asr_path().filename(), "better.gguf");
}

TEST_F(Fetching, FetchesOnlyWhatIsDamagedAnew) {
  write_wish(program, Wish::Fetch);
  const auto preparation = start();
  reach(*preparation, PreparationPhase::Ready);
  // The same length as before, so the size doesn't give the damage away.
  write(preparation->ready().value()->folder() / "models/acoustic/words", "One two three");
  requests();
  // Asking is enough: ready() finds the damage, and the repair follows with no call to start it.
  EXPECT_EQ(preparation->ready().error(), PreparationError::Integrity);
  ASSERT_TRUE(eventually([&] { return preparation->ready().has_value(); }));
  EXPECT_EQ(requests(), (std::vector{kIndex, kFiles + "acoustic/words"}));
}

TEST_F(Fetching, PrefersTheUsersOwn) {
  write_wish(program, Wish::Fetch);
  const auto preparation = start();
  reach(*preparation, PreparationPhase::Ready);
  const auto in_use = [&](const pack::Place& place) {
    const auto now = preparation->ready();
    return now && (*now)->folder().string().starts_with(place.versions.parent_path().string());
  };

  // Somebody follows another publisher, here in a folder of this computer.
  write(folder / "model/acoustic/words", "four five six");
  publish();
  ASSERT_TRUE(follow(home, own, kVersion));
  EXPECT_TRUE(eventually([&] { return in_use(own); }));
  // The program's comes back, with one notice when the user's is there, but of no use.
  fs::remove_all(own.versions);
  // The publisher's folder goes as well, or the user's pack could be fetched from it again.
  fs::remove_all(home);
  EXPECT_TRUE(eventually([&] { return in_use(program); }));
  // An empty publisher is a file that is there but of no use, and that sets own_failed. Once its
  // folder is gone too, the user has no publisher of their own, which is no failure.
  pack::write_publisher(own.deployment, {});
  EXPECT_TRUE(eventually([&] { return in_use(program) && own_failed; }));
  fs::remove_all(own.deployment.parent_path());
  EXPECT_TRUE(eventually([&] { return in_use(program) && !own_failed; }));
}

TEST_F(Fetching, MakesThePackOfAnotherReleaseWhole) {
  std::vector<std::pair<std::uint64_t, std::uint64_t>> told;
  const auto fetched = [&] {
    return fetch_pack(program, kVersion, {}, [&](std::uint64_t present, std::uint64_t all) {
      told.emplace_back(present, all);
    });
  };
  ASSERT_TRUE(fetched());
  EXPECT_EQ(told.back().first, told.back().second);
  requests();
  ASSERT_TRUE(fetched());
  // Not even the index is asked for when the pack is complete.
  EXPECT_EQ(requests(), std::vector<std::string>());
  reach(*start(), PreparationPhase::Ready);
}

// ---- Without a source ----

class Shipped : public Fetching {
 protected:
  Shipped() {
    // The first fixture has laid the index here, and fs::copy without an overwrite option fails on
    // a file that exists.
    fs::remove_all(program.shipped);
    fs::copy(home / "speech-pack", program.shipped, fs::copy_options::recursive);
    auto publisher = pack::read_publisher(program.deployment).value();
    publisher.distribution_origins.clear();
    EXPECT_TRUE(pack::write_publisher(program.deployment, publisher));
  }
};

TEST_F(Shipped, IsReadyWhereItLies) {
  const auto preparation = start();
  EXPECT_EQ(reach(*preparation, PreparationPhase::Ready).manifest_revision->value, 1u);
  EXPECT_EQ((*preparation->ready())->asr_path(), program.shipped / "files/models/en.gguf");
  EXPECT_EQ((*preparation->ready())->vad_path(), program.shipped / "files/models/vad.onnx");
  EXPECT_EQ(requests(), std::vector<std::string>());
}

TEST_F(Shipped, NoticesAnyChangeSinceTheCheck) {
  // These come after a successful check, so ready() can't rely on the last result. The first keeps
  // the size, the others change the set of files.
  const std::pair<const char*, std::function<void()>> changes[] = {
      {"content of the same size",
       [&] { write(program.shipped / "files/models/en.gguf", "Description"); }},
      {"a further file", [&] { write(program.shipped / "files/models/acoustic/extra", ""); }},
      {"a missing file", [&] { fs::remove(program.shipped / "files/models/acoustic/means"); }},
  };
  for (const auto& [name, change] : changes) {
    SCOPED_TRACE(name);
    fs::remove_all(program.shipped);
    fs::copy(home / "speech-pack", program.shipped, fs::copy_options::recursive);
    const auto preparation = start();
    reach(*preparation, PreparationPhase::Ready);
    change();
    EXPECT_FALSE(preparation->ready());
    // It is checked again by itself, and says what is wrong.
    const auto view = reach(*preparation, PreparationPhase::Failed);
    EXPECT_TRUE(view.can_retry);
    EXPECT_EQ(view.total_bytes.value, 0u);  // nothing can be fetched
  }
}

TEST_F(Shipped, SaysWhyThereIsNone) {
  const auto reason = [&] {
    const auto preparation = start();
    return reach(*preparation, PreparationPhase::Failed).error_code.value_or("");
  };
  fs::remove(program.shipped / "index.json");
  EXPECT_EQ(reason(), "pack_incomplete");
  // The index is still missing, yet the reason changes: the publisher is judged first. A role with
  // an unknown name spoils the file instead of being ignored.
  auto misspelt = *records::parse(base::as_text(*base::read_file(program.deployment, 1 << 16)));
  misspelt.find("product-pack")->find("roles")->set("editorModell", {});
  EXPECT_TRUE(base::replace_file(program.deployment, base::as_bytes(records::to_json(misspelt))));
  EXPECT_EQ(reason(), "pack_unprovisioned");
  fs::remove(program.deployment);
  const auto preparation = start();
  EXPECT_FALSE(reach(*preparation, PreparationPhase::Failed).can_retry);
  EXPECT_EQ(preparation->ready().error(), PreparationError::Unprovisioned);
  EXPECT_EQ(preparation->start().error(), Refusal::Unprovisioned);
}

}  // namespace
}  // namespace quillvox::fetching
