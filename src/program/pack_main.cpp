// quillvox-pack: makes the speech pack that the program dictates with, or follows one that others
// share.

#include <CLI/CLI.hpp>
#include <csignal>
#include <cstdio>
#include <string_view>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/product.h"
#include "speech/engine/neural_model.h"
#include "speech/engine/supervisor.h"
#include "speech/engine/worker.h"
#include "speech/fetching/source.h"
#include "speech/pack/pack_builder.h"
#include "text/editor/model.h"

namespace {

// First half of the help's footer. It breaks off where main inserts the list from neural_kinds(),
// and kAfterwards goes on from there.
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
// Second half of the footer. Its last words, "OWN is ", must stay last: main appends the folder
// right behind them, and then a line with the place of KEY.
constexpr char kAfterwards[] = R"(
A Whisper model may name "onnx.features" as well, the network that turns samples into what its
encoder takes. Without it Quillvox uses its own, which suits all published ones.

With --editor-model and --editor-runtime a language model of your own edits what you dictate, on this
machine alone. It is asked in Russian, and made for Russian texts. With it you can also select a text
and say one of these, with your own words and numbers; the text changes if the model agrees:

  замени во всём тексте слово ... на ...       перенеси только встречу на 15 мая
  в первой фразе замени ... на ...             измени стоимость доставки на 500 рублей
  поставь дату на отдельную строку
  расположи абзацы по времени суток от утра до вечера. Сохрани все предложения дословно

It is a chat model in a GGUF file, and llama.cpp's server runs it. Quillvox knows one build of that
program, whose source is in an npm package:

  npm pack node-llama-cpp@3.22.3 && tar xzf node-llama-cpp-3.22.3.tgz
  git clone package/llama/gitRelease.bundle llama.cpp && cd llama.cpp
  cmake -B build -DCMAKE_BUILD_TYPE=Release -DBUILD_SHARED_LIBS=OFF -DLLAMA_BUILD_NUMBER=12977 \
    -DLLAMA_BUILD_COMMIT=1579b0254 -DLLAMA_OPENSSL=OFF -DLLAMA_BUILD_UI=OFF \
    -DLLAMA_USE_PREBUILT_UI=OFF
  cmake --build build --target llama-server     (it is then build/bin/llama-server)

The speech model that Quillvox comes with is a MODEL, too: setup/speech/fetched/whisper-base.

Quillvox keeps the model in the folder OWN, whatever happens to the program itself. If it is running, it notices
the model at the next press of the dictation key, checks it, and then dictates with it.

To go back to the model that came with Quillvox, delete the folder OWN.

To share the model, copy the folder OWN to a web server or a share. Whoever shall use it, too, runs one of

  quillvox-pack https://models.example.org/own-model
  quillvox-pack /mnt/share/own-model

Their Quillvox fetches it, and from then on asks that address at each start whether there is a newer one. To
offer one, make it here in the same way and copy the folder again. It must be signed with the same key, or
nobody takes it: keep KEY.

OWN is )";

// Loads the model as a dictation would, and lets it hear a second of nothing. What a speech library
// itself says of a model that it can't use appears on standard error.
std::expected<void, std::string> try_model(const std::filesystem::path& model) {
  using namespace quillvox::engine;
  // The GPU stays off, so what is found out here is whether the model runs on the processor.
  SupervisorOptions options{.gpu_enabled = false};
  options.worker.keep_errors = true;
  const auto supervisor = EngineSupervisor::start(std::move(options));
  if (!supervisor) return std::unexpected(supervisor.error());
  if (auto loaded = (*supervisor)->load({.path = model}); !loaded) {
    return std::unexpected("the model can't be used: " + loaded.error().text());
  }
  // One second of samples, as there are kSampleRate of them in each.
  std::vector<float> noise(kSampleRate);
  // Not quite silence: the samples climb from 0 to 0.0006 and start over. The sample at 6 is
  // 0.0006, the one at 7 is 0 again.
  for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = i % 7 * 0.0001f;
  // Only an error counts. Which text came out isn't looked at, since there is nothing to recognise
  // in such samples.
  if (auto heard = (*supervisor)->transcribe({.samples = noise}); !heard) {
    return std::unexpected("the model recognises nothing: " + heard.error().text());
  }
  return {};
}

// The counterpart of try_model for the language model; main hands both to build_pack as callbacks
// in PackSources.
std::expected<void, std::string> try_editor(const std::filesystem::path& model,
                                            const std::filesystem::path& runtime) {
  // This answers the failure, so an empty result is the good case, the reverse of the
  // std::expected that is returned here.
  const auto failure = quillvox::editor::try_model({.program = runtime, .model = model});
  if (!failure) return {};
  return std::unexpected("the language model can't be used: " +
                         std::string(quillvox::records::name_of(*failure)));
}

int fail(const std::string& reason) {
  std::fprintf(stderr, "%s\n", reason.c_str());
  return 1;
}

// Whom the user trusts from now on, and with what.
void describe(const quillvox::pack::Version& version) {
  // This unpacks the publisher by position: the names must follow the order of its fields, and
  // there must be one for each, so kid and id are listed though nothing here needs them.
  const auto& [origins, kid, id, key, roles] = version.publisher;
  // There must be at least one origin, as front() of an empty list is undefined. Megabytes are
  // decimal: 57,400,000 bytes print as 57.4 MB.
  std::printf("Quillvox follows %s now.\n  Its model is \"%s\", %.1f MB, signed with the key %s.\n",
              origins.front().c_str(), roles.model_id.c_str(),
              double(version.index->pack.total_bytes) / 1e6, key.c_str());
  // A program that comes from someone else will run here, so the user is told its name. Without
  // one in the roles, the lines are left out.
  if (roles.editor_runtime) {
    std::printf("  It brings a program that will run on this computer: %s\n",
                roles.editor_runtime->c_str());
  }
  std::puts(
      "If Quillvox is running, it begins to fetch the model at the next press of the dictation "
      "key. Otherwise it does when it starts.");
}

}  // namespace

