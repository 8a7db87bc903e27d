/*
 * Runs each operation on the stored rules as one write to the store, through run(), and keeps a
 * snapshot of the enabled rules in memory. Operations that may change rules call snapshot() after
 * their write has ended, so that the next reader finds it ready. mutex_ guards just the pointer to
 * the snapshot and isn't held while the store is read. learning_ is a counter that shows whether
 * learning was switched since a correction was noted.
 */
#include "text/dictionary/dictionary.h"

#include "base/files.h"
#include "base/log.h"
#include "base/thread.h"
#include "store/settings/history_policy.h"
#include "text/dictionary/old_words.h"
#include "text/dictionary/starter.h"

namespace quillvox::dictionary {
namespace {

using base::Sqlite;
using enum DictionaryConflict;

constexpr std::uint32_t kLargestPage = 100;

}  // namespace

std::unique_ptr<Dictionary> Dictionary::open(profile::AccessStore& store,
                                             const std::filesystem::path& data_folder) {
  auto opened = std::make_unique<Dictionary>(store);
  opened->older_words_ = take_over_old_words(store, data_folder);
  if (!opened->run(apply_starter_dictionary)) {
    base::log_diagnostic(base::LogLevel::Warn, "Starter dictionary unavailable");
  }
  const auto learns = opened->run([](Sqlite& db) -> Answer<bool> {
    migrate_learning_tables(db);
    return reads_word_learning(db);
  });
  // A failed reading counts as off. The counter starts at 1 for on and at 0 for off.
  opened->learning_ = learns.value_or(false);
  // The thread refers to the object itself, which keeps its address on the heap when the pointer
  // to it is returned.
  opened->preparing_ = base::start_thread(
      "dictionary", [&all = *opened](const std::stop_token&) { (void)all.snapshot(); });
  return opened;
}

Dictionary::Dictionary(profile::AccessStore& store)
    : store_(store), snapshot_(std::make_shared<const DictionarySnapshot>(EnabledRules())) {}

// Whatever the store itself refuses is a failure of the storage.
template <class Body>
std::invoke_result_t<Body&, Sqlite&> Dictionary::run(Body body) {
  using Result = std::invoke_result_t<Body&, Sqlite&>;
  std::optional<Result> answer;
  const auto done = store_.write([&](Sqlite& db) -> std::expected<void, profile::Refused> {
    answer = body(db);
    if (!*answer) return std::unexpected(profile::Refused::Malformed);  // rolls back
    return {};
  });
  // If the body refused, its own reason goes out, not the Malformed that rolled the write back. If
  // the body agreed or never ran, and the store failed, the reason is Storage.
  if (done || (answer && !*answer)) return std::move(*answer);
  return std::unexpected(Storage);
}

Dictionary::Answer<DictionaryPage> Dictionary::list(const std::optional<base::Uuid>& cursor,
                                                    std::uint32_t limit) {
  if (limit < 1 || limit > kLargestPage) return std::unexpected(InvalidRequest);
  return run([&](Sqlite& db) -> Answer<DictionaryPage> {
    return read_dictionary_rules_page(db, cursor, limit);
  });
}

Dictionary::Answer<DictionaryEntry> Dictionary::save(const RuleChange& change) {
  auto saved = run([&](Sqlite& db) { return save_rule(db, change); });
  if (saved) (void)snapshot();
  return saved;
}

Dictionary::Answer<void> Dictionary::remove(const base::Uuid& id, std::uint64_t expected_revision) {
  const auto removed = run([&](Sqlite& db) { return remove_rule(db, id, expected_revision); });
  if (removed) (void)snapshot();
  return removed;
}

Dictionary::Answer<bool> Dictionary::set_learning(bool enabled) {
  return run([&](Sqlite& db) -> Answer<bool> {
    set_word_learning(db, enabled);
    // Setting the state that holds already must not use up a number. From 1, off gives 2 and on
    // again gives 3, so learn() refuses a correction noted at 1 although learning is on.
    if (enabled != (learning_ % 2 == 1)) ++learning_;
    return enabled;
  });
}

Dictionary::Answer<std::optional<LearnedAlias>> Dictionary::learn(const base::Uuid& dictation,
                                                                  std::uint64_t generation,
                                                                  const CorrectionPair& pair) {
  auto learned = run([&](Sqlite& db) -> Answer<std::optional<LearnedAlias>> {
    if (generation != learning_ || !settings::capture_allows_learning(db, dictation)) {
      return std::nullopt;
    }
    return learn_correction_pair(db, dictation, pair);
  });
  if (learned && *learned) (void)snapshot();
  return learned;
}

Dictionary::Answer<bool> Dictionary::undo(const LearnedAlias& learned) {
  const auto undone = run([&](Sqlite& db) { return undo_learned_alias(db, learned); });
  // Asks whether there is an answer, not whether it is true. A needless call is cheap: snapshot()
  // reads the rules again only if the revision differs.
  if (undone) (void)snapshot();
  return undone;
}

Dictionary::Answer<void> Dictionary::export_to(const std::filesystem::path& path) {
  const auto all = run([](Sqlite& db) -> Answer<std::vector<DictionaryEntry>> {
    return read_all_dictionary_entries(db);
  });
  if (!all) return std::unexpected(all.error());
  const std::string document = write_document(*all);
  // The same limit as in import_from(), which would refuse a larger file.
  if (document.size() > kLargestDocument) return std::unexpected(Storage);
  if (!base::replace_file(path, base::as_bytes(document))) return std::unexpected(Storage);
  return {};
}

std::expected<void, RefusedImport> Dictionary::import_from(const std::filesystem::path& path) {
  const auto file = base::read_file(path, kLargestDocument);
  if (!file) {
    const bool is_too_large = file.error() == base::FileError::TooLarge;
    return std::unexpected(RefusedImport{is_too_large ? InvalidRequest : Storage});
  }
  const auto changes = read_document(base::as_text(*file));
  if (!changes) return std::unexpected(changes.error());
  for (;;) {
    bool gave_way = false;  // to a paste, which can't wait for a large file
    std::optional<DictionaryRule> refused;
    const auto done = run([&](Sqlite& db) -> Answer<void> {
      for (const RuleChange& change : *changes) {
        // Asked before each rule. Giving way returns an error, so what was saved is rolled back
        // and the loop starts again at the first rule: stopped before rule 200, the 199 saved ones
        // are undone.
        gave_way = store_.is_wanted_for_effect();
        if (gave_way) return std::unexpected(Storage);
        if (const auto saved = save_rule(db, change); !saved) {
          refused = change.rule;
          return std::unexpected(saved.error());
        }
      }
      return {};
    });
    // Must come before the test of done, since giving way also ends as a Storage failure.
    if (gave_way) continue;
    if (!done) return std::unexpected(RefusedImport{done.error(), std::move(refused)});
    (void)snapshot();
    return {};
  }
}

std::shared_ptr<const DictionarySnapshot> Dictionary::snapshot() {
  const auto known = [&] {
    std::lock_guard lock(mutex_);
    return snapshot_;
  }();
  auto rules = run([&](Sqlite& db) -> Answer<std::optional<EnabledRules>> {
    if (read_vocabulary_revision(db) == known->revision) return std::nullopt;
    return read_enabled_rules(db);
  });
  if (!rules || !*rules) return known;
  auto fresh = std::make_shared<const DictionarySnapshot>(std::move(**rules));
  std::lock_guard lock(mutex_);
  // The lock was free during the reading, so a newer snapshot may be here already; an older
  // reading must not replace it.
  if (snapshot_->revision < fresh->revision) snapshot_ = fresh;
  // Another thread may have made the same one meanwhile.
  return snapshot_->revision == fresh->revision ? snapshot_ : fresh;
}

}  // namespace quillvox::dictionary
