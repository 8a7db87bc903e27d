// Kills the program, or its recogniser, in the middle of a dictation.
//
//   dictation-scenario speaking          SIGKILL after five seconds of speech
//   dictation-scenario editing           SIGKILL while the recognised text is edited
//   dictation-scenario pasting           SIGKILL between the commit and the keys
//   dictation-scenario worker COUNT FILE the recogniser dies in the middle of a recording of that
//                                        many sentences, which the file holds, one a line
//
// With a real microphone and recogniser:
//
//   dictation-scenario spoken            prints how long they take
//   dictation-scenario presses           200 starts, stops and cancellations in four seconds
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <numeric>
#include <set>
#include <sstream>
#include <string_view>

#include "base/data_folders.h"
#include "dictation/job/recovery.h"
#include "dictation/recording/dictation_recorder.h"
#include "dictation/recording/dictation_reporter.h"
#include "dictation/recording/quiet_playback.h"
#include "scripted_desktop.h"
#include "speech/engine/worker.h"
#include "speech/fetching/preparation.h"
#include "support/speech.h"

namespace quillvox::job {
namespace {

// Ends the whole program at the first failure, also when called from another thread. _Exit neither
// unwinds nor flushes, so stdout is flushed first, or lines already printed could be lost. The
// length goes along with the pointer because a string_view needn't end in a zero.
void expect(bool condition, std::string_view what) {
  if (condition) return;
  std::fflush(stdout);
  std::fprintf(stderr, "FAILED: %.*s\n", int(what.size()), what.data());
  std::_Exit(1);
}

// The recording and the recogniser that people get; the worker is this program.
class Product {
 public:
  // Waits for the speech pack here, so that a missing one fails with its own message and not later
  // as an empty transcript.
  Product() {
    expect(eventually([&] { return pack_.ready().has_value(); }), "there is a speech pack");
  }
  std::unique_ptr<recording::DictationRecorder> audio_for(Stores& stores) {
    return std::make_unique<recording::DictationRecorder>(
        recording::DictationRecorder::Services{.settings = stores.settings,
                                               .speech_pack = pack_,
                                               .models = models_,
                                               .notices = stores.notices,
                                               .machine = machine_.state(),
                                               .engine = *engine::EngineSupervisor::start({})});
  }

 private:
  desktop::SessionWatch machine_;
  fetching::Preparation pack_{
      {.places = {pack::program_place(base::executable_path().parent_path(), "/nowhere")},
       .app_version = "0.1.0"}};
  models::ModelManager models_{{.folder = "/nowhere"}};
};

// Tells of each window before it is recognised.
class WatchedRecogniser final : public recognition::AsrSession {
 public:
  WatchedRecogniser(std::shared_ptr<recognition::AsrSession> recogniser,
                    std::function<void()> before_each)
      : recogniser_(std::move(recogniser)), before_each_(std::move(before_each)) {}

  void load() override { recogniser_->load(); }
  std::expected<recognition::AsrModel, std::string> loaded_info() override {
    return recogniser_->loaded_info();
  }
  std::expected<engine::Transcript, std::string> submit(
      std::span<const float> samples, const engine::RunOptions& options,
      const std::function<bool()>& wanted) override {
    // Runs on the submitting thread and before the window is passed on, so the callback sees the
    // state from before this window has any result.
    before_each_();
    return recogniser_->submit(samples, options, wanted);
  }
  void retain() override { recogniser_->retain(); }
  void release() override { recogniser_->release(); }

