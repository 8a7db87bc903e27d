/*
 * Runs EngineSupervisor against scripted models, with real child processes as workers that the
 * tests kill, stop or let hang. start() puts the scripted worker in place, transcribe() turns text
 * or error into one string, and children() reads the process ids from /proc, so that a test can
 * tell a worker that was kept from one that was replaced. A test that interferes with a run first
 * waits until the model's run counter shows that it has begun. Processes, threads and open files
 * are counted for the whole test process, so a test that left some behind would disturb those
 * after it in the same process.
 */
#include "speech/engine/supervisor.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "speech/engine/device_lists.h"
#include "support/eventually.h"
#include "support/scripted_model.h"

namespace quillvox::engine {
namespace {

using namespace std::chrono_literals;
using testing::Optional;
using tests::eventually;
using tests::Script;
using tests::ScriptedModel;
using Kind = WorkerError::Kind;

// Set while the globals are initialised, before any test runs. Writing to a worker that has been
// killed must come back as an error; with the default action the signal would end the test program
// instead.
const bool kNoSignal = signal(SIGPIPE, SIG_IGN) != SIG_ERR;

// Whatever worker the caller's options name is replaced by the scripted one, so the tests set only
// limits, times and the use of the GPU.
EngineHandle start(SupervisorOptions options = {}) {
  options.worker = tests::scripted_worker();
  auto supervisor = EngineSupervisor::start(std::move(options));
  EXPECT_TRUE(supervisor);
  return *supervisor;
}

const std::vector<float> kSecond(kSampleRate);

// An error comes back as its text behind "! ", so a single comparison tells both whether the
// request failed and why. A request without samples gets a second of silence.
std::string transcribe(EngineSupervisor& supervisor, TranscribeRequest request = {}) {
  if (request.samples.empty()) request.samples = kSecond;
  auto result = supervisor.transcribe(request);
  return result ? result->transcript.text : "! " + result.error().text();
}

// Our child processes.
std::vector<pid_t> children() {
  std::vector<pid_t> result;
  // The kernel lists children under the thread that started them, and the supervisor may start
  // workers from any thread, so the lists of all threads are joined. A killed child stays listed
  // until it has been waited for; an empty result therefore means collected, not just dead.
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    // A thread that ends in the meantime leaves a stream that doesn't open, which adds nothing.
    std::ifstream list(thread.path() / "children");
    for (pid_t child; list >> child;) result.push_back(child);
  }
  return result;
}

TEST(Supervisor, LoadsAndRecognises) {
  ScriptedModel model({.text = "hello"});
  auto supervisor = start();
  EXPECT_EQ(transcribe(*supervisor), "! no transcription model is loaded");
  auto info = supervisor->load({.path = model.path()});
  ASSERT_TRUE(info) << info.error().text();
  EXPECT_EQ(info->device, "Scripted graphics");
  EXPECT_THAT(supervisor->loaded_info(), Optional(*info));
  EXPECT_EQ(transcribe(*supervisor), "hello");

  const auto worker = children();
  // Loading the same model again must not start a new process. The ids are compared, as a count of
  // one would also fit a replaced worker.
  EXPECT_TRUE(supervisor->load({.path = model.path()}, supervisor->request_generation()));
  EXPECT_EQ(children(), worker) << "the loaded model is kept";

  EXPECT_TRUE(supervisor->unload());
  EXPECT_EQ(supervisor->loaded_info(), std::nullopt);
  EXPECT_TRUE(children().empty());
  EXPECT_EQ(supervisor->load({.path = "/no/model"}).error().text(),
            "Failed to load model: model load failed: load: no script (status 4)");
}

// The request is repeated once on a new worker when the first dies, and the caller sees only the
// text. The delay of two seconds leaves time to kill the worker in the middle of a run.
TEST(Supervisor, AKilledWorkerCostsNoText) {
  ScriptedModel model({.text = "hello", .delay_ms = 2000});
  auto supervisor = start({.gpu_enabled = false});
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  // The counter goes on across workers, so its value names the attempt: the first request makes
  // runs 1 and 2, the second request runs 3 and 4.
  const auto kill_in_run = [&](std::uintmax_t run) {
    ASSERT_TRUE(eventually([&] { return model.runs() == run; }));
    kill(children().at(0), SIGKILL);
  };
  auto text = std::async(std::launch::async, [&] { return transcribe(*supervisor); });
  kill_in_run(1);
  EXPECT_EQ(text.get(), "hello");
  EXPECT_EQ(model.runs(), 2u);

  // Killing the second try's worker as well: no third.
  text = std::async(std::launch::async, [&] { return transcribe(*supervisor); });
  // Run 3 is the second request's first try and run 4 its repetition. Both are lost, so the crash
  // is reported.
  kill_in_run(3);
  kill_in_run(4);
  EXPECT_EQ(text.get(), "! transcription worker crashed (signal: 9)");
  EXPECT_TRUE(children().empty());
}

TEST(Supervisor, AHangingWorkerIsGivenUpInProportionToTheAudio) {
  // The time allowed grows with the audio: 300 s for one second, 600 s for thirty. Scaled by 0.005
  // that is 1.5 s and 3 s of real waiting, which the lower bounds below check, while the message
  // names the unscaled limit.
  for (auto [seconds, limit] : {std::pair{1, "300s"}, {30, "600s"}}) {
    // Only the first run hangs, so the request after the timeout can succeed on the new worker.
    ScriptedModel model({.text = "late", .fault = "run hang", .faults = 1});
    auto supervisor = start({.gpu_enabled = false, .time_scale = 0.005});
    ASSERT_TRUE(supervisor->load({.path = model.path()}));
    const auto begin = std::chrono::steady_clock::now();
    const std::vector<float> audio(seconds * kSampleRate);
    EXPECT_EQ(transcribe(*supervisor, {.samples = audio}),
              std::string("! transcription worker did not respond within ") + limit);
    EXPECT_GE(std::chrono::steady_clock::now() - begin, seconds == 1 ? 1500ms : 3000ms);
    EXPECT_TRUE(children().empty());
    EXPECT_EQ(transcribe(*supervisor), "late") << "the next request gets a new worker";
  }
}

// Where it isn't the audio that takes long.
TEST(Supervisor, AWorkerThatDoesNothingIsReplacedSoon) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer has a thread in the worker that never rests";
#endif
  ScriptedModel model({.text = "hello", .fault = "run hang", .faults = 1});
  // The idle time is far shorter than the limit for the audio, so the hanging run is given up
  // early. Unlike after that limit, the request is then repeated, which makes two runs and still
  // gives the text.
  auto supervisor = start({.gpu_enabled = false, .idle_time = 500ms});
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  EXPECT_EQ(transcribe(*supervisor), "hello");
  EXPECT_EQ(model.runs(), 2u);

