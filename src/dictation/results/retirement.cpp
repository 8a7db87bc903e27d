// How texts leave the disk. The schema queues a text in result_file_gc, in the same transaction in
// which the last row that needs it goes; one of a dictation that was thrown away before it was
// published, in segment_gc_candidate.
#include <algorithm>

#include "base/log.h"
#include "dictation/results/result_repository.h"

namespace quillvox::results {

using base::Sqlite;
using base::Uuid;

void ResultRepository::retire_texts(const base::OperationBudget& budget) {
  bool deferred = false;
  for (Uuid last; budget.may_continue();) {
    const auto page = store_.write([&](Sqlite& db) {
      std::vector<Uuid> ids;
      {
        auto row = db.prepare(
                         "SELECT artifact_id FROM result_file_gc q "
                         "JOIN retired_result_artifact a USING (artifact_id) "
                         "WHERE q.done = 0 AND artifact_id > ?1 "
                         "UNION SELECT artifact_id FROM segment_gc_candidate "
                         "WHERE artifact_id > ?1 ORDER BY artifact_id LIMIT 32")
                       .bind(last);
        while (row.step()) ids.push_back(row.uuid(0));
      }
      for (const Uuid& id : ids) deferred |= !retire_text(db, id);
      return ids;
    });
    if (!page) deferred = true;
    if (!page || page->empty()) break;
    last = page->back();
  }
  if (deferred) base::log_diagnostic(base::LogLevel::Warn, "Retired text cleanup deferred");
}

// The file goes just before the rows do: after a crash in between it is queued still, and a missing
// file counts as removed. Answers false when it must be tried again.
bool ResultRepository::retire_text(Sqlite& db, const Uuid& artifact_id) {
  auto in_use = texts_in_use_.find(artifact_id);
  if (in_use != texts_in_use_.end() && !in_use->second.expired()) return true;
  const auto removed = texts_.remove(artifact_id);
  if (!removed && removed.error() != base::FileError::NotFound) return false;
  db.run("UPDATE result_file_gc SET done = 1 WHERE artifact_id = ?", artifact_id);
  db.run("DELETE FROM segment_gc_candidate WHERE artifact_id = ?", artifact_id);
  // The row of a text that was delivered stays on record; its queue row then says `done`.
  db.run(
      "DELETE FROM result_artifact WHERE artifact_id = ?1 AND NOT EXISTS ("
      "  SELECT 1 FROM ordinary_attempt a WHERE a.operation_id = result_artifact.operation_id "
      "  AND ?1 IN (a.original, a.ready, a.artifact_id))",
      artifact_id);
  return true;
}

void ResultRepository::remove_unnamed_texts() {
  std::vector<Uuid> texts = texts_.take_earlier().value_or(std::vector<Uuid>());
  std::ranges::sort(texts);
  const auto unnamed = store_.write([&](Sqlite& db) {
    // Nearly all of them belong to results.
    std::vector<Uuid> published;
    auto row = db.prepare("SELECT artifact_id FROM result_artifact ORDER BY artifact_id");
    while (row.step()) published.push_back(row.uuid(0));
    std::vector<Uuid> ids;
    std::ranges::set_difference(texts, published, std::back_inserter(ids));
    auto named = db.prepare(
        "SELECT 1 FROM segment_complete WHERE artifact_id = ?1 "
        "UNION ALL SELECT 1 FROM editor_pending_candidate WHERE artifact_id = ?1 "
        "UNION ALL SELECT 1 FROM job_stage_part p JOIN job_ledger j USING (operation_id) "
        "          WHERE p.artifact_id = ?1 AND j.disposition != 'discarded' "
        "          AND j.published = 0 AND j.capture_kind = 'dictation'");
    std::erase_if(ids, [&](const Uuid& id) {
      named.reset();
      return named.bind(id).step();
    });
    return ids;
  });
  if (!unnamed) return;
  for (const Uuid& id : *unnamed) (void)texts_.remove(id);
}

}  // namespace quillvox::results
