#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <memory>

#include "profile/access_store.h"

namespace quillvox::profile {

struct TemporaryFolder {
  TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "profile-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    path = name;
  }
  ~TemporaryFolder() { std::filesystem::remove_all(path); }
  std::filesystem::path path;
};

inline base::Sealer user_key(std::uint8_t seed = 1) {
  return base::Sealer(base::SecretBytes(32, seed));
}

inline std::unique_ptr<AccessStore> open_store(const std::filesystem::path& folder,
                                               const base::Clock& clock = base::Clock::system(),
                                               base::Sealer key = user_key()) {
  auto store = AccessStore::open(folder, std::move(key), clock);
  if (!store) throw std::runtime_error(store.error());
  return std::move(*store);
}

}  // namespace quillvox::profile
