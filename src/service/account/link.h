// The link in an e-mail that signs in whoever opens it on the computer that has asked for it:
//
//   local.quillvox.desktop://auth/complete?challenge=…&grant=…&state=…
#pragma once

#include <optional>
#include <string_view>

#include "store/profile/auth_record.h"

namespace quillvox::account {

struct SignInLink {
  base::Uuid challenge;
  profile::SecretText grant;
  profile::SecretText state;
};
// Exactly this form, with the three in any order. None: it is another link.
std::optional<SignInLink> read_link(std::string_view link);

}  // namespace quillvox::account
