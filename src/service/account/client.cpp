/*
 * Speaks to the account service over HTTPS and turns its answers into sessions, times by our
 * clock, or one of a few refusals. The deployment file gives the origin and the certificate that
 * each request carries along. Calls for signing in and out go through post, which builds a JSON
 * body, has ask send it, and takes a single status as success. Other questions can use ask
 * directly and get answers of any status, to be judged with refusal_of. The client keeps no state
 * between calls: challenges, tokens and ids come from the caller.
 */
#include "service/account/client.h"

#include <openssl/bio.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>
#include <memory>

#include "base/digest.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/time.h"

namespace quillvox::account {

// ---- What the service says ----

struct ServiceBlock {
  std::string origin;
  std::string authority;  // DER, in base64
};
RECORD_AS(ServiceBlock, "access-service", NoArray, FIELD(origin), FIELD(authority, "caDer"))

struct ChallengeTimes {
  std::string expires, resend;
};
RECORD(ChallengeTimes, FIELD(expires, "expiresAt"), FIELD(resend, "resendAt"))
struct StartedChallenge {
  std::string id, expires, resend;
};
RECORD(StartedChallenge, FIELD(id, "challengeId"), FIELD(expires, "expiresAt"),
       FIELD(resend, "resendAt"))

struct ErrorDetail {
  std::string code;
  // Optional because only a rate limit needs it; without it, a "rate_limited" answer isn't
  // recognised as one in the body.
  std::optional<std::uint32_t> retry_after_seconds;
};
RECORD(ErrorDetail, FIELD(code), FIELD(retry_after_seconds, "retryAfterSeconds"))
struct ErrorBody {
  std::string request_id;
  ErrorDetail error;
};
RECORD(ErrorBody, FIELD(request_id, "requestId"), FIELD(error))

namespace {

// The longest answer to what signs in and out.
constexpr std::uint64_t kShort = 16'384;

std::string as_pem(std::string_view base64) {
  std::string pem = "-----BEGIN CERTIFICATE-----\n";
  // PEM wants lines of 64 characters: 100 characters become lines of 64 and 36. The min matters
  // for the last one, as remove_prefix must not go past the end.
  for (; !base64.empty(); base64.remove_prefix(std::min<std::size_t>(64, base64.size()))) {
    pem.append(base64.substr(0, 64)) += '\n';
  }
  return pem + "-----END CERTIFICATE-----\n";
}

bool is_certificate(const std::string& pem) {
  // The BIO reads from pem without copying it, so pem has to outlive it. The unique_ptrs free both
  // objects on each way out.
  const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new_mem_buf(pem.data(), int(pem.size())),
                                                       BIO_free);
  const std::unique_ptr<X509, decltype(&X509_free)> certificate(
      PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), X509_free);
  // Tells only that OpenSSL can parse the text; dates and names are not looked at.
  return certificate != nullptr;
}

// By our clock: the answer says what the service's showed when it came.
Or<std::int64_t> our_time(const std::string& text, const network::Answer& answer) {
  const auto there = base::parse_rfc3339(text);
  // Only UTC written with a Z is accepted, not an offset such as +00:00.
  if (!there || !text.ends_with('Z')) return std::unexpected(Refused::Malformed);
  const auto now = base::Clock::system().utc();
  // Takes off what the service's clock is ahead. If it shows 12:00:10 when ours shows 12:00:00, an
  // expiry of 12:10:10 becomes 12:10:00 here. Without a date in the answer the difference is zero
  // and the time stays as it was sent.
  return base::unix_milliseconds(*there - (answer.date().value_or(now) - now));
}

template <class Times>
Or<Timing> timing_of(const Times& times, const network::Answer& answer) {
  const auto expires = our_time(times.expires, answer);
  const auto resend = our_time(times.resend, answer);
  // One unreadable time spoils both, so a caller never gets half a timing.
  if (!expires || !resend) return std::unexpected(Refused::Malformed);
  return Timing{*expires, *resend};
}

Or<> nothing_in(const Or<network::Answer>& answer) {
  return answer ? Or<>() : std::unexpected(answer.error());
}

