// transcribe-files [--word WORD]... MODEL FILE...: recognises recordings of 32-bit float samples at
// 16 kHz in a worker process, as somebody who has taught the program these words. Prints a line for
// each: the seconds it took, a tab, the text.
#include <chrono>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "speech/engine/supervisor.h"
#include "speech/engine/worker.h"

int main(int count, char** arguments) {
  using namespace quillvox::engine;
  if (count > 1 && arguments[1] == std::string_view("--transcribe-worker")) {
    return run_transcribe_worker();
  }
  std::signal(SIGPIPE, SIG_IGN);
  RunOptions options{.spoken = {"en", "ru"}};  // as for a new user
  int next = 1;
  for (; next + 1 < count && arguments[next] == std::string_view("--word"); next += 2) {
    options.vocabulary.push_back(arguments[next + 1]);
  }
  auto supervisor = EngineSupervisor::start({});
  if (!supervisor || next == count) return 1;
  if (auto loaded = (*supervisor)->load({.path = arguments[next]}); !loaded) {
    std::printf("%s\n", loaded.error().text().c_str());
    return 1;
  }
  for (int i = next + 1; i < count; ++i) {
    std::vector<float> samples(std::filesystem::file_size(arguments[i]) / sizeof(float));
    std::ifstream(arguments[i], std::ios::binary)
        .read(reinterpret_cast<char*>(samples.data()), samples.size() * sizeof(float));
    const auto start = std::chrono::steady_clock::now();
    auto result = (*supervisor)->transcribe({.samples = samples, .options = options});
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    std::printf("%.3f\t%s\n", time.count(),
                result ? result->transcript.text.c_str() : result.error().text().c_str());
    std::fflush(stdout);
    if (!result) return 1;
  }
  return 0;
}