 private:
  const std::shared_ptr<recognition::AsrSession> recogniser_;
  const std::function<void()> before_each_;
};

// Runs one life of the program, which ends by a SIGKILL: its own, or ours after that time.
void live_and_die(const std::filesystem::path& folder, std::chrono::milliseconds time,
                  const std::function<void(ScriptedDesktop&)>& live) {
  // The desktop is made only in the child, after the fork, so no store or thread is shared with
  // the parent. The parent may open the folder once waitpid has returned.
  const pid_t program = fork();
  if (program == 0) {
    ScriptedDesktop desktop(folder);
    live(desktop);
    // Keeps the child alive until a signal comes. If none does, it leaves with 1, which the
    // parent's check of the status refuses. _Exit also keeps the child from returning into the
    // caller's code, which is the parent's to run.
    std::this_thread::sleep_for(5min);
    std::_Exit(1);
  }
  // The time counts from the fork, so it includes opening the stores and starting the dictation.
  // With 0 ms the parent sends nothing and `live` has to kill its own process.
  if (time > 0ms) {
    std::this_thread::sleep_for(time);
    kill(program, SIGKILL);
  }
  int status = 0;
  waitpid(program, &status, 0);
  // A failed expectation in the child ends it with exit code 1, not by a signal, so it also fails
  // here.
  expect(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL, "the program was killed");
}

int kill_while_speaking() {
  const test::TemporaryFolder folder;
  const std::string sentence = "let me know if you have any questions about the contract";
  // The second clause is there to be cut off. The kill may fall anywhere in it, so the check
  // further down asks only that the preview starts with the first sentence.
  const auto speech = tests::spoken(sentence + ", and the report is due on monday morning");
  live_and_die(folder.path(), 6s, [&](ScriptedDesktop& desktop) {
    // A microphone with speech feeds it in pieces of 20 ms from a thread of its own, so the child
    // is still recording when the signal arrives.
    desktop.microphone.speech = speech;
    expect(desktop.start().has_value(), "the dictation starts");
  });

  // A second desktop on the same folder stands for the next start of the program: what it knows of
  // the dictation, it knows from disk.
  ScriptedDesktop desktop(folder.path());
  Product product;
  const auto audio = product.audio_for(desktop.stores);
  // Only the recogniser is the real one; the microphone remains scripted. The lambda refers to
  // `audio`, which therefore has to live as long as anything may ask for a recogniser.
  desktop.microphone.make_recogniser = [&] { return audio->open_recogniser({}); };
  StoredSpeech stored(desktop.microphone, desktop.coordinator);
  Recovery recovery = recovery_of(desktop, stored);
  const auto entries = recovery.list()->entries;
  expect(entries.size() == 1, "one dictation is unfinished");
  // The end is counted in samples, so a committed_end of 4 * kSampleRate is printed as 4.00 s.
  const double kept = double(entries[0].coverage->committed_end.value) / recordings::kSampleRate;
  const auto text = recovery.preview(entries[0].id, entries[0].revision.value);
  std::printf("kept %.2f s: %s\n", kept, text ? text->c_str() : "no text");
  expect(text && tests::words_of(*text).starts_with(sentence), "the preview is what was spoken");
  expect(recovery.discard(entries[0].id, entries[0].revision.value).has_value(), "it can go");
  expect(recovery.list()->entries.empty(), "and is gone");
  // The entry leaves the list at once, but its audio files may be deleted a little later, hence
  // the wait.
  expect(eventually([&] {
           return !std::filesystem::exists(folder / "spool" / "capture-checkpoints" /
                                           entries[0].operation_id.text());
         }),
         "with its audio");
  expect(desktop.window.texts().empty(), "nothing was pasted");
  return 0;
}

int kill_while_editing() {
  for (const bool has_history : {true, false}) {
    const test::TemporaryFolder folder;
    // No time is given: the child dies by its own hand inside the editor, when the text has been
    // recognised and no edit has come back.
    live_and_die(folder.path(), 0ms, [&](ScriptedDesktop& desktop) {
      // The policy is set before the dictation and kept in the folder, so the second life works
      // under the same one.
      expect(desktop.stores.history_policy.update({.enabled = has_history}).has_value(),
             "a policy");
      desktop.editor.script = [](const auto&) {
        kill(getpid(), SIGKILL);
        return editor::Edit();
      };
      desktop.dictate();
    });

    ScriptedDesktop desktop(folder.path());
    StoredSpeech stored(desktop.microphone, desktop.coordinator);
    Recovery recovery = recovery_of(desktop, stored);
    // Lists anew on each call, because receiving changes the entry's state, and the calls that
    // follow need the current revision. The name of the expected state is the failure message.
    const auto only_entry = [&](RecoveryState state) {
      const auto entries = recovery.list()->entries;
      expect(entries.size() == 1 && entries[0].state == state, records::name_of(state));
      expect(entries[0].actions.front() == RecoveryAction::Receive, "the text can be had");
      return entries[0];
    };
    const auto waiting = only_entry(RecoveryState::Committed);
    // Receiving hands over the text and moves the entry from Committed to Received. It stays in
    // the list until it is discarded.
    const auto got = recovery.receive(waiting.id, waiting.revision.value);
    expect(got && got->receipt.preview.at("original") == "hello", "it is what was said");
    expect(got->handle.has_value() == has_history, "the history has it if it keeps anything");
    const auto received = only_entry(RecoveryState::Received);
    // A repeated receive must have no further effect. Comparing the JSON covers all the fields
    // that are written out, not just the text.
    const auto again = recovery.receive(received.id, received.revision.value);
    expect(again && records::to_json(again->receipt) == records::to_json(got->receipt),
           "asked again, it is the same");

    // This result is looked up by the recovery id from the receipt, whereas kill_while_pasting
    // looks one up by its operation id.
    const results::ResultReference receipt{got->receipt.recovery_id, got->receipt.revision.value,
                                           true};
    auto& results = desktop.stores.results;
    const auto text = results.read_text(receipt, state::ResultVariant::Original);
    expect(text && base::as_text(*text) == "hello", "it can be copied");
    const auto file = folder / "saved.txt";
    expect(results.export_text(receipt, state::ResultVariant::Original, file).has_value(), "saved");
    expect(base::as_text(*base::read_file(file, 100)) == "hello", "as it was said");
    expect(recovery.discard(received.id, received.revision.value).has_value(), "and thrown away");
    expect(recovery.list()->entries.empty(), "then it is gone");
    const auto texts = folder / "results" / desktop.stores.store->profile_id().text();
    // With a history the folder must still hold the text after the discard (is_empty is false,
    // has_history is true). Without one it must be empty (true and false). Either way the two
    // values differ.
    expect(std::filesystem::is_empty(texts) != has_history, "with its text, but for the history's");
    expect(desktop.window.texts().empty(), "nothing is pasted by itself");
  }
  return 0;
}

int kill_while_pasting() {
  // Covers both sides of the journal's reservation: false dies before the attempt is reserved,
  // true after that but before the keys. Both must leave the same picture behind: a text in the
  // history and no second try at pasting.
  for (const bool is_reserved : {false, true}) {
    const test::TemporaryFolder folder;
    live_and_die(folder.path(), 0ms, [&](ScriptedDesktop& desktop) {
      const auto die = [] { kill(getpid(), SIGKILL); };
      if (is_reserved) {
        desktop.window.before_keys = die;
      } else {
        desktop.window.before_reservation = die;
      }
      desktop.dictate();
    });

    ScriptedDesktop desktop(folder.path());
    StoredSpeech stored(desktop.microphone, desktop.coordinator);
    Recovery recovery = recovery_of(desktop, stored);
    // The text had reached the history before the paste began, so recovery has nothing left to
    // offer.
    expect(recovery.list()->entries.empty(), "nothing is unfinished");
    const auto page = desktop.stores.history.page({});
    expect(page && page->entries.size() == 1, "the text is in the history");
    const auto& result = page->entries.front().result;
    const auto text = desktop.stores.results.read_text({result.operation_id, result.revision},
                                                       state::ResultVariant::Original);
    expect(text && base::as_text(*text) == "hello", "as it was spoken");
    // That something doesn't happen can't be polled for, so the new coordinator gets a second in
    // which a stray paste would show.
    std::this_thread::sleep_for(1s);
    expect(desktop.window.texts().empty(), "nothing is pasted by itself");
  }
  return 0;
}

// Finds the worker among this process's own children. Linux lists children under the thread that
// started them, so each thread's list has to be read, not just the main one's.
std::optional<pid_t> recognition_worker() {
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream children(task.path() / "children");
    for (pid_t child; children >> child;) {
      std::ifstream command("/proc/" + std::to_string(child) + "/cmdline");
      std::stringstream line;
      line << command.rdbuf();
      // The arguments in cmdline are separated by zero bytes, so the search runs over the whole
      // std::string and not over a C string, which would end after the program's name. A child
      // that has just gone gives an empty line and is passed over.
      if (line.str().find("--transcribe-worker") != std::string::npos) return child;
    }
  }
  return {};
}

int kill_the_worker(int count, const std::filesystem::path& file) {
  const test::TemporaryFolder folder;
  ScriptedDesktop desktop(folder.path());
  std::vector<std::string> sentences;
  std::ifstream lines(file);
  for (std::string line; std::getline(lines, line);) sentences.push_back(line);
  std::vector<float> speech;
  std::string said;
  for (int i = 0; i < count; ++i) {
    // Begins again at the top when the file has fewer sentences than asked for: with 3 lines and a
    // count of 5, the order is 0, 1, 2, 0, 1.
    const std::string& sentence = sentences[i % sentences.size()];
    const auto sound = tests::spoken(sentence);
    speech.insert(speech.end(), sound.begin(), sound.end());
    // Half a second of silence parts the sentences.
    speech.insert(speech.end(), recordings::kSampleRate / 2, 0.0F);
    // This is compared with words_of(text) as it stands, so the sentences in the file must already
    // have the form that words_of gives.
    said += (said.empty() ? "" : " ") + sentence;
  }
  const double seconds = double(speech.size()) / recordings::kSampleRate;
  desktop.microphone.speech = speech;
  // Feeds the speech at twenty times its natural speed: 600 s of it take about 30 s.
  desktop.microphone.time_for_20_ms = 1ms;

  // How many windows were on record when one went to the recogniser. The engine itself begins the
  // one anew that its worker died in.
  std::vector<std::int64_t> recorded;
  const auto segments = [&] {
    return desktop.stores.number("SELECT count(*) FROM segment_checkpoint");
  };
  // Reckons with a window for every 25 s and picks one halfway: 600 s give 600 / 25 / 2 + 1 = 13,
  // so the worker dies during the 13th. The 1 makes even a short recording lose its worker.
  const std::size_t middle = std::size_t(seconds / 25 / 2) + 1;
  // Declared outside the callback, since a jthread local to it would be joined at its end and hold
  // the window back until the worker was dead.
  std::jthread killer;
  const auto before_each = [&] {
    recorded.push_back(segments());
    // Equality, not "at least", makes the kill happen once, however many windows follow.
    if (recorded.size() != middle) return;
    killer = std::jthread([] {
      // The callback returns meanwhile and the window goes to the worker, so the signal is meant
      // to hit it at work.
      std::this_thread::sleep_for(100ms);
      const auto worker = recognition_worker();
      expect(worker.has_value(), "there is a worker to kill");
      kill(*worker, SIGKILL);
    });
  };
  Product product;
  const auto audio = product.audio_for(desktop.stores);
  desktop.microphone.make_recogniser = [&] {
    // Each recogniser gets a copy of before_each, but the copies refer to the same `recorded`, so
    // the count runs on across recognisers.
    return std::make_shared<WatchedRecogniser>(audio->open_recogniser({}), before_each);
  };
  const auto token = desktop.start();
  // Finishing earlier would cut off the rest of the speech, and the comparison of all the words
  // would fail.
  expect(eventually([&] { return desktop.microphone.has_spoken.load(); }), "it is heard");
  // The clock starts only when everything has been spoken, so the printed time is the wait after
  // the release and leaves out the recognition done during the recording.
  const auto start = std::chrono::steady_clock::now();
  desktop.coordinator.finish(*token);
  while (desktop.coordinator.latest_live()) std::this_thread::sleep_for(20ms);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;

  expect(desktop.window.texts().size() == 1, "the text arrives");
  const std::string text = desktop.window.texts()[0];
  std::printf("%.0f s of speech in %.1f s: %lld segments, %zu recognised\n%s\n", seconds,
              time.count(), (long long)segments(), recorded.size(), text.c_str());
  expect(segments() >= std::int64_t(seconds / 25), "it is recognised window by window");
  std::vector<std::int64_t> each_once(segments());
  std::iota(each_once.begin(), each_once.end(), 0);
  // The nth submission must have seen n windows on record, counted from 0. Four segments call for
  // 0, 1, 2, 3; a window sent again after it was recorded would make five entries and fail.
  expect(recorded == each_once, "no window that was on record is recognised again");
  expect(tests::words_of(text) == said, "nothing is missing, and nothing there twice");
  return 0;
}

// Real recording and recognition; only the window is scripted.
class SpokenDesktop {
 public:
  SpokenDesktop() {
    // The words stand in single quotes for the shell, so kWords can't contain an apostrophe. The
    // file is written after all members have been made and before the first dictate().
    expect(
        std::system(("flite -voice rms -t '" + std::string(kWords) + "' -o " + wav_).c_str()) == 0,
        "there is something to say");
  }

