#include "store/profile/auth_record.h"

#include <algorithm>
#include <limits>

namespace quillvox::profile {
namespace {

void wipe(std::string& text) {
  base::wipe(text.data(), text.size());
}
void wipe(records::Value& value) {
  wipe(value.text);
  for (records::Member& member : value.members) wipe(member.value);
}

}  // namespace

bool Pending::is_live(std::int64_t now) const {
  constexpr std::int64_t kLongest = 10 * 60 * 1000;
  const std::int64_t last = started > std::numeric_limits<std::int64_t>::max() - kLongest
                                ? std::numeric_limits<std::int64_t>::max()
                                : started + kLongest;
  return started <= now && now < std::min(expires, last);
}

std::optional<Identity> AuthRecord::identity(const base::Uuid& install) const {
  if (!session) return {};
  return Identity{session->account_id, install, generation};
}

bool AuthRecord::session_is_guest() const {
  return session && guest_account == session->account_id;
}

void AuthRecord::drop_expired(std::int64_t now) {
  if (pending && !pending->is_live(now)) pending.reset();
  if (opening && !opening->pending.is_live(now)) opening.reset();
}

std::expected<void, Refused> count_up(std::uint64_t& counter) {
  if (counter == std::numeric_limits<std::uint64_t>::max()) {
    return std::unexpected(Refused::Storage);
  }
  ++counter;
  return {};
}

std::expected<void, Refused> AuthRecord::restart_attempts() {
  if (auto counted = count_up(begin_fence); !counted) return counted;
  issued = std::max(issued, attempt);
  if (auto counted = count_up(issued); !counted) return counted;
  attempt = issued;
  pending.reset();
  opening.reset();
  return {};
}

base::SecretBytes write_auth_record(const AuthRecord& record) {
  std::string text = records::to_json(record);
  base::SecretBytes secret = base::secret_copy(base::as_bytes(text));
  wipe(text);
  return secret;
}

std::optional<AuthRecord> read_auth_record(base::ByteView text) {
  auto value = records::parse(base::as_text(text));
  if (!value) return {};
  auto record = records::from_value<AuthRecord>(*value);
  wipe(*value);
  // The reader's message may quote a secret: it ends here.
  return record ? std::optional(std::move(*record)) : std::nullopt;
}

}  // namespace quillvox::profile

namespace quillvox::records {

template <>
const Type& Description<profile::SecretText>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "a string",
      .read = [](void* self, const Value& value) -> std::expected<void, Refusal> {
        if (value.kind != Value::Kind::Text) return std::unexpected(Refusal{});
        *static_cast<profile::SecretText*>(self) = profile::SecretText(value.text);
        return {};
      },
      .write =
          [](const void* self, std::string& out) {
            std::string text(static_cast<const profile::SecretText*>(self)->view());
            type_of<std::string>().write(&text, out);
            base::wipe(text.data(), text.size());
          },
  };
  return type;
}

template <>
const Type& Description<profile::Opening>::type() {
  static constexpr Type type{
      .kind = Type::Kind::Leaf,
      .name = "a tuple of size 2",
      .read = [](void* self, const Value& value) -> std::expected<void, Refusal> {
        if (value.kind != Value::Kind::List || value.members.size() != 2) {
          return std::unexpected(Refusal{});
        }
        auto attempt = from_value<std::uint64_t>(value.members[0].value);
        auto pending = from_value<profile::Pending>(value.members[1].value);
        if (!attempt || !pending) return std::unexpected(Refusal{});
        *static_cast<profile::Opening*>(self) = {*attempt, std::move(*pending)};
        return {};
      },
      .write =
          [](const void* self, std::string& out) {
            const auto& opening = *static_cast<const profile::Opening*>(self);
            std::string pending = to_json(opening.pending);
            out += '[' + std::to_string(opening.attempt) + ',' + pending + ']';
            base::wipe(pending.data(), pending.size());
          },
  };
  return type;
}

}  // namespace quillvox::records
