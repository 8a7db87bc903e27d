/*
 * Computes SHA-256 with OpenSSL. The context is kept ready for data: State starts it when built,
 * and finish starts it again after each digest.
 */
#include "base/digest.h"

#include <openssl/evp.h>

#include <new>

namespace quillvox::base {

struct Sha256::State {
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  State() {
    if (!context) throw std::bad_alloc();
    start();
  }
  ~State() { EVP_MD_CTX_free(context); }
  State(const State&) = delete;
  State& operator=(const State&) = delete;
  // EVP_sha256() would look the algorithm up at each use, which takes longer than a short digest.
  void start() {
    // Fetched once, by the first thread that gets here, and shared by all contexts.
    static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    EVP_DigestInit_ex(context, algorithm, nullptr);
  }
};

Sha256::Sha256() : state_(std::make_unique<State>()) {}
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

// A moved-from object has no state; it needs a new one assigned before this or finish.
void Sha256::update(ByteView bytes) {
  EVP_DigestUpdate(state_->context, bytes.data(), bytes.size());
}

Sha256Digest Sha256::finish() {
  Sha256Digest digest;
  EVP_DigestFinal_ex(state_->context, digest.data(), nullptr);
  // A finalised context takes no more data until it is initialised again.
  state_->start();
  return digest;
}

Sha256Digest sha256(ByteView bytes) {
  Sha256 hash;
  hash.update(bytes);
  return hash.finish();
}

}  // namespace quillvox::base
