// Dictations belong to an account, so somebody always has the computer: while nobody is signed in
// at the makers' service, that is its local user.
#pragma once

#include <expected>

#include "store/profile/access_store.h"

namespace quillvox::profile {

// A step for AccessStore::change, in place of whoever was here. The same user comes back each time.
std::expected<void, Refused> begin_local_session(AuthRecord& record);

// For start-up. Answers who is here, which may be somebody who has signed in.
std::expected<Identity, Refused> ensure_local_guest_session(AccessStore& store);

}  // namespace quillvox::profile
