/*
 * Hands the wiping to libsodium, so that the header needn't include it.
 */
#include "base/bytes.h"

#include <sodium.h>

namespace quillvox::base {

void wipe(void* memory, std::size_t size) noexcept {
  sodium_memzero(memory, size);
}

}  // namespace quillvox::base
