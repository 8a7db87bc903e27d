// The guest account of an installation on which nobody has signed in. Dictations belong to an
// account, so there must be one.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>

#include "store/profile/access_store.h"

namespace quillvox::profile {

// What a request for a guest session carries, and by which its answer is known to be still wanted.
struct GuestTicket {
  SecretText secret;
  std::uint64_t generation = 0;
  std::uint64_t attempt = 0;
};

// Steps for AccessStore::change. The first answers no ticket when no guest session is needed.
std::expected<std::optional<GuestTicket>, Refused> guest_session_begin(
    AuthRecord& record, const base::Uuid& install, const std::optional<Identity>& expected = {});
std::expected<Identity, Refused> guest_session_finish(AuthRecord& record, const base::Uuid& install,
                                                      const GuestTicket& ticket, Session session);

// For start-up when no service is configured: this installation signs itself in as a guest, unless
// somebody is signed in already. Answers who is signed in then.
std::expected<Identity, Refused> ensure_local_guest_session(AccessStore& store);

}  // namespace quillvox::profile
