// What sharing asks of the makers' service, in the name of whoever is signed in.
#pragma once

#include "service/account/account.h"

namespace quillvox::sharing {

using base::Uuid;
using profile::Identity;

// Why nothing was shared, or taken back.
enum class Refusal : std::uint8_t {
  // Of the service, or on the way to it:
  Unavailable,      // it can't be reached, or says nothing of use
  SessionRequired,  // nobody is signed in
  SessionChanged,   // it is somebody else by now
  Unsupported,      // it doesn't take dictations
  DictationInvalid,
  DictationDenied,  // the consent isn't good any more
  ChecksInvalid,
  ChecksDenied,  // the same
  RateLimited,
  ReportDeleted,
  ReportSubmitted,
  ReportIncomplete,
  // Of this computer:
  NotFound,
  Stale,  // the dictation has changed since the user saw it
  InvalidRevision,
  Busy,  // with another report
  TooLarge,
  TextTooLong,
  Storage,
};
TEXTS(Refusal, {Unavailable, "unavailable"}, {SessionRequired, "session_required"},
      {SessionChanged, "session_changed"}, {Unsupported, "corpus_unsupported"},
      {DictationInvalid, "corpus_invalid"}, {DictationDenied, "corpus_denied"},
      {ChecksInvalid, "diagnostics_invalid_batch"}, {ChecksDenied, "diagnostics_rejected"},
      {RateLimited, "rate_limited"}, {ReportDeleted, "feedback_deleted"},
      {ReportSubmitted, "feedback_submitted"}, {ReportIncomplete, "feedback_incomplete"},
      {NotFound, "not_found"}, {Stale, "stale_revision"}, {InvalidRevision, "invalid_revision"},
      {Busy, "feedback_busy"}, {TooLarge, "feedback_too_large"},
      {TextTooLong, "clipboard_capacity"}, {Storage, "result_storage"})

template <class T = void>
using Or = std::expected<T, Refusal>;

std::unexpected<Refusal> refused(results::ResultError error);

// A place at the service.
struct Route {
  enum Kind : std::uint8_t { Dictations, Checks, Other };  // each refuses in words of its own

  std::string_view path;
  Kind kind = Other;
  std::chrono::seconds patience{12};
};
inline constexpr Route kDictationsStatus{"/v1/corpus/status", Route::Dictations};
// For whatever carries recordings.
inline constexpr std::chrono::seconds kUpload{120};

// Why the service didn't do what it was asked for; nothing if it did.
std::optional<Refusal> refusal_in(const Route& route, const network::Answer& answer);

// A request's content as JSON, its keys in their order.
class Body {
 public:
  Body() = default;  // nothing
  template <class T>
  explicit Body(const T& content) {
    if constexpr (requires { dictation_ = content.operation_id; }) {
      dictation_ = content.operation_id;
    }
    std::string json = records::to_json(content, records::Layout::Sorted);
    json_ = base::secret_copy(base::as_bytes(json));
    base::wipe(json.data(), json.size());
  }
  static Body of_json(std::string_view json) {
    Body body;
    body.json_ = base::secret_copy(base::as_bytes(json));
    return body;
  }
  // A recording, which is long, under a key that sorts before all the others.
  void put_first(std::string_view key, base::SecretBytes sound);

  const base::SecretBytes& json() const { return json_; }
  const std::optional<Uuid>& dictation() const { return dictation_; }  // that it speaks of

 private:
  std::optional<Uuid> dictation_;
  base::SecretBytes json_;
};

class Requests {
 public:
  explicit Requests(account::Account& account) : account_(account) {}

  // Waits for the answer. Nobody gets one that was meant for somebody else.
  template <class T>
  Or<T> ask(const Identity& who, const Route& route, const Body& body,
            const base::OperationBudget& budget = {}) const {
    const auto answer = send(who, route, body, budget);
    if (!answer) return std::unexpected(answer.error());
    auto read = records::from_json<T>(base::as_text(answer->body));
    if (!read) return std::unexpected(Refusal::Unavailable);
    return std::move(*read);
  }

 private:
  Or<network::Answer> send(const Identity& who, const Route& route, const Body& body,
                           const base::OperationBudget& budget) const;

  account::Account& account_;
};

}  // namespace quillvox::sharing
