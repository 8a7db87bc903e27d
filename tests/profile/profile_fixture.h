/*
 * Gives the profile tests a fixed sealing key and an opened store; the same seed gives the same
 * key, so a folder can be opened again or, with another seed, as a stranger would.
 */
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>

#include "store/profile/access_store.h"
#include "support/temporary_folder.h"

namespace quillvox::profile {

using test::TemporaryFolder;

inline base::Sealer user_key(std::uint8_t seed = 1) {
  return base::Sealer(base::SecretBytes(32, seed));
}

inline std::unique_ptr<AccessStore> open_store(const std::filesystem::path& folder,
                                               const base::Clock& clock = base::Clock::system(),
                                               base::Sealer key = user_key()) {
  auto store = AccessStore::open(folder, std::move(key), clock);
  // Throws because gtest's ASSERT macros need a function that returns void.
  if (!store) throw std::runtime_error(store.error());
  return std::move(*store);
}

}  // namespace quillvox::profile
