/*
 * Encrypts small values with one key per user and opens them again. for_user finds or makes the
 * key file and hands its bytes to the constructor, which readies libsodium and checks the size, so
 * that seal and open can rely on both. Both work on the same layout of form byte, nonce,
 * ciphertext and tag, and change nothing in the Sealer.
 */
#include "base/sealing.h"

#include <fcntl.h>
#include <sodium.h>
#include <sys/stat.h>
#include <unistd.h>

#include <stdexcept>

#include "base/random.h"

namespace quillvox::base {
namespace {

constexpr std::size_t kKeySize = crypto_aead_xchacha20poly1305_ietf_KEYBYTES;
constexpr std::size_t kNonceSize = crypto_aead_xchacha20poly1305_ietf_NPUBBYTES;
constexpr std::size_t kTagSize = crypto_aead_xchacha20poly1305_ietf_ABYTES;
// Stands first in each sealed value; open refuses any other first byte.
constexpr std::uint8_t kForm = 1;

}  // namespace

std::expected<Sealer, FileError> Sealer::for_user(const std::filesystem::path& key_file) {
  if (auto made = make_own_folder(key_file.parent_path()); !made) {
    return std::unexpected(made.error());
  }
  auto folder = open_folder(key_file.parent_path());
  if (!folder) return std::unexpected(folder.error());
  const std::string name = key_file.filename();

  auto file = open_file_at(folder->get(), name);
  // Only a missing file leads to a new key. Other errors are returned further down, so an
  // unreadable key is never replaced.
  if (!file && file.error() == FileError::NotFound) {
    auto fresh = NewFile::create(folder->get(), name);
    if (!fresh) return std::unexpected(fresh.error());
    SecretBytes key(kKeySize);
    fill_random(key);
    if (auto written = write_all(fresh->descriptor(), key); !written) {
      return std::unexpected(written.error());
    }
    // Another start of the program may have been faster; then its key counts.
    auto published = fresh->publish();
    if (!published && published.error() != FileError::Exists) {
      return std::unexpected(published.error());
    }
    // Reads the key back by name, so that whoever lost the race uses the winner's key and not its
    // own.
    file = open_file_at(folder->get(), name);
  }
  if (!file) return std::unexpected(file.error());
  struct stat status;
  if (fstat(file->get(), &status) != 0 || status.st_uid != geteuid()) {
    return std::unexpected(FileError::Denied);
  }
  if (status.st_mode & 077) (void)fchmod(file->get(), 0600);
  auto content = read_all(file->get(), kKeySize);
  if (!content) return std::unexpected(content.error());
  SecretBytes key = secret_copy(*content);
  // Wiped before the size check, so that the plain copy is gone on either way out.
  wipe(content->data(), content->size());
  if (key.size() != kKeySize) return std::unexpected(FileError::WrongKind);
  return Sealer(std::move(key));
}

Sealer::Sealer(SecretBytes key) : key_(std::move(key)) {
  // Without this, the library takes the code for any processor, which is three times as slow.
  static const bool ready = sodium_init() >= 0;
  if (!ready) throw std::runtime_error("the library libsodium doesn't work here");
  if (key_.size() != kKeySize) throw std::invalid_argument("a sealing key has 32 bytes");
}

Bytes Sealer::seal(ByteView context, ByteView content) const {
  // Ten bytes of content give 1 + 24 + 10 + 16 = 51.
  Bytes sealed(1 + kNonceSize + content.size() + kTagSize);
  sealed[0] = kForm;
  std::uint8_t* nonce = sealed.data() + 1;
  fill_random({nonce, kNonceSize});
  crypto_aead_xchacha20poly1305_ietf_encrypt(nonce + kNonceSize, nullptr, content.data(),
                                             content.size(), context.data(), context.size(),
                                             nullptr, nonce, key_.data());
  return sealed;
}

std::optional<SecretBytes> Sealer::open(ByteView context, ByteView sealed) const {
  // Without the size check, the subtraction below would wrap around for short input. Exactly 41
  // bytes is valid and opens to empty content.
  if (sealed.size() < 1 + kNonceSize + kTagSize || sealed[0] != kForm) return {};
  const std::uint8_t* nonce = sealed.data() + 1;
  SecretBytes content(sealed.size() - 1 - kNonceSize - kTagSize);
  // Fails if the key, the context or a single sealed byte differs; the caller gets the same empty
  // result for each.
  if (crypto_aead_xchacha20poly1305_ietf_decrypt(
          content.data(), nullptr, nullptr, nonce + kNonceSize, sealed.size() - 1 - kNonceSize,
          context.data(), context.size(), nonce, key_.data()) != 0) {
    return {};
  }
  return content;
}

}  // namespace quillvox::base
