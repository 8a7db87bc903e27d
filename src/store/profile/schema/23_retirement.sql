-- Texts that nothing holds any more leave the disk.

-- A settled dictation. Its stage digests and delivery ledger stay as a record but no longer allow reading its text.
CREATE VIEW retired_dictation (operation_id) AS
SELECT j.operation_id FROM job_ledger j
WHERE j.capture_kind = 'dictation' AND j.state = 'committed' AND j.published = 1
  AND NOT EXISTS (SELECT 1 FROM result_entry r WHERE r.operation_id = j.operation_id)
  AND NOT EXISTS (SELECT 1 FROM result_receipt r WHERE r.operation_id = j.operation_id);

CREATE INDEX job_stage_part_artifact_owner ON job_stage_part (artifact_id, operation_id);

-- Keeps the first pair of texts for recognition reports, the current pair, the text to undo to, and what a receipt
-- names.
CREATE VIEW retired_result_artifact (artifact_id, operation_id, account_id) AS
SELECT a.artifact_id, a.operation_id, j.account_id
FROM result_artifact a JOIN job_ledger j ON j.operation_id = a.operation_id
WHERE j.capture_kind = 'dictation' AND j.state = 'committed' AND j.published = 1
  AND NOT EXISTS (
    SELECT 1 FROM result_entry r WHERE r.operation_id = a.operation_id AND (
      a.artifact_id IN (r.original, r.ready, r.previous_ready)
      OR EXISTS (SELECT 1 FROM job_stage_part p
                 WHERE p.artifact_id = a.artifact_id AND p.operation_id = a.operation_id)))
  AND NOT EXISTS (SELECT 1 FROM result_receipt r
                  WHERE r.operation_id = a.operation_id AND a.artifact_id IN (r.original, r.ready))
  AND NOT EXISTS (SELECT 1 FROM job_stage_part p
                  WHERE p.artifact_id = a.artifact_id AND p.operation_id != a.operation_id)
  AND NOT EXISTS (SELECT 1 FROM segment_complete c
                  WHERE c.artifact_id = a.artifact_id AND c.operation_id != a.operation_id)
  AND NOT EXISTS (SELECT 1 FROM editor_pending_candidate c
                  WHERE c.artifact_id = a.artifact_id AND c.operation_id != a.operation_id);

-- Files to unlink. Written together with the last release, so that a file in use or an interrupted unlink stays
-- pending.
CREATE TABLE result_file_gc (
  artifact_id BLOB PRIMARY KEY REFERENCES result_artifact (artifact_id) ON DELETE CASCADE,
  done INTEGER NOT NULL DEFAULT 0 CHECK (done IN (0, 1))
) STRICT, WITHOUT ROWID;
CREATE INDEX result_file_pending ON result_file_gc (artifact_id) WHERE done = 0;

-- The journal now also goes with a settled dictation.
DROP TRIGGER segment_snapshot_retained;
DROP TRIGGER segment_worker_retained;
DROP TRIGGER segment_checkpoint_retained;
DROP TRIGGER segment_pin_retained;
CREATE TRIGGER segment_snapshot_retained BEFORE DELETE ON segment_snapshot
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
  AND NOT EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id)
BEGIN SELECT RAISE(ABORT, 'retained decode snapshot'); END;
CREATE TRIGGER segment_worker_retained BEFORE DELETE ON segment_worker
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
  AND NOT EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id)
BEGIN SELECT RAISE(ABORT, 'retained worker'); END;
CREATE TRIGGER segment_checkpoint_retained BEFORE DELETE ON segment_checkpoint
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
  AND NOT EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id)
BEGIN SELECT RAISE(ABORT, 'retained segment'); END;
CREATE TRIGGER segment_pin_retained BEFORE DELETE ON segment_complete
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
  AND NOT EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id)
BEGIN SELECT RAISE(ABORT, 'retained complete pin'); END;

-- A release queues only what the view above lists: a text that the receipt or another job still names stays.
CREATE TRIGGER result_release_files AFTER DELETE ON result_entry
BEGIN
  INSERT INTO result_file_gc (artifact_id)
  SELECT artifact_id FROM retired_result_artifact WHERE operation_id = OLD.operation_id ON CONFLICT DO NOTHING;
  DELETE FROM segment_worker
  WHERE operation_id = OLD.operation_id
    AND EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id);
END;
CREATE TRIGGER receipt_release_files AFTER DELETE ON result_receipt
BEGIN
  INSERT INTO result_file_gc (artifact_id)
  SELECT artifact_id FROM retired_result_artifact WHERE operation_id = OLD.operation_id ON CONFLICT DO NOTHING;
  DELETE FROM segment_worker
  WHERE operation_id = OLD.operation_id
    AND EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = OLD.operation_id);
END;
CREATE TRIGGER result_release_edits AFTER UPDATE OF ready, previous_ready ON result_entry
BEGIN
  INSERT INTO result_file_gc (artifact_id)
  SELECT artifact_id FROM retired_result_artifact
  WHERE operation_id = OLD.operation_id AND artifact_id IN (OLD.ready, OLD.previous_ready) ON CONFLICT DO NOTHING;
END;
-- A publication that neither delivers nor keeps its text releases the result before the job counts as published.
CREATE TRIGGER result_release_segments AFTER UPDATE OF published ON job_ledger
WHEN OLD.published = 0 AND NEW.published = 1
BEGIN
  INSERT INTO result_file_gc (artifact_id)
  SELECT artifact_id FROM retired_result_artifact WHERE operation_id = NEW.operation_id ON CONFLICT DO NOTHING;
  DELETE FROM segment_worker
  WHERE operation_id = NEW.operation_id
    AND EXISTS (SELECT 1 FROM retired_dictation WHERE operation_id = NEW.operation_id);
END;

-- Practice dictations keep nothing.
DELETE FROM result_session_last
WHERE operation_id IN (SELECT operation_id FROM job_ledger WHERE trial_context_id IS NOT NULL AND published = 1);
DELETE FROM result_receipt
WHERE operation_id IN (SELECT operation_id FROM job_ledger WHERE trial_context_id IS NOT NULL AND published = 1);
DELETE FROM result_entry
WHERE operation_id IN (SELECT operation_id FROM job_ledger WHERE trial_context_id IS NOT NULL AND published = 1);
INSERT INTO result_file_gc (artifact_id)
SELECT artifact_id FROM retired_result_artifact WHERE true ON CONFLICT DO NOTHING;
DELETE FROM segment_worker WHERE operation_id IN (SELECT operation_id FROM retired_dictation);
