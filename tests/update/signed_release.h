// A publisher whose releases a test makes up.
#pragma once

#include <sodium.h>

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/encoding.h"
#include "service/update/release.h"

namespace quillvox::test {

// The length counts the zero byte at the end: 19 characters and the zero make 20. Without it the
// view would stop at the zero, and signatures would cover other bytes.
inline constexpr std::string_view kScope{"quillvox-desktop-v1\0", 20};

class Signer {
 public:
  Signer() { crypto_sign_keypair(public_key_.data(), secret_key_.data()); }

  std::string public_key() const { return base::to_base64url(public_key_); }

  // The document that people get.
  std::string sign(const std::string& payload, std::string_view scope = kScope) const {
    // The signature covers scope and payload together, but the document carries the payload alone,
    // so a checker has to put the same scope in front before it verifies.
    const std::string message = std::string(scope) + payload;
    base::Bytes signature(crypto_sign_BYTES);
    crypto_sign_detached(signature.data(), nullptr, base::as_bytes(message).data(), message.size(),
                         secret_key_.data());
    return R"({"payload":")" + base::to_base64url(base::as_bytes(payload)) + R"(","signature":")" +
           base::to_base64url(signature) + "\"}";
  }

 private:
  base::Bytes public_key_{base::Bytes(crypto_sign_PUBLICKEYBYTES)};
  base::Bytes secret_key_{base::Bytes(crypto_sign_SECRETKEYBYTES)};
};

// The hash has the 64 hex digits of a SHA-256 but is made up, so a test that downloads has to put
// in the size and hash of its own archive.
inline update::Release release_of(std::uint64_t published_at) {
  const update::Package package{.size = 24'000'000, .sha256 = std::string(64, 'a')};
  return {.schema = 1,
          .serial = 7,
          .version = "0.12.17",
          .platform = "linux-x64",
          .published_at = published_at,
          .rollout = 100,
          .notes = {"It hears better"},
          .setup = package,
          .portable = package};
}

}  // namespace quillvox::test
