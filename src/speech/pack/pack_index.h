// The signed list of a speech pack's files.
//
// "index.json" is an object {"kid", "payload", "signature"}. The payload is the Pack object below
// as JSON in base64url. The signature is Ed25519, in base64url, over: the text "quillvox/packs/v1",
// a zero byte, the kid, a zero byte, the payload's bytes. All of it is read strictly: no unknown,
// missing or repeated keys.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "speech/pack/publisher.h"

namespace quillvox::pack {

inline constexpr char kPackPlatform[] = "linux-x64";
inline constexpr std::uint64_t kIndexLimit = 4 << 20;

struct PackMember {
  std::string path;  // below the pack's folder "files"
  std::uint64_t size = 0;
  std::string sha256;
  std::string license_path;  // the member that holds the licence of this one
  std::string blob_id;       // what the distribution calls its content
};
RECORD_AS(PackMember, "Member", Strict | NoArray, FIELD(path), FIELD(size), FIELD(sha256),
          FIELD(license_path, "licensePath"), FIELD(blob_id, "blobId"))

struct Pack {
  std::uint64_t v = 1;
  std::string pack_id;
  std::uint64_t revision = 0;  // grows whenever the content changes
  std::string platform = kPackPlatform;
  std::string min_app_version;
  std::vector<PackMember> files;
  std::uint64_t total_bytes = 0;
};
RECORD_AS(Pack, "Pack", Strict | NoArray, FIELD(v), FIELD(pack_id, "packId"), FIELD(revision),
          FIELD(platform), FIELD(min_app_version, "minAppVersion"), FIELD(files),
          FIELD(total_bytes, "totalBytes"))

// A list that was verified. Immutable and shared between threads.
struct PackIndex {
  Pack pack;
  std::string digest;    // SHA-256 of the payload: which content it is
  base::Bytes document;  // as it was read, to be written again unchanged
};

std::expected<std::shared_ptr<const PackIndex>, PreparationError> parse_pack_index(
    base::ByteView document, const Publisher& publisher, std::string_view app_version);

// The signer's side. `secret_key` is libsodium's form of 64 bytes.
std::string sign_pack_index(const Pack& pack, std::string_view kid, base::ByteView secret_key);

}  // namespace quillvox::pack
