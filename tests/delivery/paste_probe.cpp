// Pastes texts into the window in front, as dictations do, and then stays to serve the clipboard
// until it gets SIGTERM.
//
//   paste-probe [--on-demand] [--before-keys COMMAND] [--settings JSON] TEXT...
//   paste-probe --await-field
//
//   --on-demand    when the window is noted, as at the key press, and its field watched, says
//                  "watching"; pastes when a line comes on standard input
//   --before-keys  a command run when everything is ready and only the keys are missing
//   --settings     how to paste, as in '{"paste_method":"direct"}'
//   --await-field  only waits until the window in front tells which part of it has the focus
//
// On its output for each text: "sent CODE MILLISECONDS" or "manual CODE", and after "sent" also
// "landed" or "unseen".
#include <signal.h>
#include <unistd.h>

#include <CLI/CLI.hpp>
#include <cstdlib>
#include <iostream>
#include <thread>

#include "base/random.h"
#include "dictation/delivery/clipboard_keeper.h"
#include "dictation/delivery/guarded_paste.h"

using namespace quillvox;
using namespace quillvox::delivery;

namespace {

// The program's ledger checks the order of the calls; see guarded_paste_test.cpp.
class ProbeJournal final : public PasteJournal {
 public:
  explicit ProbeJournal(std::string before_keys) : before_keys_(std::move(before_keys)) {}

  std::expected<void, PasteFailure> reserve(const PasteAttempt&) override { return {}; }
  std::expected<void, PasteFailure> dispatch(const PasteAttempt&,
                                             const std::function<bool()>& send) override {
    if (!before_keys_.empty() && std::system(before_keys_.c_str()) != 0) {
      return std::unexpected(PasteFailure::Authority);
    }
    send();
    return {};
  }
  void settle(const PasteAttempt&, const PasteOutcome&) override {}
  bool restored(const PasteAttempt&) override { return true; }

 private:
  std::string before_keys_;
};

std::filesystem::path make_folder() {
  std::string name = (std::filesystem::temp_directory_path() / "paste-probe-XXXXXX").string();
  if (!mkdtemp(name.data())) std::abort();
  return name;
}

void await_demand(const TargetWatch& watch) {
  // Many programs tell of no field.
  for (int i = 0; i < 400 && !watch.field() && !watch.retirement_reason(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  std::cout << "watching" << std::endl;
  std::string line;
  std::getline(std::cin, line);
}

void paste(TargetObserver& observer, GuardedPaste& guarded, const std::string& text, bool on_demand,
           const std::string& before_keys, std::shared_ptr<const ClipboardBackups> backups,
           const PasteOptions& options) {
  auto target = observer.window_in_front();
  if (!target) {
    std::cout << "manual " << records::name_of(usual_diagnostic(target.error())) << std::endl;
    return;
  }
  auto watch = observer.observe(*target);
  guarded.expect(watch);
  if (on_demand) await_demand(*watch);
  watch->claim_delivery();
  auto started = std::chrono::steady_clock::now();
  auto result = guarded.paste(
      {watch, text, std::make_shared<ProbeJournal>(before_keys), std::move(backups), options});
  std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - started;
  if (!result.sent) {
    std::cout << "manual " << records::name_of(result.diagnostic) << std::endl;
    return;
  }
  std::cout << "sent " << records::name_of(result.diagnostic) << " " << took.count() << std::endl;
  auto landing = result.landing->get();
  while (landing.value == PasteLanding::Waiting) {
    landing = *result.landing->wait_newer(landing.revision, {});
  }
  std::cout << (landing.value == PasteLanding::Landed ? "landed" : "unseen") << std::endl;
}

int await_field() {
  auto x = desktop::X11Connection::open();
  auto accessibility = desktop::Accessibility::connect();
  if (!x || !accessibility) return 1;
  while (accessibility->focus(desktop::active_window(*x).owner.process).kind ==
         desktop::FocusKind::Untold) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return 0;
}

int paste_all(const std::vector<std::string>& texts, bool on_demand, const std::string& before_keys,
              const PasteOptions& options) {
  auto clipboard = desktop::Clipboard::open();
  base::Watch<desktop::SessionState> session;
  auto keys = keys::Listener::start(session);
  auto observer = TargetObserver::start(session);
  if (!clipboard || !keys || !observer) {
    std::cerr << "no display\n";
    return 1;
  }
  auto folder = make_folder();
  base::SecretBytes key(32);
  base::fill_random(key);
  auto backups = std::make_shared<const ClipboardBackups>(
      ClipboardBackups::open(folder, base::Uuid::random(), base::Sealer(key)).value());
  const CaretWatch caret(**keys);
  GuardedPaste guarded(**clipboard, **keys, **observer, &caret);
  for (auto& text : texts)
    paste(**observer, guarded, text, on_demand, before_keys, backups, options);

  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGTERM);
  sigaddset(&end, SIGINT);
  int signal = 0;
  sigwait(&end, &signal);
  guarded.finish();
  std::filesystem::remove_all(folder);
  return hand_over_clipboard(**clipboard) ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1 && argv[1] == std::string_view(kClipboardKeeperArgument)) {
    return run_clipboard_keeper();
  }
  signal(SIGPIPE, SIG_IGN);
  // Blocked before the first thread starts, so that all of them leave these to us.
  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGTERM);
  sigaddset(&end, SIGINT);
  pthread_sigmask(SIG_BLOCK, &end, nullptr);

  CLI::App app("Pastes a text into the window in front");
  std::vector<std::string> texts;
  std::string before_keys, settings_text = "{}";
  bool on_demand = false, only_await_field = false;
  app.add_option("texts", texts);
  app.add_flag("--on-demand", on_demand);
  app.add_option("--before-keys", before_keys);
  app.add_option("--settings", settings_text);
  app.add_flag("--await-field", only_await_field);
  CLI11_PARSE(app, argc, argv);
  if (only_await_field) return await_field();
  const auto settings = records::from_json<settings::AppSettings>(settings_text);
  if (!settings) {
    std::cerr << settings.error().message << "\n";
    return 1;
  }
  return paste_all(texts, on_demand, before_keys, PasteOptions::from(*settings));
}
