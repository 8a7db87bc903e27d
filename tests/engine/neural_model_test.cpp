/*
 * Runs tiny neural models through the real supervisor and worker process, from the model's files
 * to the transcript. A test has a Python script write a model for one family, turns its
 * description into model.gguf, and calls hear, which loads and transcribes and gives back either
 * the text or the error. Tests can thus compare successes and failures alike. The details of the
 * last success stay in transcript for closer checks.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/data_folders.h"
#include "base/files.h"
#include "speech/engine/supervisor.h"
#include "speech/models/model_description.h"
#include "support/speech.h"
#include "support/temporary_folder.h"

namespace quillvox::engine {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Optional;

// Sound without a pause.
std::vector<float> sound(double seconds) {
  std::vector<float> samples(std::size_t(seconds * kSampleRate));
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = 0.1f * std::sin(0.1f * i);
  return samples;
}

class NeuralModelTest : public testing::Test {
 protected:
  // A model that hears this text whenever anything is said; tiny_models.py writes it.
  fs::path model(const std::string& family, const std::string& text,
                 const std::string& languages = "en ru") {
    // The folder is named after the family alone, so a second model of a family has the same path
    // as the first, and paths kept from before lead to the new one.
    const fs::path place = folder / family;
    // The command goes through the shell. The text is quoted and keeps its spaces, but must not
    // hold a single quote; the languages are not, so "en ru" becomes two arguments and "" none.
    const std::string command = std::string("/usr/bin/python3 ") + TINY_MODELS + " " + family +
                                " " + place.string() + " '" + text + "' " + languages;
    EXPECT_EQ(std::system(command.c_str()), 0);
    describe(place, family);
    return place / "model.gguf";
  }
  // A failed ASSERT leaves only this function; the caller goes on and fails later at loading.
  static void describe(const fs::path& place, const std::string& family) {
    const auto json = base::read_file(place / (family + ".model.json"), 1 << 20);
    const auto file = models::describe_model(base::as_text(*json));
    ASSERT_TRUE(file) << file.error();
    ASSERT_TRUE(base::replace_file(place / "model.gguf", *file));
  }

  static EngineHandle start(const fs::path& program) {
    SupervisorOptions options{.gpu_enabled = false};
    options.worker.program = program;
    return *EngineSupervisor::start(std::move(options));
  }
  static fs::path worker() {
    // The path starts from the test's own program, so the folder that the tests are run from
    // doesn't matter.
    return base::executable_path().parent_path() / "../../bin/transcribe-files";
  }

  // What the model hears, or why nothing.
  std::string hear(const fs::path& path, const std::vector<float>& samples,
                   RunOptions options = {}) {
    // Loads anew on each call, so a test may change the files in between. After a failure
    // transcript still holds what an earlier call left there.
    if (auto loaded = engine->load({.path = path}); !loaded) return loaded.error().text();
    auto heard = engine->transcribe({.samples = samples, .options = std::move(options)});
    if (!heard) return heard.error().text();
    transcript = std::move(heard->transcript);
    return transcript.text;
  }

  test::TemporaryFolder folder;
  // Declared after the folder and so destroyed before it, while the model's files still exist.
  EngineHandle engine = start(worker());
  Transcript transcript;
};

TEST_F(NeuralModelTest, TellsWordsTheirTimesAndTheLanguage) {
  struct Case {
    const char* family;
    std::vector<std::int64_t> starts;
    std::optional<std::string> language = {};
  };
  // The numbers are the starts of the two words in milliseconds. A family without them must give
  // no words at all, not words with made-up times.
  const Case cases[] = {
      {"gigaam", {40, 200}},   {"moonshine", {}},           {"moonshine-merged", {}},
      {"parakeet", {40, 200}}, {"parakeet-ctc", {40, 200}}, {"sensevoice", {120, 240}, "ru"},
      {"whisper", {}, "ru"},   {"zipformer", {200, 360}},   {"zipformer-ctc", {40, 200}},
  };
  for (const Case& row : cases) {
    EXPECT_EQ(hear(model(row.family, "добрый день"), sound(2)), "добрый день") << row.family;
    EXPECT_EQ(transcript.language, row.language) << row.family;
    std::vector<std::int64_t> starts;
    std::string words;
    for (const Word& word : transcript.words) {
      starts.push_back(word.t0_ms);
      words += word.text + ';';
      EXPECT_LT(word.t0_ms, word.t1_ms) << row.family;
      EXPECT_LE(word.t1_ms, 2000) << row.family;
    }
    EXPECT_EQ(starts, row.starts) << row.family;
    EXPECT_EQ(words, row.starts.empty() ? "" : "добрый;день;") << row.family;
  }
}

TEST_F(NeuralModelTest, HearsTheEndOfLongAndFastSpeech) {
  // By itself Whisper drops what follows the first 30 seconds, and what follows the first 224
  // words.
  const auto words = [](int count) {
    std::string text = "first";
    for (int i = 1; i < count; ++i) text += " w" + std::to_string(i);
    return text;
  };
  const fs::path whisper = model("whisper", words(220));
  // 24 seconds and 220 words stay below both limits, so this is heard in one go.
  EXPECT_EQ(hear(whisper, sound(24)), words(220));
  hear(whisper, sound(70));
  // Pieces of at most 25 seconds need three for 70 seconds. Each has to start where the one before
  // ended, to a millisecond, or speech would be lost between them.
  ASSERT_GE(transcript.segments.size(), 3u);
  std::int64_t end = 0;
  for (const Segment& segment : transcript.segments) {
    EXPECT_NEAR(segment.t0_ms, end, 1);
    EXPECT_LE(segment.t1_ms - segment.t0_ms, 25'000);
    end = segment.t1_ms;
  }
  EXPECT_EQ(end, 70'000);

  // Written with the user's words in mind it would miss the beginning.
  EXPECT_EQ(hear(whisper, sound(24), {.vocabulary = {"w7", "w9"}}), words(220));

  // This model says the same of each half.
  const std::string halves = hear(model("whisper", words(230)), sound(16));
  // 230 words are too many for one go, so the sound is halved and "first" comes twice. words(150)
  // has 642 bytes, so the second must come later than that. npos would pass this check too, hence
  // the next one.
  EXPECT_GT(halves.find("first", 1), words(150).size());
  EXPECT_NE(halves.find("first", 1), halves.npos);
}

TEST_F(NeuralModelTest, HearsNothingInNextToNothing) {
  const fs::path whisper = model("whisper", "word");
  // Too little sound is an empty text and not an error; even no samples at all must get through.
  for (double seconds : {0.0, 0.0001, 0.09}) EXPECT_EQ(hear(whisper, sound(seconds)), "");
  EXPECT_EQ(hear(whisper, sound(0.2)), "word");
}

TEST_F(NeuralModelTest, TakesTheLanguagesThatItLists) {
  const auto in = [](const char* language) { return RunOptions{.language = language}; };
  const fs::path whisper = model("whisper", "привет");  // without a choice, this one hears Russian
  for (const char* language : {"en", "ru", "ru-RU"}) {
    EXPECT_EQ(hear(whisper, sound(1), in(language)), "привет");
    // A region is dropped: "ru-RU" is reported as "ru".
    EXPECT_EQ(transcript.language, std::string(language).substr(0, 2));
  }
  EXPECT_EQ(hear(whisper, sound(1)), "привет");
  EXPECT_THAT(transcript.language, Optional(std::string("ru"))) << "the choice before is forgotten";
  EXPECT_THAT(hear(whisper, sound(1), in("de")), HasSubstr("doesn't know the language 'de'"));
  EXPECT_THAT(hear(model("gigaam", "привет", "ru"), sound(1), in("en")),
              HasSubstr("doesn't know the language 'en'"));
  // Norwegian has two codes.
  EXPECT_EQ(hear(model("gigaam", "hei", "no"), sound(1), in("nb")), "hei");
  EXPECT_THAT(transcript.language, Optional(std::string("no"))) << "it can't have been another";
  EXPECT_THAT(hear(model("whisper", "привет", "en de"), sound(1), in("de")),
              HasSubstr("doesn't know the language 'de'"))
      << "whatever its description promises";
  // A description may name none.
  EXPECT_EQ(hear(model("gigaam", "привет", ""), sound(1), in("ru")), "привет");
  EXPECT_THAT(transcript.language, Optional(std::string("ru")));
}

TEST_F(NeuralModelTest, ChoosesAmongTheLanguagesThatTheUserSpeaks) {
  const fs::path whisper = model("whisper", "word");  // takes all for Russian
  const auto language_of = [&](double seconds, std::vector<std::string> spoken) {
    EXPECT_EQ(hear(whisper, sound(seconds), {.spoken = std::move(spoken)}), "word");
    return transcript.language.value_or("");
  };
  EXPECT_EQ(language_of(3, {}), "ru");
  // Left to itself the model says "ru"; the list narrows the choice to "en", as "en-GB" counts as
  // English and "de" is unknown to it.
  EXPECT_EQ(language_of(3, {"en-GB", "de"}), "en");
  EXPECT_EQ(language_of(3, {"en", "ru"}), "ru");
  EXPECT_EQ(language_of(3, {"de"}), "ru") << "it doesn't know that one";
}

// The library answers nothing, throws, or ends the process; each time the user learns of it, and
// the next dictation works.
TEST_F(NeuralModelTest, OutlivesFilesThatAreOfNoUse) {
  // The good model is of another family and so lies in another folder, which the damage done below
  // doesn't touch.
  const fs::path good = model("zipformer-ctc", "word");
  const fs::path bad = model("gigaam", "word").parent_path();
  const auto write = [&](const char* name, std::string_view content) {
    fs::remove_all(bad / name);
    std::ofstream(bad / name, std::ios::binary) << content;
  };
  // Rebuilds model.gguf as well, since that and not the JSON is what gets loaded.
  const auto description = [&](std::string_view json) {
    write("gigaam.model.json", json);
    describe(bad, "gigaam");
  };
  constexpr const char* kEnded = "crashed (exit code: 255)";
  struct Case {
    const char* name;
    std::function<void()> change;
    const char* message;
  };
  const Case cases[] = {
      {"no network", [&] { fs::remove(bad / "model.onnx"); }, "its part 'model' is missing"},
      {"no tokens", [&] { fs::remove(bad / "tokens.txt"); }, "its part 'tokens' is missing"},
      {"a folder",
       [&] {
         write("model.onnx", "");
         fs::remove(bad / "model.onnx");
         fs::create_directory(bad / "model.onnx");
       },
       "its part 'model' is missing"},
      {"empty", [&] { write("model.onnx", ""); }, "damaged"},
      {"cut", [&] { fs::resize_file(bad / "model.onnx", 1000); }, "damaged"},
      {"a text", [&] { write("model.onnx", "Page not found"); }, "damaged"},
      {"another family's network",
       [&] {
         fs::copy_file(good.parent_path() / "model.onnx", bad / "model.onnx",
                       fs::copy_options::overwrite_existing);
       },
       kEnded},
      {"tokens without a blank", [&] { write("tokens.txt", "a 0\nb 1\n"); }, kEnded},
      {"tokens without numbers", [&] { write("tokens.txt", "a\nb\n"); }, kEnded},
      {"too few tokens", [&] { write("tokens.txt", "<blk> 0\n"); }, "the model failed: "},
      {"names nothing", [&] { description(R"({"general.architecture":"gigaam"})"); },
       "must name onnx.tokens and onnx.model, or onnx.encoder + onnx.decoder + onnx.joiner"},
      {"an unknown family", [&] { description(R"({"general.architecture":"tea"})"); },
       "no engine for models of the kind 'tea'"},
      {"no model file", [&] { write("model.gguf", "GGUF"); }, "not a model file"},
  };
  // The damaged model is made afresh for each row, and only then changed, so that no row inherits
  // the damage of another. The good one is heard by the same engine straight after, which shows
  // that it recovers even when the worker has ended.
  for (const Case& row : cases) {
    fs::remove_all(bad);
    model("gigaam", "word");
    row.change();
    EXPECT_THAT(hear(bad / "model.gguf", sound(1)), HasSubstr(row.message)) << row.name;
    EXPECT_EQ(hear(good, sound(1)), "word") << "after " << row.name;
  }

  const auto put = [](const fs::path& from, const fs::path& to) {
    fs::copy_file(from, to, fs::copy_options::overwrite_existing);
  };
  const fs::path whisper = model("whisper", "word").parent_path();
  // Both files are sound networks, but the encoder now stands where the decoder belongs, so the
  // fault shows in running and not in reading.
  put(whisper / "encoder.onnx", whisper / "decoder.onnx");
  EXPECT_THAT(hear(whisper / "model.gguf", sound(1)), HasSubstr("the model failed: "));
  const fs::path moonshine = model("moonshine", "word").parent_path();
  put(moonshine / "uncached_decode.onnx", moonshine / "encode.onnx");
  EXPECT_THAT(hear(moonshine / "model.gguf", sound(1)), HasSubstr("the model failed: "))
      << "not silence, as the library has it";
}

TEST_F(NeuralModelTest, WithoutTheirLibrariesTheSimpleModelStillWorks) {
  // The worker is copied alone, beside an empty "speech" folder, so it finds none of the libraries
  // that lie with the real one. The new engine replaces the one that the fixture started.
  const fs::path program = folder / "program";
  fs::create_directories(program / "speech");
  fs::copy_file(worker(), program / "worker");
  engine = start(program / "worker");
  EXPECT_THAT(hear(model("gigaam", "word"), sound(1)),
              HasSubstr("sherpa-onnx, which isn't installed"));
  EXPECT_THAT(hear(model("whisper", "word"), sound(1)),
              HasSubstr("onnxruntime, which isn't installed"));

  // These files belong to the system's PocketSphinx package; without them the last check fails.
  const std::string parts = "/usr/share/pocketsphinx/model/en-us/";
  const auto english = models::describe_model(
      R"({"general.architecture":"pocketsphinx","general.languages":["en"],"sphinx.hmm":")" +
      parts + R"(en-us","sphinx.dict":")" + parts + R"(cmudict-en-us.dict","sphinx.lm":")" + parts +
      R"(en-us.lm.bin"})");
  ASSERT_TRUE(base::replace_file(folder / "en.gguf", *english));
  EXPECT_EQ(hear(folder / "en.gguf", tests::spoken("I think I am going home")),
            "I think I am going home");
}

}  // namespace
}  // namespace quillvox::engine
