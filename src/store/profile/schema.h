// The schema of the profile database, private to this folder and its tests.
//
// It stands in the SQL files of the folder `schema`, one for each version that changed it (6, 7, 9
// and 16 didn't). Released files never change: a later change is a new file with the next number.
// The names, constraints and messages are a file format.
//
//   - Identifiers are 16-byte blobs; only the profile's own is text.
//   - Unsigned counters are eight big-endian bytes (base::counter_blob). Those that SQL itself
//     counts up are two 32-bit integers, hi and lo.
//   - Tables whose rows never change have no rowid and guard their one key before conflict
//     handling, because a replacing insert runs no delete triggers. ON CONFLICT DO NOTHING on such
//     a table therefore aborts.
#pragma once

#include <span>

#include "base/sqlite.h"

namespace quillvox::profile {

inline constexpr int kSchemaVersion = 23;
inline constexpr int kApplicationId = 0x51565046;

struct SchemaScript {
  int version;  // 0: runs at every opening
  const char* sql;
};
extern const std::span<const SchemaScript> kSchemaScripts;

// Both run inside the caller's transaction, so that a failing step leaves the old version whole.
void apply_versions(base::Sqlite& database, int after, int last);
// Recognises the file and brings it up to date. A file that isn't ours is refused by an exception.
void migrate(base::Sqlite& database);

}  // namespace quillvox::profile
