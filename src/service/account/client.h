// The makers' service: where it is, whom to trust there, and what can be asked of it.
//
// All questions block until there is an answer, for 12 seconds as a rule, or until the budget is
// stopped. None is sent twice, and nothing of them is logged.
#pragma once

#include <chrono>
#include <filesystem>

#include "service/account/steps.h"
#include "system/network/network.h"

namespace quillvox::account {

struct Service {
  std::string origin;     // "https://service.example:8443"
  std::string authority;  // the only one that may vouch for it, as PEM
};
// The block "access-service" of the program's own "deployment.json". None: there is no service, or
// none that can be used; the log tells why.
std::optional<Service> read_service(const std::filesystem::path& deployment);

struct Question {
  std::string path;                       // "/v1/access"
  base::SecretBytes body = {};            // JSON
  std::vector<std::string> headers = {};  // "Name: value", no secrets
  std::chrono::seconds patience{12};      // for the whole exchange
  std::uint64_t largest = 131'072;        // bytes of an answer
  base::OperationBudget budget = {};      // of whoever asks
};

// When a code expires, and from when on it may be sent again. Unix milliseconds, by the clock of
// this computer: the service's may be another one.
struct Timing {
  std::int64_t expires = 0;
  std::int64_t resend = 0;
};
struct CodeSent {
  Uuid challenge;
  Timing timing;
};
// What proves that an e-mail has arrived.
struct Proof {
  std::string_view kind;  // "otp": the code in it; "grant": a part of its link
  std::string_view text;
};

class Client {
 public:
  Client(Service service, base::OperationBudget life)
      : service_(std::move(service)), life_(std::move(life)) {}

  const Service& service() const { return service_; }

  // Any status is an answer. Unavailable: there is none. Malformed: it is too long.
  Or<network::Answer> ask(const Question& question, const SecretText& token = {}) const;

  Or<CodeSent> send_code(std::string_view address, const Uuid& install,
                         const Pending& challenge) const;
  Or<Timing> send_code_again(const Pending& challenge) const;
  Or<> cancel(const Pending& challenge) const;
  // With a guest's token, the service can make the account of what the guest had.
  Or<Session> exchange(const Pending& challenge, const Proof& proof, const SecretText& guest) const;
  Or<Session> enter_as_guest(const Uuid& install, const SecretText& secret) const;
  // Asked again for the same request, whose answer was lost, the service gives the same one.
  Or<Session> renew(const SecretText& refresh_token, const std::string& request) const;
  Or<> forget(const SecretText& refresh_token) const;

 private:
  using Members = std::initializer_list<std::pair<std::string_view, std::string_view>>;
  Or<network::Answer> post(std::string path, const Members& members, long success,
                           const SecretText& token = {}) const;

  const Service service_;
  const base::OperationBudget life_;
};

// Why the service doesn't do what it was asked for.
Refused refusal_of(const network::Answer& answer);

}  // namespace quillvox::account