  // Answers how long the microphone and the text took.
  std::pair<double, double> dictate() {
    using Milliseconds = std::chrono::duration<double, std::milli>;
    const auto pressed = std::chrono::steady_clock::now();
    const auto token = desktop.start();
    // The reporter sets phase_. Playing the file before the phase is Quiet could lose the first
    // words, as the microphone might not be open yet.
    expect(token.has_value() &&
               eventually([&] { return phase_.value() == state::DictationPhase::Quiet; }),
           "the microphone opens");
    const Milliseconds opening = std::chrono::steady_clock::now() - pressed;
    // paplay returns when the file has been played, so the release below comes after the last
    // word. The sound server needs a device named vmic that leads to the recorder's input.
    expect(std::system(("paplay --device=vmic " + wav_).c_str()) == 0, "it is said");
    const auto released = std::chrono::steady_clock::now();
    // The window keeps its texts from round to round, so the new one is found by count.
    const auto before = desktop.window.texts().size();
    desktop.coordinator.finish(*token);
    expect(desktop.is_over(), "the dictation ends");
    const Milliseconds waiting = std::chrono::steady_clock::now() - released;
    const auto texts = desktop.window.texts();
    expect(texts.size() == before + 1 && tests::words_of(texts.back()) == kWords,
           "the text is what was said");
    return {opening.count(), waiting.count()};
  }

