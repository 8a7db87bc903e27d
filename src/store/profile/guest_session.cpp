/*
 * Puts the local user into the record when nobody has a session, through the same begin_session as
 * any other change of session.
 */
#include "store/profile/guest_session.h"

namespace quillvox::profile {

std::expected<void, Refused> begin_local_session(AuthRecord& record) {
  // Drawn once and then kept.
  if (!record.guest_account) record.guest_account = base::Uuid::random();
  // No service ever sees these tokens.
  return record.begin_session(
      {*record.guest_account, SecretText::random(), SecretText::random(), "9999-12-31T23:59:59Z"});
}

std::expected<Identity, Refused> ensure_local_guest_session(AccessStore& store) {
  return store.change([&](base::Sqlite&, AuthRecord& record) -> std::expected<Identity, Refused> {
    if (!record.session) {
      const auto begun = begin_local_session(record);
      if (!begun) return std::unexpected(begun.error());
    }
    // A session exists on both paths here, so there is an identity.
    return *record.identity(store.install_id());
  });
}

}  // namespace quillvox::profile
