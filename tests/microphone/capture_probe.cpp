// capture-probe SECONDS OUT.wav: records the default microphone as a dictation does, and says what
// it saw. For finding out why a user's microphone gives trouble.
#include <sndfile.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <thread>

#include "system/microphone/recorder.h"

using namespace quillvox;
using Clock = std::chrono::steady_clock;

namespace {

// Writes chunks to the file as they arrive and notes when the first and the last came. It doesn't
// own the file, which must stay open until the recorder has stopped delivering.
class WavSink final : public microphone::SampleSink {
 public:
  explicit WavSink(SNDFILE* file) : file_(file) {}
  void deliver(const microphone::AudioChunk& chunk) override {
    if (!first_) first_ = Clock::now();
    last_ = Clock::now();
    // The file has one channel, so a frame is one sample.
    sf_writef_float(file_, chunk.samples.data(), sf_count_t(chunk.frames));
  }
  std::optional<Clock::time_point> first_, last_;

 private:
  SNDFILE* file_;
};

double milliseconds(Clock::duration time) {
  return std::chrono::duration<double, std::milli>(time).count();
}

}  // namespace

int main(int count, char** arguments) {
  char* end = nullptr;
  const double seconds = count == 3 ? std::strtod(arguments[1], &end) : 0;
  // The negated comparison also turns away NaN. With a wrong number of arguments seconds is 0, and
  // the test ends before it reads through the null end. *end catches trailing text such as "5s".
  if (!(seconds > 0) || *end || !std::isfinite(seconds)) {
    std::fprintf(stderr, "usage: capture-probe SECONDS OUT.wav\n");
    return 2;
  }

  auto& backend = microphone::shared_microphones();
  if (auto devices = backend.list_input_devices()) {
    for (auto& device : *devices) {
      std::printf("%c %s (%s), %d channels\n", device.is_default ? '*' : ' ', device.name.c_str(),
                  device.id.c_str(), device.default_channels);
    }
  } else {
    // Not fatal: opening the default microphone may work without a list.
    std::fprintf(stderr, "no list of microphones: %s\n", devices.error().message.c_str());
  }

  const microphone::RecorderOptions options;
  // Taken before opening, so the time to the first chunk includes the opening itself.
  const auto begun = Clock::now();
  auto recorder = microphone::Recorder::open(
      backend, options, [](const microphone::MicrophoneFailure& failure) {
        std::fprintf(stderr, "failed: %s\n", failure.text().c_str());
      });
  if (!recorder) {
    std::fprintf(stderr, "cannot open: %s\n", recorder.error().text().c_str());
    return 1;
  }

  SF_INFO format{};
  format.samplerate = int(options.sample_rate);
  format.channels = 1;  // the mean of all
  format.format = SF_FORMAT_WAV | SF_FORMAT_PCM_16;
  // Created only after the microphone is open, so a failed opening leaves an existing file
  // untouched.
  std::unique_ptr<SNDFILE, decltype(&sf_close)> file(sf_open(arguments[2], SFM_WRITE, &format),
                                                     sf_close);
  if (!file) {
    std::fprintf(stderr, "cannot write %s: %s\n", arguments[2], sf_strerror(nullptr));
    return 1;
  }
  auto sink = std::make_shared<WavSink>(file.get());
  if (auto started = (*recorder)->start(sink); !started) {
    std::fprintf(stderr, "cannot start: %s\n", started.error().text().c_str());
    return 1;
  }
  std::this_thread::sleep_for(std::chrono::duration<double>(seconds));
  // Taken before stop(), which may still deliver what was recorded. The last chunk's time is
  // negative if nothing came after this.
  const auto stopped = Clock::now();
  auto outcome = (*recorder)->stop();
  if (!outcome) {
    std::fprintf(stderr, "recording lost: %s\n", outcome.error().text().c_str());
    // Leaves without destructors, which would close the file under a sink that is still writing.
    std::_Exit(1);  // the sink may still be writing
  }
  std::printf("%.3f s recorded, %llu frames dropped, %llu overruns\n",
              double(outcome->frames_delivered) / format.samplerate,
              static_cast<unsigned long long>(outcome->dropped_frames),
              static_cast<unsigned long long>(outcome->overruns));
  // Read only after a successful stop. Both times are set by the first chunk, so checking one is
  // enough.
  if (sink->first_) {
    std::printf("first chunk %.1f ms after opening, last %.1f ms after the stop\n",
                milliseconds(*sink->first_ - begun), milliseconds(*sink->last_ - stopped));
  }
  // Scripts can rely on the exit code: a recording that didn't end cleanly fails, too.
  return outcome->clean_end() ? 0 : 1;
}
