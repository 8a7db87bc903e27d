/*
 * Checks a signed index document and turns it into a PackIndex, and signs a Pack in the other
 * direction. parse_pack_index hands the bytes to verify, which tests size, envelope and signature
 * before it reads the payload, then the version and the list of files; only after that are the
 * publisher's roles looked up in the list. Both directions build the signed bytes with
 * signed_message, so a change to it makes existing indexes unreadable. Nothing is kept between
 * calls.
 */
#include "speech/pack/pack_index.h"

#include <sodium.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <map>
#include <optional>
#include <set>

#include "base/ascii.h"
#include "base/digest.h"
#include "base/encoding.h"

namespace quillvox::pack {
namespace {

using base::as_bytes;
using base::as_text;

// Begins each signed message, so that a signature that the same key made for another purpose
// doesn't pass for an index.
constexpr std::string_view kDomain = "quillvox/packs/v1";

struct Envelope {
  std::string kid, payload, signature;
};
RECORD_AS(Envelope, "Envelope", Strict | NoArray, FIELD(kid), FIELD(payload), FIELD(signature))

base::Bytes signed_message(std::string_view kid, base::ByteView payload) {
  // The zero bytes keep the parts apart. Without them, kid "ab" with payload "c" would give the
  // same bytes as kid "a" with payload "bc".
  std::string message(kDomain);
  message += '\0';
  message += kid;
  message += '\0';
  message += as_text(payload);
  return base::copy_bytes(as_bytes(message));
}

// Three numbers, then perhaps a pre-release, which comes before the release of the same numbers.
// (What follows '+' names a build and doesn't count.)
struct Version {
  std::array<std::uint64_t, 3> numbers{};
  std::vector<std::string> pre_release;

  // Reads "1.4.0-rc.2+x" as the numbers 1, 4, 0 and the pre-release parts "rc" and "2". Only the
  // first '-' divides, so later ones belong to the pre-release. Gives nothing when the text has
  // another form.
  static std::optional<Version> parse(std::string_view text) {
    Version version;
    text = text.substr(0, text.find('+'));
    auto dash = text.find('-');
    auto numbers = text.substr(0, dash);
    for (int i = 0; i < 3; ++i) {
      auto [end, error] =
          std::from_chars(numbers.data(), numbers.data() + numbers.size(), version.numbers[i]);
      // Fails when there is no digit and when the number doesn't fit 64 bits.
      if (error != std::errc()) return {};
      std::size_t length = end - numbers.data();
      // "0" passes, "01" doesn't.
      if (length > 1 && numbers[0] == '0') return {};
      numbers.remove_prefix(length);
      if (i < 2) {
        if (!numbers.starts_with('.')) return {};
        numbers.remove_prefix(1);
      }
    }
    if (!numbers.empty()) return {};
    if (dash == text.npos) return version;
    for (auto rest = text.substr(dash + 1);;) {
      auto dot = rest.find('.');
      // Refuses an empty part: "1.0.0-", "1.0.0-a..b", and "1.0.0-a.", where the rest is empty
      // after "a." is taken off.
      if (dot == 0 || rest.empty()) return {};
      version.pre_release.emplace_back(rest.substr(0, dot));
      if (dot == rest.npos) return version;
      rest.remove_prefix(dot + 1);
    }
  }

  static bool is_number(const std::string& text) {
    return std::ranges::all_of(text, [](char digit) { return digit >= '0' && digit <= '9'; });
  }