  // Not even the audio arrives.
  for (const pid_t worker : children()) kill(worker, SIGSTOP);
  const std::vector<float> audio(30 * kSampleRate);
  EXPECT_EQ(transcribe(*supervisor, {.samples = audio}), "hello");
}

TEST(Supervisor, GoesOnWithoutAFailingGpu) {
  // A script, the device asked for, the expected answer in the form of transcribe(), and whether
  // the model is on the GPU afterwards. An empty selector leaves the choice to the supervisor.
  struct Case {
    Script script;
    DeviceSelector device;
    const char* text;
    bool ends_on_gpu;
  };
  // Index 1 is the scripted graphics device; index 0 is the CPU, as the device list at the end of
  // these tests shows.
  const DeviceSelector pinned = DeviceAtIndex{1};
  const Case cases[] = {
      // After a crash the CPU takes over; a pinned device is never replaced.
      {{.text = "a", .fault = "run crash", .only_on_gpu = true}, {}, "a", false},
      {{.text = "b", .fault = "run crash"},
       pinned,
       "! transcription worker crashed (exit code: 42)",
       true},
      // A failure that the engine reports gets a second chance on the GPU, but not a third.
      {{.text = "c", .fault = "run backend", .faults = 1}, {}, "c", true},
      {{.text = "d", .fault = "run backend", .only_on_gpu = true}, {}, "d", false},
      // Other failures are the request's own and cost no worker.
      {{.text = "e", .fault = "run error"},
       {},
       "! operation aborted: run: as scripted (status 13)",
       true},
      {{.text = "f", .fault = "load crash", .only_on_gpu = true}, {}, "f", false},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.script.text);
    ScriptedModel model(test.script);
    // A new supervisor for each case, because one that has seen its GPU fail stays off it and
    // would spoil the cases that expect to end there.
    auto supervisor = start();
    auto loaded = supervisor->load({.path = model.path(), .device = test.device});
    ASSERT_TRUE(loaded) << loaded.error().text();
    EXPECT_EQ(transcribe(*supervisor), test.text);
    // Tells apart cases with the same kind of answer: "c" is repeated on the GPU, "d" ends on the
    // CPU after failing there again. In "f" it is the load that crashes, and load() itself still
    // succeeds.
    EXPECT_EQ(supervisor->loaded_info()->on_gpu, test.ends_on_gpu);
  }
}

