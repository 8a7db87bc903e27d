/*
 * Turns whatever goes wrong with a request into one Refusal. Requests::send gives a Body to the
 * account and passes the answer to refusal_in, which judges by the route's kind, the status and,
 * for some, the code in the JSON. An answer reaches the caller only if refusal_in has nothing
 * against it. Errors of the local results come in through refused instead.
 */
#include "service/sharing/requests.h"

#include "base/encoding.h"
#include "base/log.h"

namespace quillvox::sharing {
namespace {

// The first of the places in which it may stand counts, whatever is there.
std::string code_in(const records::Value& said) {
  const records::Value* error = said.find("error");
  const records::Value* code = error ? error->find("code") : nullptr;
  if (!code) code = said.find("code");
  if (!code) code = error;
  return code ? code->text : "";
}

}  // namespace

// Matches by text: an error whose code is also the name of a Refusal becomes that one, any other
// becomes Storage.
std::unexpected<Refusal> refused(results::ResultError error) {
  const auto known = records::from_name<Refusal>(results::result_error_code(error));
  return std::unexpected(known.value_or(Refusal::Storage));
}

std::optional<Refusal> refusal_in(const Route& route, const network::Answer& answer) {
  const long status = answer.status;
  // This and the 401 below are decided by the status alone, so they hold even if the body isn't
  // JSON.
  if (route.path == kDictationsStatus.path && status == 404) return Refusal::Unsupported;
  if (route.kind == Route::Dictations && status == 401) return Refusal::SessionRequired;
  const auto said = records::parse(base::as_text(answer.body));
  // Comes before the test for success: a 200 without readable JSON counts as a failure, too.
  if (!answer.is_uncached() || !said) return Refusal::Unavailable;
  if (status >= 200 && status < 300) return {};

  const std::string code = code_in(*said);
  switch (route.kind) {
    case Route::Dictations:
      if (status == 403) return Refusal::DictationDenied;
      // Has to stand before the general 409, which would call the dictation invalid.
      if (status == 409 && code == "corpus_incomplete") return Refusal::Unavailable;
      if (status == 400 || status == 404 || status == 409 || status == 413 || status == 422) {
        return Refusal::DictationInvalid;
      }
      return Refusal::Unavailable;
    case Route::Checks:
      if (status == 400 || status == 422) return Refusal::ChecksInvalid;
      return status == 403 ? Refusal::ChecksDenied : Refusal::Unavailable;
    case Route::Other:
      break;
  }
  // The service can name only these five. Any other code, even "result_storage", ends as
  // Unavailable.
  for (const Refusal known : {Refusal::NotFound, Refusal::RateLimited, Refusal::ReportDeleted,
                              Refusal::ReportSubmitted, Refusal::ReportIncomplete}) {
    if (code == records::name_of(known)) return known;
  }
  return Refusal::Unavailable;
}

// Works on the text of the JSON, which must already be an object with at least one key: {"id":1}
// becomes {"audioWav":"...","id":1}. The key goes in unescaped; base64 needs no escaping.
void Body::put_first(std::string_view key, base::SecretBytes sound) {
  std::string text = base::to_base64(sound);
  // Frees the raw sound before the second large buffer is reserved.
  sound = {};
  const std::string start = "{\"" + std::string(key) + "\":\"", end = "\",";
  base::SecretBytes whole;
  whole.reserve(start.size() + text.size() + end.size() + json_.size());
  const auto add = [&](const auto& part) { whole.insert(whole.end(), part.begin(), part.end()); };
  add(start);
  add(text);
  add(end);
  add(std::span(json_).subspan(1));
  // The base64 text lies in an ordinary string, so it has to be wiped by hand.
  base::wipe(text.data(), text.size());
  json_ = std::move(whole);
}

Or<network::Answer> Requests::send(const Identity& who, const Route& route, const Body& body,
                                   const base::OperationBudget& budget) const {
  const auto& dictation = body.dictation();
  base::log_diagnostic(base::LogLevel::Info,
                       "to the makers: " + std::string(route.path) +
                           (dictation ? " of dictation " + dictation->text() : "") + ", " +
                           std::to_string(body.json().size()) + " bytes");
  auto answer = account_.request(who, {.path = std::string(route.path),
                                       .body = body.json(),
                                       .patience = route.patience,
                                       .budget = budget});
  if (answer) {
    if (const auto refusal = refusal_in(route, *answer)) return std::unexpected(*refusal);
    return std::move(*answer);
  }
  if (answer.error() == profile::Refused::SessionRequired) {
    return std::unexpected(Refusal::SessionRequired);
  }
  if (answer.error() == profile::Refused::Superseded) {
    return std::unexpected(Refusal::SessionChanged);
  }
  return std::unexpected(Refusal::Unavailable);
}

}  // namespace quillvox::sharing
