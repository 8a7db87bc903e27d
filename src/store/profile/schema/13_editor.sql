-- Texts that the editing stage made and that no job has adopted yet. A candidate that is being collected can no longer
-- be adopted.
CREATE TABLE editor_pending_candidate (
  artifact_id BLOB PRIMARY KEY CHECK (length(artifact_id) = 16),
  operation_id BLOB NOT NULL REFERENCES job_ledger (operation_id),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  nonce BLOB NOT NULL CHECK (length(nonce) = 16),
  role TEXT NOT NULL CHECK (role IN ('ready', 'replacement')),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8 AND byte_length != zeroblob(8)),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32),
  collecting INTEGER NOT NULL DEFAULT 0 CHECK (collecting IN (0, 1))
) STRICT, WITHOUT ROWID;
CREATE INDEX job_stage_part_by_artifact ON job_stage_part (artifact_id);
CREATE INDEX editor_pending_by_operation ON editor_pending_candidate (operation_id);

CREATE TRIGGER editor_pending_adoption BEFORE INSERT ON job_stage_part
WHEN EXISTS (
  SELECT 1 FROM editor_pending_candidate c
  WHERE c.artifact_id = NEW.artifact_id AND (
    c.collecting = 1 OR c.operation_id != NEW.operation_id OR c.role != NEW.role OR c.revision != NEW.revision
    OR c.byte_length != NEW.byte_length OR c.sha256 != NEW.sha256))
BEGIN SELECT RAISE(ABORT, 'invalid pending editor part'); END;

-- Why a job published its original text in place of an edited one.
CREATE TABLE editor_fallback (
  operation_id BLOB PRIMARY KEY REFERENCES job_stage (operation_id),
  bundle_id BLOB NOT NULL UNIQUE REFERENCES job_stage (bundle_id),
  reason TEXT NOT NULL CHECK (
    reason IN ('meaning_uncertain', 'incomplete', 'worker_unavailable', 'candidate_unavailable', 'deadline'))
) STRICT, WITHOUT ROWID;

CREATE TRIGGER editor_fallback_insert BEFORE INSERT ON editor_fallback
WHEN NOT EXISTS (SELECT 1 FROM job_stage
                 WHERE operation_id = NEW.operation_id AND bundle_id = NEW.bundle_id AND selected = 'original')
BEGIN SELECT RAISE(ABORT, 'manual Original expected'); END;
CREATE TRIGGER editor_fallback_immutable BEFORE UPDATE ON editor_fallback
BEGIN SELECT RAISE(ABORT, 'immutable editor disposition'); END;