  // Orders 1.0.0-rc, 1.0.0-rc.2, 1.0.0-rc.10, 1.0.0: a list that begins another comes before it,
  // and no pre-release at all comes last.
  bool operator<(const Version& other) const {
    if (numbers != other.numbers) return numbers < other.numbers;
    if (pre_release.empty() || other.pre_release.empty()) {
      return !pre_release.empty() && other.pre_release.empty();
    }
    return std::ranges::lexicographical_compare(
        pre_release, other.pre_release, [](const std::string& one, const std::string& two) {
          bool numeric = is_number(one), other_numeric = is_number(two);
          // Fewer digits mean the smaller number, so "2" comes before "10" without a conversion
          // that could overflow. At equal length the comparison as text gives the same order as
          // the numbers.
          if (numeric && other_numeric && one.size() != two.size()) return one.size() < two.size();
          // A number comes before a word.
          if (numeric != other_numeric) return numeric;
          return one < two;
        });
  }
};

bool is_digest(std::string_view text) {
  return text.size() == 64 && base::from_hex(text).has_value();
}

// The file that names the origins of everything in the pack: "notice" or "third-party-notices".
bool is_notices_file(std::string path) {
  // "LICENSES/NOTICE.txt" becomes "notice" in three steps. Lower case has to come first, since the
  // other two look for small letters.
  path = base::lower_ascii(path);
  if (path.starts_with("licenses/")) path.erase(0, 9);
  if (path.ends_with(".txt")) path.resize(path.size() - 4);
  return path == "notice" || path == "third-party-notices";
}

// Makes sure that the files can lie side by side even where the file system ignores case, that the
// sizes add up, and that each file has a licence text in the pack. An empty list fails, for it has
// no notices.
bool members_are_valid(const Pack& pack) {
  std::set<std::string> paths;                 // in lower case, as the folders
  std::map<std::string, std::string> folders;  // with the one spelling that each has
  std::set<std::string> blob_ids;
  std::map<std::string, std::uint64_t> sizes;
  std::uint64_t total = 0;
  bool notices = false;

  for (const PackMember& member : pack.files) {
    if (!is_pack_path(member.path) || !is_pack_path(member.license_path) ||
        !member.license_path.starts_with("licenses/") || !is_pack_name(member.blob_id) ||
        !blob_ids.insert(member.blob_id).second || !is_digest(member.sha256)) {
      return false;
    }
    std::string path = base::lower_ascii(member.path);
    // With the test of `paths` in the loop below, this keeps a name from being both file and
    // folder in either order: "a/b" then "A" fails here, "A" then "a/b" fails there.
    if (folders.contains(path) || !paths.insert(path).second) return false;
    // Visits each folder above the file: for "Lib/x/y.bin", "lib" and then "lib/x".
    for (auto slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1)) {
      std::string folder = path.substr(0, slash);
      std::string spelling = member.path.substr(0, slash);
      if (paths.contains(folder)) return false;
      // "Lib/a" and "lib/b" would share one folder on some systems and have two on others.
      if (folders.emplace(folder, spelling).first->second != spelling) return false;
    }
    notices |= member.size != 0 && is_notices_file(member.path);
    // A sum that wrapped round could otherwise equal total_bytes.
    if (__builtin_add_overflow(total, member.size, &total)) return false;
    sizes.emplace(member.path, member.size);
  }
  if (!notices || total != pack.total_bytes) return false;
  // Needs a pass of its own, because a licence may be listed after the files that it covers. It
  // must be spelled exactly as its member, and a licence text may name itself.
  return std::ranges::all_of(pack.files, [&](const PackMember& member) {
    auto license = sizes.find(member.license_path);
    return license != sizes.end() && license->second != 0;
  });
}

std::optional<PackIndex> verify(base::ByteView document, const Publisher& publisher,
                                std::string_view app_version) {
  // Comes before the parser, to bound its work.
  if (document.size() > kIndexLimit) return {};
  auto envelope = records::from_json<Envelope>(as_text(document));
  auto key = base::from_base64url(publisher.public_key);
  // libsodium takes key and signature as bare pointers and reads a fixed number of bytes, so both
  // lengths have to be tested before the call.
  if (!envelope || envelope->kid != publisher.kid || !key ||
      key->size() != crypto_sign_PUBLICKEYBYTES) {
    return {};
  }
  auto payload = base::from_base64url(envelope->payload);
  auto signature = base::from_base64url(envelope->signature);
  if (!payload || !signature || signature->size() != crypto_sign_BYTES) return {};
  // Uses the decoded bytes as they came. JSON written anew from the Pack might differ from what
  // was signed.
  base::Bytes message = signed_message(envelope->kid, *payload);
  if (crypto_sign_verify_detached(signature->data(), message.data(), message.size(), key->data()) !=
      0) {
    return {};
  }
  auto pack = records::from_json<Pack>(as_text(*payload));
  // The pack_id keeps one pack from standing in for another that the same key signed.
  if (!pack || pack->v != 1 || pack->platform != kPackPlatform ||
      pack->pack_id != publisher.pack_id) {
    return {};
  }
  // A version that can't be parsed, the program's own included, refuses the pack.
  auto least = Version::parse(pack->min_app_version), own = Version::parse(app_version);
  if (!least || !own || *own < *least || !members_are_valid(*pack)) return {};
  return PackIndex{std::move(*pack), base::to_hex(base::sha256(*payload)),
                   base::copy_bytes(document)};
}

}  // namespace

std::expected<std::shared_ptr<const PackIndex>, PreparationError> parse_pack_index(
    base::ByteView document, const Publisher& publisher, std::string_view app_version) {
  auto index = verify(document, publisher, app_version);
  if (!index) return std::unexpected(PreparationError::Integrity);
  // The roles come from the deployment and not from the signed list, so bad ones count as
  // Unprovisioned, while a role whose file the list lacks counts as Integrity.
  if (!roles_are_valid(publisher.roles)) return std::unexpected(PreparationError::Unprovisioned);
  for (const auto& path : publisher.roles.paths()) {
    bool there = std::ranges::any_of(index->pack.files, [&](const PackMember& member) {
      return member.path == path && member.size != 0;
    });
    if (!there) return std::unexpected(PreparationError::Integrity);
  }
  return std::make_shared<const PackIndex>(std::move(*index));
}

// Tests nothing in the pack: one that breaks the rules of verify is signed all the same and
// refused on reading.
std::string sign_pack_index(const Pack& pack, std::string_view kid, base::ByteView secret_key) {
  std::string payload = records::to_json(pack);
  base::Bytes message = signed_message(kid, as_bytes(payload));
  base::Bytes signature(crypto_sign_BYTES);
  crypto_sign_detached(signature.data(), nullptr, message.data(), message.size(),
                       secret_key.data());
  return records::to_json(Envelope{std::string(kid), base::to_base64url(as_bytes(payload)),
                                   base::to_base64url(signature)});
}

}  // namespace quillvox::pack
