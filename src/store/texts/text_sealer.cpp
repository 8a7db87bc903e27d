#include "store/texts/text_sealer.h"

#include <string_view>

namespace quillvox::texts {

using namespace std::string_view_literals;

TextSealer::TextSealer(base::Sealer user, const std::array<std::uint8_t, 32>& scope,
                       base::ByteView binding)
    : user_(std::move(user)) {
  base::Sha256 digest;
  digest.update(base::as_bytes("quillvox/product-text/v1\0"sv));
  digest.update(scope);
  digest.update(binding);
  context_ = digest.finish();
}

base::Bytes TextSealer::seal(base::ByteView text) const {
  return user_.seal(context_, text);
}

std::optional<base::SecretBytes> TextSealer::open(base::ByteView sealed) const {
  return user_.open(context_, sealed);
}

}  // namespace quillvox::texts
