// SHA-256, for what must be recognised again.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "base/bytes.h"

namespace quillvox::base {

using Sha256Digest = std::array<std::uint8_t, 32>;

Sha256Digest sha256(ByteView bytes);

// For data that arrives piece by piece. Used by one thread at a time.
class Sha256 {
 public:
  Sha256();
  ~Sha256();
  Sha256(Sha256&&) noexcept;
  Sha256& operator=(Sha256&&) noexcept;

  void update(ByteView bytes);
  Sha256Digest finish();  // afterwards it starts anew

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace quillvox::base
