// quillvox-pack: makes the speech pack that the program beside it dictates with.

#include <CLI/CLI.hpp>
#include <csignal>
#include <cstdio>
#include <string_view>

#include "base/data_folders.h"
#include "engine/neural_model.h"
#include "engine/supervisor.h"
#include "engine/worker.h"
#include "preparation/pack_builder.h"

namespace {

// Ends where the list from neural_kinds() goes on: main joins this text, that list and kAfterwards
// into the footer of the help.
const std::string kModelFolder = R"(
The folder holds the files of a model that sherpa-onnx runs, as they are published, and two more:
its licence, called LICENSE, and a description, called NAME.model.json, which says what is what:

  {"general.architecture": "whisper",
   "general.name": "Whisper small",
   "general.languages": ["en", "ru"],
   "onnx.encoder": "small-encoder.int8.onnx",
   "onnx.decoder": "small-decoder.int8.onnx",
   "onnx.tokens": "small-tokens.txt"}

The kinds of models ("general.architecture"), and what each names besides "onnx.tokens":

)";
constexpr char kAfterwards[] = R"(
A Whisper model may name "onnx.features" as well, the network that turns samples into what its
encoder takes. Without it Quillvox uses its own, which suits all published ones.

Quillvox uses the model from its next start on. If it is running, it refuses the next dictation,
checks the model, and then dictates with it. To go back to the one that came with it, delete the
folder speech-pack and build again.)";

// Loads the model as a dictation would, and lets it hear a second of nothing. What a speech library
// itself says of a model that it can't use appears on standard error.
std::expected<void, std::string> try_model(const std::filesystem::path& model) {
  using namespace quillvox::engine;
  // The trial runs without the GPU, so a model that passes has shown only that it works on the
  // processor.
  SupervisorOptions options{.gpu_enabled = false};
  options.worker.keep_errors = true;
  const auto supervisor = EngineSupervisor::start(std::move(options));
  if (!supervisor) return std::unexpected(supervisor.error());
  if (auto loaded = (*supervisor)->load({.path = model}); !loaded) {
    return std::unexpected("the model can't be used: " + loaded.error().text());
  }
  // As many samples as the rate has in a second, so exactly one second of sound.
  std::vector<float> noise(kSampleRate);
  // A faint saw instead of plain zeros: the remainder is taken first, so sample 6 is 0.0006,
  // sample 7 is 0 again and sample 13 is 0.0006.
  for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = i % 7 * 0.0001f;
  // Only an error counts. Whatever text the model makes of the noise is dropped.
  if (auto heard = (*supervisor)->transcribe({.samples = noise}); !heard) {
    return std::unexpected("the model recognises nothing: " + heard.error().text());
  }
  return {};
}

}  // namespace

// Fills the sources with defaults found beside the executable, lets the options replace them, and
// hands all to build_pack. The status is 0 once the pack is built, 1 when the voice-activity model
// is missing or the build fails, and the parser's own when the options are wrong.
int main(int count, char** values) {
  namespace base = quillvox::base;
  using namespace quillvox::preparation;
  // Has to come before the options are read: the parser knows no such option and would refuse it,
  // and MODEL would be missing.
  if (count > 1 && values[1] == std::string_view("--transcribe-worker")) {
    return quillvox::engine::run_transcribe_worker();
  }
  // Writing to a pipe whose reader has gone then fails with an error, where the signal would end
  // this process without a message.
  std::signal(SIGPIPE, SIG_IGN);

  // The defaults hang on where the executable lies, not on the folder the user calls it from.
  const auto here = base::executable_path().parent_path();
  PackSources sources;
  sources.vad = here / "speech/silero_vad.onnx";
  sources.vad_license = here / "speech/licences/silero-vad.txt";
  // build_pack gets the trial as a function, so the pack builder itself needs no engine
  // supervisor.
  sources.try_model = try_model;
  // The signing key lies next to the user's key and not beside the program, so replacing the
  // program's folder leaves it alone.
  sources.signing_key = base::user_key_path().parent_path() / "pack-signing.key";
  auto pack = here / "speech-pack";
  auto deployment = here / "deployment.json";

  CLI::App app("Makes the Quillvox in this folder dictate with a speech model of your own",
               "quillvox-pack");
  app.footer(kModelFolder + quillvox::engine::neural_kinds() + kAfterwards);
  app.add_option("MODEL", sources.model, "Folder with the model; see below")->required();
  app.add_option("--vad", sources.vad, "Voice-activity model")->capture_default_str();
  app.add_option("--vad-license", sources.vad_license, "Its licence text")->capture_default_str();
  app.add_option("--key", sources.signing_key, "Signing key; made when it isn't there")
      ->capture_default_str();
  app.add_option("--pack", pack, "Where the pack goes")->capture_default_str();
  app.add_option("--deployment", deployment, "Where the program reads whom to trust")
      ->capture_default_str();
  app.add_flag("--keep-others", sources.keep_others,
               "Do nothing when there is a pack that another key has signed");
  // This macro returns from main by itself, with 0 after the help was asked for and with another
  // status after a wrong option.
  CLI11_PARSE(app, count, values);
  // A relative path counts from the folder that the user is in, so it is settled here, before any
  // work begins.
  for (auto* path : {&sources.model, &sources.signing_key, &pack, &deployment}) {
    *path = std::filesystem::absolute(*path);
  }

  // Looked at only after the options, since --vad may name another file.
  if (!std::filesystem::exists(sources.vad)) {
    std::fprintf(stderr,
                 "%s is missing. ./run fetches it, and what runs such models, as soon as there is "
                 "a network connection.\n",
                 sources.vad.c_str());
    return 1;
  }
  if (auto built = build_pack(sources, pack, deployment); !built) {
    std::fprintf(stderr, "%s\n", built.error().c_str());
    return 1;
  }
  return 0;
}
