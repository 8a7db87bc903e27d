/*
 * Fills a buffer with the kernel's random bytes or throws.
 */
#include "base/random.h"

#include <sys/random.h>

#include <cerrno>
#include <system_error>

namespace quillvox::base {

void fill_random(std::span<std::uint8_t> buffer) {
  while (!buffer.empty()) {
    ssize_t got = getrandom(buffer.data(), buffer.size(), 0);
    if (got < 0) {
      if (errno == EINTR) continue;
      throw std::system_error(errno, std::generic_category(), "no random bytes");
    }
    // getrandom may deliver fewer bytes than asked, so go on with the rest.
    buffer = buffer.subspan(got);
  }
}

}  // namespace quillvox::base
