/*
 * Takes a sign-in link apart in place and copies its values only at the end, when all three are
 * there in the right form. Anything else gives none, whatever is wrong with it.
 */
#include "service/account/link.h"

#include <map>

#include "base/data_folders.h"

namespace quillvox::account {

std::optional<SignInLink> read_link(std::string_view link) {
  constexpr std::size_t kLongest = 512;
  const std::string start = std::string(base::kApplicationIdentifier) + "://auth/complete?";
  if (link.size() > kLongest || !link.starts_with(start)) return {};
  link.remove_prefix(start.size());

  std::map<std::string_view, std::string_view> members;
  // Empty text after an '&' is a member too, and fails for want of '='.
  for (bool is_last = false; !is_last;) {
    const auto end = link.find('&');
    is_last = end == link.npos;
    const std::string_view member = link.substr(0, end);
    const auto equals = member.find('=');
    if (equals == member.npos) return {};
    if (!members.emplace(member.substr(0, equals), member.substr(equals + 1)).second) return {};
    if (!is_last) link.remove_prefix(end + 1);
  }
  // operator[] adds what is missing, so a foreign name makes more than three.
  const auto challenge = base::Uuid::parse(members["challenge"]);
  const std::string_view grant = members["grant"], state = members["state"];
  // Those that were missing stand there by now, too.
  if (members.size() != 3 || !challenge || !profile::is_token(grant) || !profile::is_token(state)) {
    return {};
  }
  return SignInLink{*challenge, profile::SecretText(grant), profile::SecretText(state)};
}

}  // namespace quillvox::account
