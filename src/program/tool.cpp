/*
 * Does the command line's work from start to end: starts the engine, prints the lists that were
 * asked for, then reads a WAV file, loads a model and reports its text and timings. `run_tool`
 * prepares the environment and calls `run`, which hands the steps to the helpers. A failure ends
 * in `fail`, which writes its line to standard error and passes on the exit status. Lists can be
 * combined with a transcription, which then follows them. The file and the model's name are
 * checked before a model is loaded, as loading is the slow part.
 */
#include "program/tool.h"

#include <sndfile.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <expected>
#include <memory>

#include "base/data_folders.h"
#include "base/files.h"
#include "base/log.h"
#include "base/product.h"
#include "program/tool_model.h"
#include "speech/engine/device_lists.h"
#include "speech/engine/supervisor.h"
#include "speech/models/hub.h"
#include "speech/models/model_manager.h"
#include "speech/pack/place.h"
#include "store/settings/settings_store.h"

namespace quillvox::program {
namespace {

namespace fs = std::filesystem;

constexpr char kEngineName[] = "Quillvox";

// `run_tool` returns these numbers unchanged as the exit status, so another value here changes
// what a calling script sees.
enum Status { kDone = 0, kFailed = 1, kBadInput = 2 };

Status fail(Status status, const std::string& text) {
  std::fprintf(stderr, "error: %s\n", text.c_str());
  return status;
}

// The line goes into the stream's buffer; `run_tool` flushes it before it answers.
void print(const std::string& line) {
  std::fputs((line + '\n').c_str(), stdout);
}

std::string two_decimals(double number) {
  char text[32];
  std::snprintf(text, sizeof text, "%.2f", number);
  return text;
}

// ---- Sound files ----

std::string describe_format(const SF_INFO& info) {
  struct Samples {
    int format;
    const char* text;
  };
  static constexpr Samples kSamples[] = {
      {SF_FORMAT_PCM_U8, "8-bit Int"},   {SF_FORMAT_PCM_16, "16-bit Int"},
      {SF_FORMAT_PCM_24, "24-bit Int"},  {SF_FORMAT_PCM_32, "32-bit Int"},
      {SF_FORMAT_FLOAT, "32-bit Float"}, {SF_FORMAT_DOUBLE, "64-bit Float"},
  };
  // The mask cuts off the container's bits, so that the sample format is compared alone. A stereo
  // file from a CD gives "44100 Hz / 2 ch / 16-bit Int"; a format that isn't in the table is
  // called compressed.
  const auto samples =
      std::ranges::find(kSamples, info.format & SF_FORMAT_SUBMASK, &Samples::format);
  return std::to_string(info.samplerate) + " Hz / " + std::to_string(info.channels) + " ch / " +
         (samples == std::end(kSamples) ? "compressed" : samples->text);
}

// The samples of a recording at 16 kHz, or what is wrong with the file.
std::expected<std::vector<float>, std::string> read_wav(const fs::path& path) {
  // Asked first because the system's reason, such as a missing file or a lack of permission, tells
  // the user more than the library's.
  if (access(path.c_str(), R_OK) != 0) {
    return std::unexpected("cannot open " + path.string() + ": " + std::strerror(errno));
  }
  // Zeroed, as the library wants the format to be 0 when it opens a file for reading.
  SF_INFO info{};
  // The deleter isn't called for a null handle, so a failed open needs no care of its own.
  const std::unique_ptr<SNDFILE, int (*)(SNDFILE*)> file(sf_open(path.c_str(), SFM_READ, &info),
                                                         sf_close);
  const int container = info.format & SF_FORMAT_TYPEMASK;
  const bool is_wav = container == SF_FORMAT_WAV || container == SF_FORMAT_WAVEX;
  if (!file || !is_wav) {
    // After a failed open there is no handle to ask; with null the library tells why the last open
    // failed.
    return std::unexpected("cannot open " + path.string() + ": " +
                           (file ? "it is no WAV file" : sf_strerror(nullptr)));
  }
  // Nothing is converted here, neither rate nor channels nor sample format, so a file that differs
  // in one of them is refused, and the error names what it has.
  if (info.samplerate != int(engine::kSampleRate) || info.channels != 1 ||
      (info.format & SF_FORMAT_SUBMASK) != SF_FORMAT_PCM_16) {
    return std::unexpected("expected 16 kHz mono 16-bit PCM WAV, got " + describe_format(info));
  }
  // With one channel, as checked above, a frame is one sample. The frame count therefore sizes the
  // buffer and is also what a complete read answers.
  std::vector<std::int16_t> pcm(info.frames);
  if (sf_read_short(file.get(), pcm.data(), info.frames) != info.frames) {
    return std::unexpected("failed to read " + path.string() + ": " + sf_strerror(file.get()));
  }
  std::vector<float> samples(pcm.size());
  // 32767 becomes exactly 1.0, while -32768 lands a little below -1, at about -1.00003.
  std::ranges::transform(pcm, samples.begin(), [](std::int16_t value) { return value / 32767.0f; });
  return samples;
}

// ---- Lists ----

Status list_devices(engine::EngineSupervisor& engine) {
  const auto devices = engine.probe_devices();
  if (!devices) {
    return fail(kFailed, "compute devices could not be listed (see the log for why)");
  }
  const std::string name = kEngineName;
  // An engine without devices is an answer, not a failure: the status stays `kDone`.
  print(devices->empty() ? "No " + name + " compute devices registered."
                         : name + " compute devices:");
  for (const auto& line : engine::format_device_lines(*devices)) print("  " + line);
  return kDone;
}

void list_models(const std::vector<models::ModelInfo>& models, bool json) {
  // Comes before the check for an empty list, so that a script gets JSON even when there are no
  // models.
  if (json) return print(records::to_json(models, records::Layout::Indented));
  if (models.empty()) return print("No models available.");
  // The longest id sets the column, so the subtraction below can't go under zero. With ids of 4
  // and 9 bytes, the shorter one gets 5 spaces of padding and both names begin in the same place.
  std::size_t width = 0;
  for (const auto& model : models) width = std::max(width, model.id.size());
  print("Available models (✓ = installed):");
  for (const auto& model : models) {
    print(std::string("  ") + (model.is_downloaded ? "✓" : " ") + "  " + model.id +
          std::string(width - model.id.size(), ' ') + "  " + model.name +
          (model.is_recommended ? "  [recommended]" : ""));
  }
}

// ---- Transcription ----

struct Report {  // keys in alphabetical order
  double audio_secs = 0;
  // The shortest of `transcribe_ms`. It is 0 when a run took less than a millisecond, and `rtf`
  // then stays 0 too.
  std::uint64_t best_ms = 0;
  // Empty when the engine names no backend; the plain output then shows "?".
  std::optional<std::string> bound_backend;
  std::uint64_t load_ms = 0;
  std::string model;
  std::string requested_device;
  double rtf = 0;  // seconds of audio in a second
  std::string text;
  std::vector<std::uint64_t> transcribe_ms;
};
RECORD(Report, FIELD(audio_secs), FIELD(best_ms), FIELD(bound_backend), FIELD(load_ms),
       FIELD(model), FIELD(requested_device), FIELD(rtf), FIELD(text), FIELD(transcribe_ms))

class Stopwatch {
 public:
  // Whole milliseconds, rounded down, from a clock that doesn't jump when the system's time is
  // set.
  std::uint64_t milliseconds() const {
    const auto passed = std::chrono::steady_clock::now() - start_;
    return std::chrono::duration_cast<std::chrono::milliseconds>(passed).count();
  }

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// A line on the terminal that is gone in the end.
class ProgressLine {
 public:
  explicit ProgressLine(std::size_t samples) : samples_(samples) { show(0); }
  ~ProgressLine() {
    // Goes back to the line's start and clears it, so that what is printed next doesn't mix with
    // the percentage.
    if (is_shown_) std::fputs("\r\033[K", stderr);
  }
  void show(std::size_t done) const {
    // `is_shown_` is false for an empty recording, which keeps this from dividing by zero. 8000 of
    // 32000 samples give 25.
    if (is_shown_) std::fprintf(stderr, "\rTranscribing: %zu %%", 100 * done / samples_);
  }

