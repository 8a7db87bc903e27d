/*
 * Runs the requests on the dictionary's rules as writes to the access store, reading a page
 * included. The methods here hand their work to run(), which passes the database to a body and
 * sorts failures into two kinds: a conflict that the body found, and Storage for the rest.
 */
#include "dictionary/dictionary.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;
using enum DictionaryConflict;

constexpr std::uint32_t kLargestPage = 100;

}  // namespace

// Whatever else the store refuses is a failure of the storage.
template <class Body>
std::invoke_result_t<Body&, Sqlite&> Dictionary::run(Body body) {
  using Result = std::invoke_result_t<Body&, Sqlite&>;
  // Stays empty if the store fails before the body has given an answer.
  std::optional<Result> answer;
  const auto done = store_.write([&](Sqlite& db) -> std::expected<void, profile::AuthError> {
    answer = body(db);
    if (!*answer) return std::unexpected(profile::AuthError::Malformed);  // rolls back
    return {};
  });
  // Malformed only makes the store give up the write and doesn't reach the caller. If save_rule
  // reports a conflict, that conflict is returned. If the body succeeded but the write failed, its
  // answer is dropped and the caller gets Storage.
  if (done || (answer && !*answer)) return std::move(*answer);
  return std::unexpected(Storage);
}

Dictionary::Answer<DictionaryPage> Dictionary::list(const std::optional<base::Uuid>& cursor,
                                                    std::uint32_t limit) {
  // 1 and 100 are accepted; 0 and 101 are turned away before the store is touched.
  if (limit < 1 || limit > kLargestPage) return std::unexpected(InvalidRequest);
  return run([&](Sqlite& db) -> Answer<DictionaryPage> {
    return read_dictionary_rules_page(db, cursor, limit);
  });
}

Dictionary::Answer<DictionaryEntry> Dictionary::save(const RuleChange& change) {
  return run([&](Sqlite& db) { return save_rule(db, change); });
}

Dictionary::Answer<void> Dictionary::remove(const base::Uuid& id, std::uint64_t expected_revision) {
  return run([&](Sqlite& db) { return remove_rule(db, id, expected_revision); });
}

Dictionary::Answer<bool> Dictionary::learns() {
  return run([](Sqlite& db) -> Answer<bool> {
    auto row = db.prepare("SELECT enabled FROM dictionary_learning_settings WHERE id = 1");
    if (!row.step()) return std::unexpected(Storage);
    return row.integer(0) != 0;
  });
}

Dictionary::Answer<bool> Dictionary::set_learning(bool enabled) {
  return run([&](Sqlite& db) -> Answer<bool> {
    db.run("UPDATE dictionary_learning_settings SET enabled = ? WHERE id = 1", enabled);
    return enabled;
  });
}

}  // namespace quillvox::dictionary
