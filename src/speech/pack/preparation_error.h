// What can be wrong with a speech pack.
#pragma once

#include <cstdint>

#include "base/records.h"

namespace quillvox::pack {

// Why there is no speech pack to work with. The names are those that the pages know.
enum class PreparationError : std::uint8_t {
  Unprovisioned,  // this installation doesn't say which pack it trusts
  Integrity,      // content that is not what the signed index says
  Missing,
  Storage,
  Network,
  Access,
  Stale,  // the request is no longer the current one
};
TEXTS(PreparationError, {PreparationError::Unprovisioned, "unprovisioned"},
      {PreparationError::Integrity, "integrity"}, {PreparationError::Missing, "missing"},
      {PreparationError::Storage, "storage"}, {PreparationError::Network, "network"},
      {PreparationError::Access, "access"}, {PreparationError::Stale, "stale"})

}  // namespace quillvox::pack
