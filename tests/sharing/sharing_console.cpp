// Sharing for scripts. sharing_scenarios.py drives it.
//
//   sharing-console DEPLOYMENT DATA-FOLDER
#include "service/sharing/sharing.h"
#include "support/service_console.h"
#include "windows/commands/all_commands.h"

using namespace quillvox;

namespace {

// Answers one command at a time: a few are handled here, and the rest go to the app's own
// commands. The replies "+" and "-" stand for success and failure.
class Console : test::ServiceConsole {
 public:
  // The base class comes first, so account_ and desktop_ exist when sharing_ is built from them.
  // PAUSE must be set in the environment, because atoi can't take a null pointer; it counts in
  // seconds.
  Console(account::Service service, const std::filesystem::path& data)
      : ServiceConsole(std::move(service), data, true),
        sharing_({.account = account_,
                  .store = *desktop_.stores.store,
                  .results = desktop_.stores.results,
                  .history = desktop_.stores.history,
                  .recordings = desktop_.stores.recordings,
                  .policy = desktop_.stores.history_policy,
                  .settings = desktop_.product_settings,
                  .listeners = desktop_.listeners,
                  .pause = std::chrono::seconds(std::atoi(std::getenv("PAUSE")))}) {
    job::Stores& stores = desktop_.stores;
    // The app gets pointers. It is declared after sharing_ and therefore destroyed before it.
    app_.add(&account_, &sharing_, &stores.history, &stores.recordings, &stores.results,
             &stores.history_policy, &recovery_);
    app_.add<job::DictationControl>(&desktop_.coordinator);
  }

  std::string run(const std::string& command, std::istringstream& words) {
    std::string first, rest;
    words >> first;
    std::getline(words >> std::ws, rest);
    if (command == "begin") return account_.begin(first) ? "+" : "-";
    if (command == "verify") return account_.verify(*base::Uuid::parse(first), rest) ? "+" : "-";
    if (command == "scope") return desktop_.stores.store->current_session()->scope().text();
    if (command == "dictate") return dictate(std::stod(first), rest);
    if (command == "practise") return practise(rest);
    const auto* known = commands_.find(command);
    if (!known) return "unknown command";
    // The blank after the first word is dropped and later ones stay, so {"a": 1} arrives as
    // {"a":1}.
    const auto answer = known->run(app_, {"main"}, first + rest);
    return (answer.ok ? '+' : '-') + answer.body;
  }

 private:
  // So many seconds, which become this text. Answers its name once the text is in its window.
  std::string dictate(double seconds, const std::string& text) {
    hear(seconds, text);
    return desktop_.dictate().id.text();
  }
  // The same into the field of the setup's practice.
  std::string practise(const std::string& text) {
    hear(1, text);
    // The delivery is answered here as verified, so that no real field is needed.
    desktop_.practise = [](auto&&) { return results::OwnedDeliveryOutcome::Verified; };
    const auto token = desktop_.coordinator.start({.practice = base::Uuid::random()});
    // finish() may follow only once the speech phase is reached; a start that gets no token or
    // never comes that far is reported as refused.
    if (!token || !desktop_.reaches(state::DictationPhase::Speech)) return "refused";
    desktop_.coordinator.finish(*token);
    return desktop_.is_over() ? token->id.text() : "it doesn't end";
  }
  void hear(double seconds, const std::string& text) {
    desktop_.microphone.sound[0].seconds = seconds;
    // Gives the text at the first call and nothing afterwards, so one dictation doesn't contain it
    // twice. Each call of hear() installs a new function and so starts over.
    desktop_.microphone.hear = [text, heard = false](auto&&) mutable {
      return std::exchange(heard, true) ? "" : text;
    };
  }

  sharing::Sharing sharing_;
  App app_;
  const commands::Commands commands_ = commands::all_commands();
};

}  // namespace

int main(int, char** arguments) {
  return test::serve_console<Console>(arguments);
}