TEST(Supervisor, AGpuThatFailedIsLeftAlone) {
  // The script fails once only, so another try on the GPU would work. That the second load still
  // reports the CPU shows that the supervisor remembers the failure.
  ScriptedModel model({.text = "a", .fault = "run crash", .faults = 1, .only_on_gpu = true});
  auto supervisor = start();
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  EXPECT_EQ(transcribe(*supervisor), "a");
  EXPECT_FALSE(supervisor->load({.path = model.path()})->on_gpu);
}

TEST(Supervisor, CancelStopsWhatRunsAndWhatWaits) {
  ScriptedModel model({.text = "hello", .delay_ms = 60'000});
  auto supervisor = start();
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  // Taken once, before either request starts. Should the second thread get to its request only
  // after the cancel, the old generation still marks it as cancelled; otherwise it would run for
  // the whole minute.
  const auto generation = supervisor->request_generation();
  auto run = [&] {
    return transcribe(*supervisor, {.samples = kSecond, .generation = generation});
  };
  auto running = std::async(std::launch::async, run);
  auto waiting = std::async(std::launch::async, run);
  // One run has begun and the other request has to wait its turn, so the cancel meets both states.
  ASSERT_TRUE(eventually([&] { return model.runs() == 1; }));
  supervisor->cancel();
  EXPECT_EQ(running.get(), "! cancelled");
  EXPECT_EQ(waiting.get(), "! cancelled");
  EXPECT_TRUE(children().empty());
  // No generation is involved here: a request whose own wanted() says no is answered as cancelled
  // too.
  EXPECT_EQ(transcribe(*supervisor, {.samples = kSecond, .wanted = [] { return false; }}),
            "! cancelled");
}

TEST(Supervisor, StopsWhatNobodyWantsAnyMore) {
  ScriptedModel model({.text = "hello", .delay_ms = 60'000});
  ScriptedModel stubborn({.text = "hello", .fault = "run hang", .faults = 1});
  auto supervisor = start();
  for (const ScriptedModel* each : {&model, &stubborn}) {
    ASSERT_TRUE(supervisor->load({.path = each->path()}));
    const auto worker = children();
    const auto begin = std::chrono::steady_clock::now();
    // Turns false as soon as the run has begun, so the request is dropped in the middle of it
    // without a call of cancel().
    const auto wanted = [&] { return each->runs() == 0; };
    EXPECT_EQ(transcribe(*supervisor, {.samples = kSecond, .wanted = wanted}), "! cancelled");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
    // The delayed model obeys the request to stop and keeps its process; the hanging one doesn't
    // and loses it. The comparison must hold for the first and fail for the second.
    EXPECT_EQ(children() == worker, each == &model) << "a model that stops stays loaded";
  }
  // The stubborn model was loaded last and has used up its one fault, so this answer comes from
  // it, on a new worker.
  EXPECT_EQ(transcribe(*supervisor), "hello");
}

TEST(Supervisor, ManyCancelledLoadsLeaveNothingBehind) {
  auto entries = [](const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  ScriptedModel model({.text = "hello"}), slow({.text = "late", .delay_ms = 60'000});
  auto supervisor = start();
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  // Counted with one model loaded. The same state is restored before the counts at the end, so
  // that the worker's own pipes and threads cancel out.
  const auto files = entries("/proc/self/fd"), threads = entries("/proc/self/task");
  std::chrono::steady_clock::duration slowest{};
  for (int round = 0; round < 200; ++round) {
    // The cancel meets every stage: the start of the worker, its load, the transcription.
    const auto generation = supervisor->request_generation();
    std::chrono::steady_clock::time_point cancelled;
    std::thread cancel([&] {
      // The delay grows by 0.1 ms a round, from 0 to 19.9 ms.
      std::this_thread::sleep_for(std::chrono::microseconds(100 * round));
      cancelled = std::chrono::steady_clock::now();
      supervisor->cancel();
    });
    // The result is ignored: depending on the moment of the cancel, the load may have succeeded or
    // not. The transcription that follows carries the same generation and must be cancelled either
    // way.
    supervisor->load({.path = slow.path()}, generation);
    const std::string text =
        transcribe(*supervisor, {.samples = kSecond, .generation = generation});
    const auto answered = std::chrono::steady_clock::now();
    // The time of the cancel is written by the other thread and may be read only after this join.
    cancel.join();
    EXPECT_EQ(text, "! cancelled");
    slowest = std::max(slowest, answered - cancelled);
  }
  EXPECT_LT(slowest, 1s);
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  EXPECT_EQ(transcribe(*supervisor), "hello");
  EXPECT_EQ(entries("/proc/self/fd"), files);
  EXPECT_EQ(entries("/proc/self/task"), threads);
  EXPECT_EQ(children().size(), 1u);
}

TEST(Supervisor, RunsOnlyOnTheModelThatWasPrepared) {
  ScriptedModel model({.text = "one"}), other({.text = "two"});
  auto supervisor = start();
  const ModelSpec spec{.path = model.path()};
  const LoadedInfo info = *supervisor->load(spec);
  TranscribeRequest request{.samples = kSecond};
  // A request can name the model it was prepared for, as the spec together with the info that
  // load() returned. It runs only if both fit what is loaded.
  request.prepared = {spec, info};
  EXPECT_EQ(transcribe(*supervisor, request), "one");
  // The path is unchanged here, so the info alone is enough for a refusal. Further down the info
  // is right again, but another model has taken its place.
  request.prepared->info.variant = "newer";
  EXPECT_EQ(transcribe(*supervisor, request), "! no transcription model is loaded");
  ASSERT_TRUE(supervisor->load({.path = other.path()}));
  request.prepared->info = info;
  EXPECT_EQ(transcribe(*supervisor, request), "! no transcription model is loaded");
}

TEST(Supervisor, TriesAModelAgainThatCouldNotBeLoadedAnew) {
  ScriptedModel model({.text = "one", .fault = "run crash", .faults = 1});
  auto supervisor = start();
  const ModelSpec spec{.path = model.path()};
  const LoadedInfo info = *supervisor->load(spec);
  TranscribeRequest request{.samples = kSecond};
  request.prepared = {spec, info};
  const auto away = model.path().parent_path() / "away";
  // The worker already has the model, so the missing file matters only once the first run crashes
  // and a new worker has to load it.
  std::filesystem::rename(model.path(), away);
  // The second attempt shows that a failed reload isn't taken as final: it tries the file again
  // and fails with the load error, not with "no transcription model is loaded".
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_THAT(transcribe(*supervisor, request), testing::HasSubstr("Failed to load model"));
  }
  std::filesystem::rename(away, model.path());
  // The same request works as soon as the file is back, without another load() by the caller.
  EXPECT_EQ(transcribe(*supervisor, request), "one");
}

TEST(Supervisor, ShutdownEndsEverythingAtOnce) {
  ScriptedModel model({.text = "hello", .delay_ms = 60'000});
  auto supervisor = start();
  ASSERT_TRUE(supervisor->load({.path = model.path()}));
  auto text = std::async(std::launch::async, [&] { return transcribe(*supervisor); });
  ASSERT_TRUE(eventually([&] { return model.runs() == 1; }));
  supervisor->shutdown();
  // A second shutdown must do no harm.
  supervisor->shutdown();
  EXPECT_EQ(text.get(), "! cancelled");
  EXPECT_EQ(transcribe(*supervisor), "! the transcription engine has stopped");
  EXPECT_EQ(supervisor->loaded_info(), std::nullopt);
  // The process may still be on its way out when shutdown() returns, hence the waiting.
  EXPECT_TRUE(eventually([] { return children().empty(); }));
}

TEST(Supervisor, AWorkerThatDoesNotEndLetsNoOtherStart) {
  ScriptedModel model({.text = "hello"});
  // Hardly any process is gone the moment it is killed.
  auto supervisor = start({.kill_time = 0ms});
  std::string refusal;
  // With no time to die, a replaced worker is usually still there when the next one should start,
  // but now and then it is gone already. So the load is repeated until one is refused.
  ASSERT_TRUE(eventually([&] {
    const auto loaded = supervisor->load({.path = model.path()});
    if (!loaded) refusal = loaded.error().text();
    return !loaded;
  }));
  EXPECT_THAT(refusal,
              testing::MatchesRegex(
                  "transcription worker ownership incomplete: worker process .* does not end"));
  EXPECT_EQ(transcribe(*supervisor), "! " + refusal);
  // The old process is still there to be collected, which the supervisor has not done. Doing it
  // here also keeps it out of children() for later tests.
  EXPECT_GT(wait(nullptr), 0) << "it was left alone";
}

// ---- Live streams ----

struct StreamTest : testing::Test {
  StreamTest() { EXPECT_TRUE(supervisor->load({.path = model.path()})); }
  // Starts a stream that keeps the latest full text and counts the reports, including those
  // without text.
  std::expected<StreamHandle, WorkerError> begin() {
    return supervisor->begin_stream({}, {}, [this](const StreamReport& report) {
      if (report.text) heard = report.text->full;
      ++reports;
    });
  }

  // Declared before the supervisor, so it is made first and destroyed last, and its file is there
  // for as long as a worker may need it.
  ScriptedModel model{{.text = "hello"}};
  EngineHandle supervisor = start({.gpu_enabled = false});
  std::string heard;  // of the engine's thread, until a stream has ended
  // Atomic because a test watches it while the stream is still running.
  std::atomic<int> reports = 0;
};

TEST_F(StreamTest, TellsTheWordsWhileTheyAreSpoken) {
  auto stream = begin();
  ASSERT_TRUE(stream) << stream.error().text();
  stream->feed(kSecond);
  stream->feed({});
  // There are three answers: an error, as after a cancel; success without a value, when the stream
  // was ended by something else or lost its worker; and the final text. Hence the two checks.
  const auto end = stream->finalize();
  ASSERT_TRUE(end && *end);
  EXPECT_EQ(reports, 2);
  EXPECT_EQ(heard, "hello");
  EXPECT_EQ((*end)->text.committed, "hello");
  // One second of samples was fed, and all of it has been committed.
  EXPECT_EQ((*end)->update.audio_committed_ms, 1000);

  // Only one stream lives at a time, and an ordinary transcription takes the worker from it.
  // Neither is an error for the stream that loses.
  auto given_up = begin(), next = begin();
  EXPECT_EQ(given_up->finalize()->has_value(), false) << "the next one ended it";
  EXPECT_EQ(transcribe(*supervisor), "hello");
  EXPECT_EQ(next->finalize()->has_value(), false) << "and the recording that one";
}

TEST_F(StreamTest, ALostWorkerCostsTheStreamAlone) {
  auto stream = begin();
  stream->feed(kSecond);
  // The first report proves that the worker is in the middle of the stream when it is killed.
  ASSERT_TRUE(eventually([&] { return reports == 1; }));
  kill(children().at(0), SIGKILL);
  // Feeding a stream whose worker is dead must neither block nor fail the test; the loss shows
  // only in finalize().
  stream->feed(kSecond);
  const auto end = stream->finalize();
  ASSERT_TRUE(end);
  EXPECT_FALSE(*end);
  EXPECT_EQ(transcribe(*supervisor), "hello");

  auto cancelled = begin();
  supervisor->cancel();
  EXPECT_EQ(cancelled->finalize().error().kind, Kind::Cancelled);
  EXPECT_EQ(transcribe(*supervisor), "hello");
}

TEST_F(StreamTest, ThoseThatAreGivenUpLeaveNothingBehind) {
  const auto count = [](const char* what) {
    return std::distance(std::filesystem::directory_iterator(what), {});
  };
  const auto taken = [&] {
    return std::tuple(count("/proc/self/task"), count("/proc/self/fd"), children());
  };
  const auto before = taken();
  // Each handle is a temporary, so its stream is given up at the end of the statement, without
  // finalize().
  for (int i = 0; i < 200; ++i) begin()->feed(std::vector<float>(100));
  EXPECT_EQ(transcribe(*supervisor), "hello");
  // Compares process ids as well as counts: it is still the same worker after 200 streams.
  EXPECT_EQ(taken(), before);
}

TEST(Supervisor, ListsDevicesWithOneShortLivedWorker) {
  auto supervisor = start();
  // Two callers ask at about the same time and must get the same list.
  auto other = std::async(std::launch::async, [&] { return supervisor->probe_devices(); });
  const auto devices = supervisor->probe_devices();
  ASSERT_TRUE(devices);
  EXPECT_EQ(devices->size(), 2u);
  EXPECT_EQ(devices->at(1).key, R"(["scripted","name","GPU0"])");
  EXPECT_THAT(format_device_lines(*devices),
              testing::ElementsAre("index=0 kind=cpu name=CPU vram=0MB",
                                   "index=1 kind=scripted name=Scripted graphics vram=0MB"));
  EXPECT_EQ(other.get(), devices);
  EXPECT_TRUE(children().empty());
}

}  // namespace
}  // namespace quillvox::engine