Or<Session> session_in(const Or<network::Answer>& answer) {
  if (!answer) return std::unexpected(answer.error());
  auto session = profile::read_session(answer->body);
  // The status was right but the body holds no session, which is the answer's fault and not the
  // connection's.
  if (!session) return std::unexpected(Refused::Malformed);
  return std::move(*session);
}

Refused refusal_in(const network::Answer& answer) {
  constexpr struct {
    long status;
    std::string_view code;
    Refused::Kind kind;
  } kKnown[] = {{400, "malformed", Refused::Malformed},
                {401, "session_required", Refused::SessionRequired},
                {403, "access_denied", Refused::AccessDenied},
                {404, "not_found", Refused::ChallengeExpired},
                {410, "challenge_expired", Refused::ChallengeExpired}};
  // An answer below 400 gets here when it isn't the success that post expected, say 200 instead of
  // 202. It carries no error to read.
  if (answer.status < 400) return Refused::Unavailable;
  const auto body = records::from_json<ErrorBody>(base::as_text(answer.body));
  // Without a UUID as request id the body isn't taken for the service's own error. An HTML error
  // page, for instance, ends here as Unavailable.
  if (!body || !Uuid::parse(body->request_id)) return Refused::Unavailable;
  const auto& [code, seconds] = body->error;
  if (answer.status == 429 && code == "rate_limited" && seconds) {
    return {Refused::RateLimited, *seconds};
  }
  for (const auto& known : kKnown) {
    // Status and code must both fit: a 404 with "challenge_expired" matches no row and becomes
    // Unavailable.
    if (known.status == answer.status && known.code == code) return known.kind;
  }
  return Refused::Unavailable;
}

}  // namespace

std::optional<Service> read_service(const std::filesystem::path& deployment) {
  const auto content = base::read_file(deployment, 1 << 20);
  const auto file = records::parse(base::as_text(content.value_or(base::Bytes())));
  const auto* block = file ? file->find("access-service") : nullptr;
  // A deployment without this block simply has no service, which isn't logged. A block that is
  // there but unusable is logged below.
  if (!block) return {};
  const auto read = records::from_value<ServiceBlock>(*block);
  // The origin must be exactly what origin_of makes of it, because ask puts each path right behind
  // it.
  if (read && read->origin.starts_with("https://") &&
      network::origin_of(read->origin) == read->origin) {
    Service service{read->origin, as_pem(read->authority)};
    if (is_certificate(service.authority)) return service;
  }
  base::log_diagnostic(base::LogLevel::Error,
                       "deployment.json names a service without a usable origin and caDer");
  return {};
}

Refused refusal_of(const network::Answer& answer) {
  const Refused said = refusal_in(answer);
  const auto seconds = answer.retry_after_seconds();
  // A Retry-After header counts only with 429 and 503. It then makes the refusal a rate limit,
  // whatever the body said.
  if (!seconds || (answer.status != 429 && answer.status != 503)) return said;
  // The longer wait wins: 30 seconds in the header and 10 in the body give 30.
  return {Refused::RateLimited, std::max(*seconds, said.retry_after_seconds)};
}

// Returns whatever status came; an error here means that no usable answer arrived. The request
// ends at the earliest of the question's own budget, its patience, and the program's end.
Or<network::Answer> Client::ask(const Question& question, const SecretText& token) const {
  network::Request request{.url = service_.origin + question.path,
                           .body = question.body,
                           .token = token.bytes(),
                           .headers = {"Cache-Control: no-store, no-cache"},
                           .authority = service_.authority,
                           .silence = question.patience};
  std::ranges::copy(question.headers, std::back_inserter(request.headers));
  if (!question.body.empty()) request.headers.emplace_back("Content-Type: application/json");
  const auto budget = question.budget.child(base::Clock::system().monotonic() + question.patience);
  // Declared after budget, so it is destroyed first and can't stop a budget that is gone.
  const std::stop_callback with_program(life_.stop_token(), [&] { budget.stop(); });
  auto answer = network::fetch(request, question.largest, budget);
  if (answer) return std::move(*answer);
  // Content that fetch objects to is Malformed. Any other trouble counts as the service being out
  // of reach.
  return std::unexpected(answer.error().kind == network::Trouble::Content ? Refused::Malformed
                                                                          : Refused::Unavailable);
}