 private:
  static constexpr char kWords[] = "let me know if you have any questions about the contract";

  // The order of the members matters from here on. The folder comes first and goes last; product_
  // is there before desktop, whose recorder it makes; publisher_ comes after the coordinator and
  // phase_ that it uses.
  const test::TemporaryFolder folder_;
  const std::string wav_ = folder_ / "speech.wav";
  Product product_;

 public:
  ScriptedDesktop desktop{folder_.path(),
                          [this](Stores& stores) { return product_.audio_for(stores); }};

 private:
  base::Watch<state::DictationPhase> phase_;
  recording::DictationReporter publisher_{
      desktop.coordinator,
      desktop.stores.notices,
      {.state = [this](const state::DictationView& view) { phase_.set(view.phase); },
       .signal = [](const state::DictationSignal&) {}}};
};

int speak() {
  // One desktop serves all five rounds, so the first line printed is for a fresh recorder and the
  // others for one already in use.
  SpokenDesktop spoken;
  for (int round = 0; round < 5; ++round) {
    const auto [opening, waiting] = spoken.dictate();
    std::printf("microphone after %.0f ms, text after %.0f ms\n", opening, waiting);
  }
  return 0;
}

// On the heap, so that reset() can end everything at a chosen moment and the time it takes can be
// measured.
int press_quickly() {
  auto spoken = std::make_unique<SpokenDesktop>();
  // A start may well be refused in this rush, so its result is ignored. What counts is that the
  // last dictation ends and that an ordinary one works afterwards.
  press_at_random(spoken->desktop.coordinator, [&] { (void)spoken->desktop.start(); });
  expect(spoken->desktop.is_over(), "the last dictation ends");
  spoken->dictate();

  const auto end = std::chrono::steady_clock::now();
  spoken.reset();
  expect(std::chrono::steady_clock::now() - end < 10s, "the program ends at once");
  return 0;
}

}  // namespace
}  // namespace quillvox::job

int main(int count, char** arguments) {
  using namespace quillvox;
  const std::string_view what = count > 1 ? arguments[1] : "";
  // The program is also started as its own helper, with one of these two arguments. They must be
  // answered before any scenario is looked for.
  if (what == "--transcribe-worker") return engine::run_transcribe_worker();
  if (what == recording::kQuietPlaybackArgument) return recording::keep_playback_quiet();
  // Writing to a worker that was killed then fails with an error; by default SIGPIPE would end
  // this program.
  std::signal(SIGPIPE, SIG_IGN);
  if (what == "speaking") return job::kill_while_speaking();
  if (what == "spoken") return job::speak();
  if (what == "presses") return job::press_quickly();
  if (what == "editing") return job::kill_while_editing();
  if (what == "pasting") return job::kill_while_pasting();
  if (what == "worker" && count == 4) {
    return job::kill_the_worker(atoi(arguments[2]), arguments[3]);
  }
  // An unknown scenario, or a worker call without both its arguments, gives 2, which differs from
  // the 1 of a failed expectation.
  return 2;
}
