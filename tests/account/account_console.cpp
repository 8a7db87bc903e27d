// An account for scripts. account_scenarios.py drives it.
//
//   account-console DEPLOYMENT DATA-FOLDER
#include <csignal>

#include "service/account/packs.h"
#include "support/service_console.h"

using namespace quillvox;
using account::Or;
using profile::Refused;

namespace {

// The refusal's code alone, except for a rate limit, whose waiting time in seconds follows after a
// space.
std::string told(const Refused& refusal) {
  const std::string code(profile::refusal_code(refusal.kind));
  if (refusal.kind != Refused::RateLimited) return code;
  return code + ' ' + std::to_string(refusal.retry_after_seconds);
}
// An error is told by the overload above. Of a success it tells the status if T has one, "ok" for
// void and Uuid, and JSON for the rest. The branches are chosen at compile time, so to_json is
// never instantiated for a type that takes an earlier one.
template <class T>
std::string told(const Or<T>& done) {
  if (!done) return told(done.error());
  if constexpr (requires { done->status; }) {
    return std::to_string(done->status);
  } else if constexpr (std::is_void_v<T> || std::is_same_v<T, base::Uuid>) {
    return "ok";
  } else {
    return records::to_json(*done);
  }
}

class Console : test::ServiceConsole {
 public:
  Console(account::Service service, const std::filesystem::path& data)
      : ServiceConsole(std::move(service), data, false) {
    desktop_.microphone.sound[0].seconds = 0.1;
    // The base holds account_, so it exists before this body runs and is destroyed after reached_.
    reached_.set(&account_);
  }

  std::string run(const std::string& command, std::istringstream& words) {
    std::string first, second;
    words >> first >> second;
    // A first word that is no UUID becomes a default one, so verify, resend and cancel still reach
    // the account, and its own answer is told.
    const auto id = base::Uuid::parse(first).value_or(base::Uuid());
    if (command == "begin") return told(account_.begin(first));
    if (command == "verify") return told(account_.verify(id, second));
    if (command == "resend") return told(account_.resend(id));
    if (command == "cancel") return told(account_.cancel(id));
    if (command == "link") return account_.open_link(first) ? "ok" : "no link";
    if (command == "out") {
      // The revision is the one pending now, read from the recovery list just before. Only the
      // word "delete" passes true.
      return told(account_.sign_out(recovery_.list()->pending_revision.value, first == "delete"));
    }
    if (command == "view") return records::to_json(account_.view().value());
    if (command == "who") return who();
    if (command == "get") return get(first, second.empty() ? 1 : std::stoi(second));
    if (command == "fetch") return told(account_.request_as_anybody({.path = first}));
    if (command == "ticket") return ticket(first);
    if (command == "dictate") return dictate(std::stoi(first));
    if (command == "speak") return speak();
    if (command == "stop") return stop();
    if (command == "crash") return leave_unfinished();
    return "unknown command";
  }

 private:
  std::string who() {
    const auto now = desktop_.stores.store->current_session();
    return now->identity.account.text() + ' ' + now->scope().text() + ' ' +
           now->draft_scope().text();
  }
  // So many at once.
  std::string get(const std::string& path, int count) {
    // Copied once, so that all requests carry the same identity even if the session changes while
    // they run.
    const auto who = desktop_.stores.store->current_session()->identity;
    // Has its full size from the start: each thread writes to its own element, and none may move
    // meanwhile.
    std::vector<std::string> answers(count);
    {
      // The threads are joined when this goes out of scope, so the answers are complete before
      // they are strung together.
      std::vector<std::jthread> askers;
      for (std::string& answer : answers) {
        askers.emplace_back([&] { answer = told(account_.request(who, {.path = path})); });
      }
    }
    std::string all;
    for (const std::string& answer : answers) all += (all.empty() ? "" : " ") + answer;
    return all;
  }
  // For a file of a speech pack, from a publisher whose files lie there.
  std::string ticket(const std::string& origin) {
    pack::Publisher publisher;
    publisher.distribution_origins = {origin};
    pack::PackIndex index;
    index.pack.pack_id = "speech";
    index.pack.revision = 7;
    const pack::Version version{std::make_shared<const pack::PackIndex>(index), {}, publisher};
    const auto request = account::packs_of_service(reached_, publisher, "1.0.0")
                             .file(version, {.blob_id = "model"}, {});
    if (request) return request->url;
    return request.error().kind == network::Trouble::Content  ? "content"
           : request.error().kind == network::Trouble::SignIn ? "sign in"
                                                              : "server";
  }
  // One after the other, while the next commands run. 0: waits for their end, and tells how many
  // texts have landed, and how long the slowest start took.
  std::string dictate(int count) {
    if (count == 0) {
      // This assignment joins the old thread. Its loop looks at no stop token, so it goes through
      // all its rounds first, and only then are slowest_ and the texts read. Three texts and a
      // slowest start of 120.9 ms give "3 120".
      speaker_ = {};
      return std::to_string(desktop_.window.texts().size()) + ' ' +
             std::to_string(slowest_ / std::chrono::milliseconds(1));
    }
    speaker_ = std::jthread([this, count] {
      for (int i = 0; i < count; ++i) {
        const auto pressed = std::chrono::steady_clock::now();
        if (!desktop_.start()) continue;
        // A refused start has been skipped above and doesn't count here.
        slowest_ = std::max(slowest_, std::chrono::steady_clock::now() - pressed);
        if (!desktop_.reaches(state::DictationPhase::Speech)) continue;
        (void)desktop_.coordinator.finish(*desktop_.coordinator.latest_live());
        (void)desktop_.is_over();
      }
    });
    return "ok";
  }
  std::string speak() {
    return desktop_.start() && desktop_.reaches(state::DictationPhase::Speech) ? "ok" : "refused";
  }
  std::string stop() {
    const auto live = desktop_.coordinator.latest_live();
    return live && desktop_.coordinator.finish(*live) && desktop_.is_over() ? "ok" : "no dictation";
  }
  // One that the recogniser fails at.
  std::string leave_unfinished() {
    desktop_.microphone.hear = [](std::span<const float>) { return std::unexpected("no engine"); };
    desktop_.dictate();
    // Later dictations are to hear a word again, so the failing recogniser stays only for the one
    // above.
    desktop_.microphone.hear = [](std::span<const float>) { return "hello"; };
    return std::to_string(recovery_.list()->entries.size());
  }

  base::Watch<account::Account*> reached_;
  std::chrono::steady_clock::duration slowest_{};
  // Declared last so that it is destroyed first: its thread uses slowest_ and the base's desktop_
  // until it is joined.
  std::jthread speaker_;
};

}  // namespace

int main(int, char** arguments) {
  // Comes before the console starts, because by default this signal ends the process.
  std::signal(SIGXFSZ, SIG_IGN);  // a write that the limit forbids just fails
  return test::serve_console<Console>(arguments);
}