// Sends the members as one flat JSON object of strings. Any status but success becomes a refusal,
// so callers may read the body without checking it.
Or<network::Answer> Client::post(std::string path, const Members& members, long success,
                                 const SecretText& token) const {
  base::SecretBytes body{'{'};
  for (const auto& [name, value] : members) {
    std::string member = '"' + std::string(name) + "\":" + records::to_json(std::string(value));
    // The opening brace makes the size 1, so the first member gets no comma and the later ones do.
    if (body.size() > 1) body.push_back(',');
    body.insert(body.end(), member.begin(), member.end());
    // The member can hold a code, a verifier or a token, so its characters are overwritten before
    // the string is freed.
    base::wipe(member.data(), member.size());
  }
  body.push_back('}');
  auto answer = ask({.path = std::move(path), .body = std::move(body), .largest = kShort}, token);
  if (answer && answer->status != success) return std::unexpected(refusal_of(*answer));
  return answer;
}

Or<CodeSent> Client::send_code(std::string_view address, const Uuid& install,
                               const Pending& challenge) const {
  // As in PKCE, only the verifier's SHA-256 goes out now. The verifier itself follows with the
  // exchange and shows that the same client is asking.
  const auto digest = base::sha256(challenge.verifier.bytes());
  const auto answer = post("/v1/auth/challenges",
                           {{"email", address},
                            {"installId", install.text()},
                            {"pkceChallenge", base::to_base64url(digest)},
                            {"state", challenge.state.view()}},
                           202);
  if (!answer) return std::unexpected(answer.error());
  const auto started = records::from_json<StartedChallenge>(base::as_text(answer->body));
  // The id becomes part of later paths, so anything but a UUID is refused as Malformed.
  const auto id = started ? Uuid::parse(started->id) : std::nullopt;
  const auto timing =
      id ? timing_of(*started, *answer) : Or<Timing>(std::unexpect, Refused::Malformed);
  if (!timing) return std::unexpected(timing.error());
  return CodeSent{*id, *timing};
}

Or<Timing> Client::send_code_again(const Pending& challenge) const {
  const auto answer = post("/v1/auth/challenges/" + challenge.id + "/resend",
                           {{"verifier", challenge.verifier.view()}}, 202);
  if (!answer) return std::unexpected(answer.error());
  // This answer brings new times but no id: the challenge keeps the one it has.
  const auto times = records::from_json<ChallengeTimes>(base::as_text(answer->body));
  if (!times) return std::unexpected(Refused::Malformed);
  return timing_of(*times, *answer);
}

Or<> Client::cancel(const Pending& challenge) const {
  return nothing_in(post("/v1/auth/challenges/" + challenge.id + "/cancel",
                         {{"verifier", challenge.verifier.view()}}, 204));
}

Or<Session> Client::exchange(const Pending& challenge, const Proof& proof,
                             const SecretText& guest) const {
  return session_in(post("/v1/auth/exchange",
                         {{"challengeId", challenge.id},
                          {"state", challenge.state.view()},
                          {"verifier", challenge.verifier.view()},
                          {proof.kind, proof.text}},
                         200, guest));
}

Or<Session> Client::enter_as_guest(const Uuid& install, const SecretText& secret) const {
  return session_in(post("/v1/auth/guest",
                         {{"installId", install.text()}, {"installSecret", secret.view()}}, 200));
}

// The request id comes from the caller, so a repeated renewal can carry the same one. In forget,
// each call draws a new id.
Or<Session> Client::renew(const SecretText& refresh_token, const std::string& request) const {
  return session_in(post("/v1/auth/refresh",
                         {{"refreshToken", refresh_token.view()}, {"requestId", request}}, 200));
}

Or<> Client::forget(const SecretText& refresh_token) const {
  return nothing_in(
      post("/v1/auth/logout",
           {{"refreshToken", refresh_token.view()}, {"requestId", Uuid::random().text()}}, 204));
}

}  // namespace quillvox::account