 private:
  const std::size_t samples_;
  // Uses `samples_`, so it has to be declared after it. Output that goes to a file or a pipe gets
  // no progress.
  const bool is_shown_ = samples_ > 0 && isatty(STDERR_FILENO);
};

Status transcribe_file(const CliArgs& args, const std::string& id, ToolModel& model,
                       const std::vector<float>& samples) {
  Report report{.audio_secs = double(samples.size()) / engine::kSampleRate, .model = id};
  report.requested_device =
      args.device_index ? "index " + std::to_string(*args.device_index) : "settings";

  const Stopwatch loading;
  const auto loaded = model.load(id, args.device_index);
  if (!loaded) return fail(kFailed, "load_model('" + id + "') failed: " + loaded.error());
  report.load_ms = loading.milliseconds();
  if (!loaded->backend.empty()) report.bound_backend = loaded->backend;

  // A missing count and a count of 0 both mean one run. `transcribe_ms` is thus not empty when its
  // minimum is taken.
  const std::size_t runs = std::max<std::size_t>(args.repeat.value_or(1), 1);
  for (std::size_t run = 1; run <= runs; ++run) {
    // The engine may no longer hold the model after an earlier run. Loading it again happens
    // before the stopwatch starts, so it counts neither as transcription nor in `load_ms`.
    if (!model.is_loaded()) {
      if (auto again = model.load(id, args.device_index); !again) {
        return fail(kFailed,
                    "reload before run " + std::to_string(run) + " failed: " + again.error());
      }
    }
    const Stopwatch transcribing;
    // The inner function ends the progress line's life before an error or a result is printed.
    const auto text = [&] {
      const ProgressLine progress(samples.size());
      return model.transcribe(samples, [&](std::size_t done) { progress.show(done); });
    }();
    if (!text) return fail(kFailed, "transcribe failed: " + text.error());
    report.transcribe_ms.push_back(transcribing.milliseconds());
    // With several runs, the last one's text is reported, whichever was the fastest.
    report.text = *text;
  }
  report.best_ms = std::ranges::min(report.transcribe_ms);
  // 30 seconds of audio in 1500 ms give 20.
  if (report.best_ms > 0) report.rtf = report.audio_secs / (double(report.best_ms) / 1000);

  if (args.json) {
    print(records::to_json(report));
  } else {
    print("model=" + id + " device=" + report.requested_device +
          " backend=" + report.bound_backend.value_or("?") +
          " audio=" + two_decimals(report.audio_secs) + "s load=" + std::to_string(report.load_ms) +
          "ms best=" + std::to_string(report.best_ms) + "ms rtf=" + two_decimals(report.rtf) + "x");
    print("text: " + report.text);
  }
  return kDone;
}

Status run(const CliArgs& args) {
  auto engine = engine::EngineSupervisor::start({});
  if (!engine) return fail(kFailed, engine.error());
  if (args.list_devices) {
    const Status status = list_devices(**engine);
    // With the device list alone, the tool ends here and doesn't touch the models' folder. A list
    // that failed ends it too, even if a file was to follow.
    if (status != kDone || !args.transcribe_file) return status;
  }

  const auto folder = base::make_private_folders(base::data_root() / "models");
  if (!folder) {
    return fail(kFailed, "the folder " + (base::data_root() / "models").string() +
                             " can't be used: " + std::string(file_error_text(folder.error())));
  }
  const auto packs = [] {
    return pack::recognition_models(pack::places_of(base::data_root()), base::kVersion);
  };
  models::ModelManager models(
      {.folder = *folder, .packs = packs},
      models::read_hub(base::executable_path().replace_filename("deployment.json")).catalog);
  if (args.list_models) {
    list_models(models.get_available_models(), args.json);
    if (!args.transcribe_file) return kDone;
  }
  // Reached without a file only when no list was asked for either, so there was nothing to do.
  if (!args.transcribe_file) return fail(kBadInput, "no file to transcribe (--transcribe-file)");

  const auto samples = read_wav(*args.transcribe_file);
  if (!samples) return fail(kBadInput, samples.error());

  // A new installation's settings are for the application to write.
  settings::SettingsStore settings(folder->parent_path());
  if (fs::exists(folder->parent_path() / "settings_store.json")) (void)settings.open();
  // The model given on the command line wins over the one that the settings select.
  const std::string model =
      args.model.value_or(models.model_in_use(settings.get_settings()->selected_model));
  if (model.empty()) {
    return fail(kBadInput, "no model selected (pass --model or pick one in the app)");
  }
  // Keeps a reference to `models`, which therefore has to be declared before it and live longer.
  ToolModel tool_model(models, settings.get_settings(), *engine);
  return transcribe_file(args, model, tool_model, *samples);
}

}  // namespace

int run_tool(const CliArgs& args) {
  // What the application has fetched, unless the user names another place.
  setenv("HF_HOME", base::model_cache_path().c_str(), 0);
  base::set_console_log_level(base::LogLevel::Warn);
  Status status;
  try {
    status = run(args);
  } catch (const std::exception& error) {
    // An exception becomes a line and a status like other failures, instead of ending the process
    // abruptly.
    status = fail(kFailed, std::string("headless transcription panicked: ") + error.what());
  }
  // Buffered output may meet a full disk or a closed pipe only now. That turns success into
  // failure, but an earlier failure keeps its own status.
  if (std::fflush(stdout) != 0 && status == kDone) {
    status = fail(kFailed, "the results could not be written");
  }
  return status;
}

}  // namespace quillvox::program
