#include "store/profile/guest_session.h"

#include <algorithm>
#include <utility>

#include "base/encoding.h"
#include "base/random.h"

namespace quillvox::profile {
namespace {

SecretText random_token() {
  auto bytes = base::random_bytes<32>();
  std::string text = base::to_base64url(bytes);
  SecretText token(text);
  base::wipe(bytes.data(), bytes.size());
  base::wipe(text.data(), text.size());
  return token;
}

// A guest may come where nobody is, or in place of the guest that the service has turned away.
bool has_room_for_guest(const AuthRecord& record) {
  if (record.guest_claimed || record.guest_claim_recovery) return false;
  if (!record.session && !record.requires_login) return true;
  return record.session_is_guest() && record.requires_login;
}

}  // namespace

std::expected<std::optional<GuestTicket>, Refused> guest_session_begin(
    AuthRecord& record, const base::Uuid& install, const std::optional<Identity>& expected) {
  if (expected && record.identity(install) != expected) {
    return std::unexpected(Refused::Superseded);
  }
  if (!has_room_for_guest(record) || record.pending || record.opening) return std::nullopt;

  if (!record.guest_secret) {
    if (record.guest_account) return std::unexpected(Refused::Storage);
    record.guest_secret = random_token();
  }
  record.issued = std::max(record.issued, record.attempt);
  if (auto counted = count_up(record.issued); !counted) return std::unexpected(counted.error());
  return GuestTicket{*record.guest_secret, record.generation, record.issued};
}

std::expected<Identity, Refused> guest_session_finish(AuthRecord& record, const base::Uuid& install,
                                                      const GuestTicket& ticket, Session session) {
  if (ticket.generation != record.generation || ticket.attempt != record.issued ||
      !has_room_for_guest(record) || record.pending || record.opening) {
    return std::unexpected(Refused::Superseded);
  }
  if (record.guest_secret != ticket.secret ||
      (record.guest_account && record.guest_account != session.account_id)) {
    return std::unexpected(Refused::CoordinationRequired);
  }

  if (!record.session) {
    if (auto counted = count_up(record.scope_epoch); !counted) {
      return std::unexpected(counted.error());
    }
  }
  if (auto counted = count_up(record.generation); !counted) {
    return std::unexpected(counted.error());
  }
  if (auto restarted = record.restart_attempts(); !restarted) {
    return std::unexpected(restarted.error());
  }
  record.guest_account = session.account_id;
  record.session = std::move(session);
  record.rotation_id.reset();
  record.email_hint.reset();
  record.completed_challenge_id.reset();
  record.requires_login = false;
  return *record.identity(install);
}

std::expected<Identity, Refused> ensure_local_guest_session(AccessStore& store) {
  return store.change([&](base::Sqlite&, AuthRecord& record) -> std::expected<Identity, Refused> {
    const base::Uuid& install = store.install_id();
    if (auto current = record.identity(install)) return *current;
    auto ticket = guest_session_begin(record, install);
    if (!ticket) return std::unexpected(ticket.error());
    if (!*ticket) return std::unexpected(Refused::CoordinationRequired);
    // No service ever sees these tokens, and nothing but calls to it looks at the expiry.
    return guest_session_finish(
        record, install, **ticket,
        {base::Uuid::random(), random_token(), random_token(), "9999-12-31T23:59:59Z"});
  });
}

}  // namespace quillvox::profile