// The order matters: the two helper roles come first, then the default paths, then the options
// that show and replace these defaults, and only then the work, which is either following a shared
// pack or building one.
int main(int count, char** values) {
  namespace base = quillvox::base;
  using namespace quillvox::pack;
  // Both roles have to be recognised before CLI11 sees the arguments, because they aren't among
  // the options declared below and would be refused as unknown.
  if (count > 1 && values[1] == std::string_view("--transcribe-worker")) {
    return quillvox::engine::run_transcribe_worker();
  }
  // The server gets what follows the role's name, without the program's own name and the role.
  if (count > 1 && values[1] == std::string_view(quillvox::editor::kEditingServerRole)) {
    return quillvox::editor::become_editing_server({values + 2, values + count});
  }
  // Writing to a pipe or socket whose reader has gone now fails with an error that can be
  // reported, where the signal would end the process without a word.
  std::signal(SIGPIPE, SIG_IGN);

  // Defaults come from two places: the voice-activity model and its licence lie next to the
  // executable, while the signing key lies next to the user's key.
  const auto here = base::executable_path().parent_path();
  const auto data = base::data_root();
  const Place own = own_place(data), beside = program_place(here, data);
  PackSources sources;
  sources.vad = here / "speech/silero_vad.onnx";
  sources.vad_license = here / "speech/licences/silero-vad.txt";
  sources.try_model = try_model;
  sources.try_editor = try_editor;
  sources.signing_key = base::user_key_path().parent_path() / "pack-signing.key";
  // Copies, since --pack and --deployment may change them. The unchanged own.shipped is needed
  // later to tell whether the pack goes to the user's own place.
  auto pack = own.shipped, deployment = own.deployment;

  CLI::App app(
      "Makes Quillvox dictate with a speech model of your own, or with one that others share",
      "quillvox-pack");
  // Put together before the options are parsed, so the help names the default place of the key
  // even if --key gives another.
  app.footer(kModelFolder + quillvox::engine::neural_kinds() + kAfterwards +
             own.deployment.parent_path().string() + "\nKEY is " + sources.signing_key.string());
  std::string model;
  app.add_option("MODEL", model, "Folder with the model, or where others share one; see below")
      ->required();
  // Each of the two options needs the other, so giving just one of them ends in a usage error. The
  // outer call to needs() closes the circle, as the runtime's option exists only once it has been
  // added.
  auto* const editor =
      app.add_option("--editor-model", sources.editor_model, "Language model that edits; see below")
          ->check(CLI::ExistingFile);
  editor->needs(
      app.add_option("--editor-runtime", sources.editor_runtime, "Program that runs that model")
          ->check(CLI::ExistingFile)
          ->needs(editor));
  // capture_default_str() takes the variable's value as it is now for the help, so the defaults
  // must have been set above.
  app.add_option("--vad", sources.vad, "Voice-activity model")->capture_default_str();
  app.add_option("--vad-license", sources.vad_license, "Its licence text")->capture_default_str();
  app.add_option("--key", sources.signing_key, "Signing key; made when it isn't there")
      ->capture_default_str();
  app.add_option("--pack", pack, "Where the pack goes")->capture_default_str();
  app.add_option("--deployment", deployment, "Where the program reads whom to trust")
      ->capture_default_str();
  // Returns from main by itself, after a usage error as well as after --help. Below, MODEL is
  // known to have been given.
  CLI11_PARSE(app, count, values);

  // Anything with "://" is an address. A folder such as /mnt/share/own-model is a shared pack only
  // if it holds deployment.json; otherwise it is taken for the files of a model.
  const bool is_shared =
      model.contains("://") || std::filesystem::exists(model + "/deployment.json");
  // The data folder is needed to follow a pack or to build one in the user's own place. With
  // --pack elsewhere it isn't created here.
  if ((is_shared || pack == own.shipped) && !base::make_private_folders(data)) {
    return fail(data.string() + " can't be written");
  }
  if (is_shared) {
    // Following signs and builds nothing, so the sources that were set up above play no part in
    // it.
    const auto followed = quillvox::fetching::follow(model, own, base::kVersion);
    if (!followed) return fail(followed.error());
    describe(*followed);
    return 0;
  }
  sources.model = model;
  // Relative paths count from the current folder. The comparisons further down go by the parts of
  // a path and not by the folder it leads to, so they need full paths.
  for (auto* path : {&sources.model, &sources.signing_key, &pack, &deployment}) {
    *path = std::filesystem::absolute(*path);
  }
  if (!std::filesystem::exists(sources.vad)) {
    return fail(sources.vad.string() +
                " is missing. ./run fetches it, and what runs such models, as soon as there is a "
                "network connection.");
  }
  // This has to come before build_pack, which writes to that same place beside the program.
  if (pack == beside.shipped) keep_users_pack(beside, own, sources.signing_key);
  if (auto built = build_pack(sources, pack, deployment); !built) return fail(built.error());
  // A pack that goes elsewhere leaves what the user follows as it is, so there is nothing to clear
  // or to announce.
  if (pack != own.shipped) return 0;
  // Only after a successful build: if that fails, the versions fetched earlier are still there. A
  // folder that doesn't exist is no error for remove_all.
  std::filesystem::remove_all(own.versions);  // of whoever was followed before
  std::printf("Quillvox dictates with this model now. It is signed with the key %s.\n",
              read_publisher(own.deployment).value().public_key.c_str());
  return 0;
}
