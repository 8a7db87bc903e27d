// Why the profile or the sign-in refuses something.
#pragma once

#include <cstdint>
#include <string_view>

namespace quillvox::profile {

struct Refused {
  enum Kind : std::uint8_t {
    Unprovisioned,
    Unavailable,
    Storage,  // disk, database, sealing, or a failure inside the operation: nothing was written
    Malformed,
    AccessDenied,
    ChallengeExpired,
    SessionRequired,       // nobody is signed in
    Superseded,            // somebody else is, or what the caller saw no longer holds
    CoordinationRequired,  // only the user can decide
    OwnedEffectBusy,       // the store is taken, by this thread or for longer than a paste may wait
    RateLimited,
  };

  constexpr Refused(Kind reason, std::uint32_t seconds = 0)
      : kind(reason), retry_after_seconds(seconds) {}
  friend constexpr bool operator==(const Refused&, const Refused&) = default;

  Kind kind;
  std::uint32_t retry_after_seconds;  // of RateLimited
};

// As the front end knows it, such as "session_required".
constexpr std::string_view refusal_code(Refused::Kind kind) {
  constexpr std::string_view kCodes[] = {
      "unprovisioned",         "unavailable",       "storage",          "malformed",
      "access_denied",         "challenge_expired", "session_required", "superseded",
      "coordination_required", "owned_effect_busy", "rate_limited"};
  return kCodes[kind];
}

}  // namespace quillvox::profile
