// What a publisher says of a release: a small signed document. Nothing else about a release is
// believed. setup/release writes it.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/records.h"
#include "base/time.h"

namespace quillvox::update {

inline constexpr std::uint64_t kReleaseLimit = 32 << 10;  // of the signed document
inline constexpr std::string_view kSetupArchive = "Quillvox-Setup.tar.gz";
inline constexpr std::string_view kPortableArchive = "Quillvox-Portable.tar.gz";

struct Package {
  std::uint64_t size = 0;
  std::string sha256;
};
RECORD_AS(Package, "Package", Strict, FIELD(size), FIELD(sha256))

struct Release {
  std::uint32_t schema = 0;
  std::uint64_t serial = 0;  // rises with each document
  std::string version;
  std::string platform;
  std::uint64_t published_at = 0;  // seconds since 1970
  std::uint8_t rollout = 0;        // percentage of people who get it; 0 withdraws it
  std::vector<std::string> notes;
  Package setup, portable;
};
RECORD_AS(Release, "Release", Strict, FIELD(schema), FIELD(serial), FIELD(version), FIELD(platform),
          FIELD(published_at, "publishedAt"), FIELD(rollout), FIELD(notes), FIELD(setup),
          FIELD(portable))

// Why a document isn't believed, in the order in which it is looked at.
enum class ReleaseFault : std::uint8_t {
  Key,        // the publisher's key is none
  Form,       // too long, no envelope, or no release in it
  Signature,  // somebody else's
  Content,    // a value that no release may have
};

// `public_key`: the publisher's, 32 bytes in base64url.
std::expected<Release, ReleaseFault> verify_release(base::ByteView document,
                                                    std::string_view public_key, base::UtcTime now);

// A part of the people, always the same for a release: `seed` is this installation's own.
bool is_chosen(const Release& release, std::string_view seed);

}  // namespace quillvox::update
