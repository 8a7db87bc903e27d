/*
 * Decides whether a document is a release to be believed, and whether this installation belongs to
 * the part that gets it. verify_release goes from the key to the envelope, the signature and the
 * values, and stops at the first fault; the payload is parsed as a release only once its signature
 * holds. is_chosen checks no signature, so it should be given a release that came from
 * verify_release.
 */
#include "service/update/release.h"

#include <sodium.h>

#include <algorithm>

#include "base/digest.h"
#include "base/encoding.h"
#include "service/update/version.h"

namespace quillvox::update {
namespace {

// What the release travels in.
struct Signed {
  // Both are base64url. The signature covers the decoded bytes of the payload, not this text.
  std::string payload;
  std::string signature;
};
RECORD_AS(Signed, "Signed", Strict, FIELD(payload), FIELD(signature))

// Nobody can pass off what the same key has signed for another purpose.
constexpr std::string_view kScope{"quillvox-desktop-v1\0", 20};
// Up to here, JSON readers that keep numbers as doubles hold each integer exactly.
constexpr std::uint64_t kMostSerial = (1ull << 53) - 1;
constexpr std::uint64_t kMostSize = 512ull << 20;
constexpr std::uint64_t kDay = 86'400;  // by which clocks may differ

bool is_note(std::string_view text) {
  std::size_t characters = 0;
  std::uint8_t before = 0;
  for (const std::uint8_t byte : base::as_bytes(text)) {
    // In UTF-8, the control characters U+0080 to U+009F are 0xc2 followed by 0x80 to 0x9f. 0xc2
    // 0xa0, a no-break space, passes.
    const bool is_control = byte < 0x20 || byte == 0x7f || (before == 0xc2 && byte < 0xa0);
    if (is_control) return false;
    // Counts characters, not bytes: "é" is 0xc3 0xa9, and only the first is counted.
    if ((byte & 0xc0) != 0x80) ++characters;  // the others continue one
    before = byte;
  }
  return characters <= 240 && text.find_first_not_of(' ') != text.npos;
}

bool is_package(const Package& package) {
  // The text must be hex and decode to the exact length of a SHA-256 digest.
  const auto digest = base::from_hex(package.sha256);
  return package.size >= 1 && package.size <= kMostSize && digest &&
         digest->size() == sizeof(base::Sha256Digest);
}

bool is_valid(const Release& release, base::UtcTime now) {
  const auto within = [](std::uint64_t value, std::uint64_t least, std::uint64_t most) {
    return value >= least && value <= most;
  };
  const auto seconds =
      std::uint64_t(std::max<std::int64_t>(0, base::unix_milliseconds(now) / 1000));
  const bool is_for_us =
      release.schema == 1 && release.platform == "linux-x64" && parse_version(release.version);
  // A rollout of 0 is valid, or no release could be withdrawn. The time of publishing may lie up
  // to a day ahead of this clock, and there must be one to eight notes.
  return is_for_us && within(release.rollout, 0, 100) && within(release.serial, 1, kMostSerial) &&
         within(release.published_at, 1, seconds + kDay) && within(release.notes.size(), 1, 8) &&
         std::ranges::all_of(release.notes, is_note) && is_package(release.setup) &&
         is_package(release.portable);
}

}  // namespace

std::expected<Release, ReleaseFault> verify_release(base::ByteView document,
                                                    std::string_view public_key,
                                                    base::UtcTime now) {
  const auto key = base::from_base64url(public_key);
  if (!key || key->size() != crypto_sign_PUBLICKEYBYTES) return std::unexpected(ReleaseFault::Key);
  // Before anything is decoded, so an oversized document costs no parsing.
  if (document.size() > kReleaseLimit) return std::unexpected(ReleaseFault::Form);
  const auto envelope = records::from_json<Signed>(base::as_text(document));
  const auto payload = envelope ? base::from_base64url(envelope->payload) : std::nullopt;
  const auto signature = envelope ? base::from_base64url(envelope->signature) : std::nullopt;
  if (!payload || !signature) return std::unexpected(ReleaseFault::Form);
  // What was signed is kScope, with its zero byte, and then the payload. Both must be joined in
  // just this way, or no signature fits.
  base::Bytes message = base::copy_bytes(base::as_bytes(kScope));
  message.insert(message.end(), payload->begin(), payload->end());
  // The size comes first, as libsodium reads crypto_sign_BYTES from the pointer without knowing
  // how many are there.
  if (signature->size() != crypto_sign_BYTES ||
      crypto_sign_verify_detached(signature->data(), message.data(), message.size(), key->data()) !=
          0) {
    return std::unexpected(ReleaseFault::Signature);
  }
  auto release = records::from_json<Release>(base::as_text(*payload));
  if (!release) return std::unexpected(ReleaseFault::Form);
  if (!is_valid(*release, now)) return std::unexpected(ReleaseFault::Content);
  return std::move(*release);
}

bool is_chosen(const Release& release, std::string_view seed) {
  // The version is part of the digest, so each release draws its first group anew.
  const auto digest = base::sha256(base::as_bytes(release.version + ":" + std::string(seed)));
  // Two bytes give a number, and its remainder a place from 0 to 99. 0x01 0x5e is 350, place 50:
  // left out at a rollout of 50, chosen at 51. A rising rollout thus only adds people; 0 takes
  // nobody and 100 everybody.
  return (digest[0] << 8 | digest[1]) % 100 < release.rollout;
}

}  // namespace quillvox::update
