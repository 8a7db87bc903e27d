// Values at rest that only this user can open.
#pragma once

#include <expected>
#include <filesystem>
#include <optional>

#include "base/bytes.h"
#include "base/files.h"

namespace quillvox::base {

// Seals bytes for the current user and one context: only the same user's key and the same context
// bytes open them again. Sealing twice gives different values. Sealed form, 41 bytes longer than
// the content: one byte 1, a nonce of 24 bytes, then XChaCha20-Poly1305 with the context as
// associated data. Immutable, and used by any thread.
class Sealer {
 public:
  // The user's key: 32 random bytes in a file of mode 0600, made at the first call. It lies in the
  // user's configuration folder, never with the data, so that a copied data folder stays closed.
  static std::expected<Sealer, FileError> for_user(const std::filesystem::path& key_file);
  explicit Sealer(SecretBytes key);  // 32 bytes

  Bytes seal(ByteView context, ByteView content) const;
  std::optional<SecretBytes> open(ByteView context, ByteView sealed) const;

 private:
  SecretBytes key_;
};

}  // namespace quillvox::base
