/*
 * Brings a profile database up to date or refuses it. migrate reads two numbers from the file's
 * header to tell a new file from a known or a foreign one, before anything is written. Then
 * apply_versions runs the scripts that the file lacks, and those of version 0 follow.
 */
#include "store/profile/schema.h"

#include <stdexcept>
#include <string>

namespace quillvox::profile {
namespace {

std::int64_t read_integer(base::Sqlite& database, std::string_view sql) {
  auto row = database.prepare(sql);
  row.step();
  return row.integer(0);
}

}  // namespace

void apply_versions(base::Sqlite& database, int after, int last) {
  for (int version = after + 1; version <= last; ++version) {
    for (const SchemaScript& script : kSchemaScripts) {
      if (script.version == version) database.execute(script.sql);
    }
    database.execute("PRAGMA user_version = " + std::to_string(version));
  }
}

void migrate(base::Sqlite& database) {
  const auto application = read_integer(database, "PRAGMA application_id");
  const auto version = read_integer(database, "PRAGMA user_version");
  // Another program's file may have both numbers at 0 too, so a new one must also have an empty
  // schema.
  const bool empty = application == 0 && version == 0 &&
                     !read_integer(database, "SELECT EXISTS(SELECT 1 FROM sqlite_schema)");
  if (!empty && application != kApplicationId) {
    throw std::runtime_error("unrecognized database at product profile path");
  }
  if (!empty && (version < 1 || version > kSchemaVersion)) {
    throw std::runtime_error("unsupported product profile schema version " +
                             std::to_string(version));
  }
  // A new file gets versions 1 to 23; one at 21 gets 22 and 23.
  apply_versions(database, static_cast<int>(version), kSchemaVersion);

  for (const SchemaScript& script : kSchemaScripts) {
    if (script.version == 0) database.execute(script.sql);
  }
  // ADD COLUMN fails on a column that exists, so look first.
  if (!read_integer(database,
                    "SELECT EXISTS(SELECT 1 FROM pragma_table_info('dictionary_learning_pending') "
                    "WHERE name = 'observed_at')")) {
    database.execute(
        "ALTER TABLE dictionary_learning_pending ADD COLUMN observed_at INTEGER NOT NULL DEFAULT "
        "0");
  }
}

}  // namespace quillvox::profile
