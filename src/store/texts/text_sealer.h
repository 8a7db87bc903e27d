// Texts of the user at rest: results, history, and the records made of them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/bytes.h"
#include "base/digest.h"
#include "base/sealing.h"

namespace quillvox::texts {

// Seals texts for the current user, one scope and one binding: with any other of these they don't
// open. The scope is the profile's 32-byte value; the binding names the text. Immutable, and used
// by any thread.
class TextSealer {
 public:
  TextSealer(base::Sealer user, const std::array<std::uint8_t, 32>& scope, base::ByteView binding);

  base::Bytes seal(base::ByteView text) const;
  std::optional<base::SecretBytes> open(base::ByteView sealed) const;

 private:
  base::Sealer user_;
  base::Sha256Digest context_;
};

}  // namespace quillvox::texts
