-- The journal of a job's recognition, by which an interrupted one goes on where it stopped. Transcript strings,
-- geometry and timings are encrypted: head, snapshot and payload mean nothing here.

-- The jobs whose journal may be written.
CREATE VIEW segment_live_grant (operation_id) AS
SELECT j.operation_id FROM job_ledger j
WHERE j.granted = 1 AND j.state = 'held' AND j.disposition = 'live' AND j.published = 0
  AND NOT EXISTS (SELECT 1 FROM job_terminal_intent t WHERE t.operation_id = j.operation_id)
  AND (j.capture_kind = 'dictation' OR EXISTS (SELECT 1 FROM job_selection s WHERE s.operation_id = j.operation_id));

-- sequence is the number of the next checkpoint; complete_id the final text, once there is one.
CREATE TABLE segment_worker (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  sequence INTEGER NOT NULL CHECK (sequence >= 0),
  head BLOB NOT NULL CHECK (length(head) BETWEEN 1 AND 4096),
  complete_id BLOB UNIQUE CHECK (complete_id IS NULL OR length(complete_id) = 16)
) STRICT, WITHOUT ROWID;

-- What the recogniser knew when the job began. Apart from the worker's row, which changes with every checkpoint.
CREATE TABLE segment_snapshot (
  operation_id BLOB PRIMARY KEY REFERENCES segment_worker (operation_id) ON DELETE CASCADE,
  snapshot BLOB NOT NULL CHECK (length(snapshot) BETWEEN 1 AND 134217728)
) STRICT, WITHOUT ROWID;

CREATE TABLE segment_checkpoint (
  operation_id BLOB NOT NULL REFERENCES segment_worker (operation_id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL CHECK (sequence >= 0),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  payload BLOB NOT NULL CHECK (length(payload) BETWEEN 1 AND 134217728),
  PRIMARY KEY (operation_id, sequence)
) STRICT, WITHOUT ROWID;

-- Pins the final text: the original of a dictation, the instruction of a voice edit.
CREATE TABLE segment_complete (
  operation_id BLOB PRIMARY KEY REFERENCES segment_worker (operation_id) ON DELETE CASCADE,
  artifact_id BLOB NOT NULL UNIQUE CHECK (length(artifact_id) = 16),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  role TEXT NOT NULL CHECK (role IN ('original', 'instruction')),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8 AND byte_length != zeroblob(8)),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32)
) STRICT, WITHOUT ROWID;

CREATE TRIGGER segment_create BEFORE INSERT ON segment_worker
WHEN NEW.sequence != 0 OR NEW.complete_id IS NOT NULL
  OR EXISTS (SELECT 1 FROM segment_worker WHERE operation_id = NEW.operation_id)
  OR NOT EXISTS (SELECT 1 FROM segment_live_grant JOIN job_ledger USING (operation_id)
                 WHERE operation_id = NEW.operation_id AND generation = NEW.generation)
BEGIN SELECT RAISE(ABORT, 'invalid segment admission'); END;

-- A worker changes in three ways: a newer capture takes it over, it passes a checkpoint, or it is complete.
CREATE TRIGGER segment_advance BEFORE UPDATE ON segment_worker
WHEN NEW.operation_id != OLD.operation_id
  OR NOT EXISTS (SELECT 1 FROM segment_snapshot WHERE operation_id = OLD.operation_id)
  OR NOT EXISTS (SELECT 1 FROM segment_live_grant WHERE operation_id = OLD.operation_id)
  OR NOT (
    (NEW.generation > OLD.generation AND NEW.sequence = OLD.sequence AND NEW.complete_id IS OLD.complete_id)
    OR (NEW.generation = OLD.generation AND NEW.sequence = OLD.sequence + 1
      AND OLD.complete_id IS NULL AND NEW.complete_id IS NULL
      AND EXISTS (SELECT 1 FROM segment_checkpoint
                  WHERE operation_id = OLD.operation_id AND sequence = OLD.sequence AND generation = OLD.generation))
    OR (NEW.generation = OLD.generation AND NEW.sequence = OLD.sequence
      AND OLD.complete_id IS NULL AND NEW.complete_id IS NOT NULL
      AND EXISTS (SELECT 1 FROM segment_complete
                  WHERE operation_id = OLD.operation_id AND artifact_id = NEW.complete_id
                    AND generation = OLD.generation)))
BEGIN SELECT RAISE(ABORT, 'invalid segment advance'); END;

CREATE TRIGGER segment_append BEFORE INSERT ON segment_checkpoint
WHEN EXISTS (SELECT 1 FROM segment_checkpoint WHERE operation_id = NEW.operation_id AND sequence = NEW.sequence)
  OR NOT EXISTS (SELECT 1 FROM segment_snapshot WHERE operation_id = NEW.operation_id)
  OR NOT EXISTS (SELECT 1 FROM segment_worker JOIN segment_live_grant USING (operation_id)
                 WHERE operation_id = NEW.operation_id AND generation = NEW.generation AND sequence = NEW.sequence
                   AND complete_id IS NULL)
BEGIN SELECT RAISE(ABORT, 'stale segment'); END;
CREATE TRIGGER segment_checkpoint_immutable BEFORE UPDATE ON segment_checkpoint
BEGIN SELECT RAISE(ABORT, 'immutable segment'); END;

CREATE TRIGGER segment_snapshot_once BEFORE INSERT ON segment_snapshot
WHEN EXISTS (SELECT 1 FROM segment_snapshot WHERE operation_id = NEW.operation_id)
  OR NOT EXISTS (SELECT 1 FROM segment_worker JOIN segment_live_grant USING (operation_id)
                 WHERE operation_id = NEW.operation_id AND sequence = 0 AND complete_id IS NULL)
BEGIN SELECT RAISE(ABORT, 'invalid decode snapshot'); END;
CREATE TRIGGER segment_snapshot_immutable BEFORE UPDATE ON segment_snapshot
BEGIN SELECT RAISE(ABORT, 'immutable decode snapshot'); END;

CREATE TRIGGER segment_pin BEFORE INSERT ON segment_complete
WHEN EXISTS (SELECT 1 FROM segment_complete WHERE operation_id = NEW.operation_id OR artifact_id = NEW.artifact_id)
  OR NOT EXISTS (SELECT 1 FROM segment_worker w JOIN segment_live_grant USING (operation_id)
                 JOIN job_ledger j USING (operation_id)
                 WHERE operation_id = NEW.operation_id AND w.generation = NEW.generation AND w.sequence > 0
                   AND w.complete_id IS NULL
                   AND NEW.role = CASE j.capture_kind WHEN 'dictation' THEN 'original' ELSE 'instruction' END)
BEGIN SELECT RAISE(ABORT, 'invalid complete pin'); END;
CREATE TRIGGER segment_pin_immutable BEFORE UPDATE ON segment_complete
BEGIN SELECT RAISE(ABORT, 'immutable complete pin'); END;

-- The journal goes only with a discarded job.
CREATE TRIGGER segment_snapshot_retained BEFORE DELETE ON segment_snapshot
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
BEGIN SELECT RAISE(ABORT, 'retained decode snapshot'); END;
CREATE TRIGGER segment_worker_retained BEFORE DELETE ON segment_worker
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
BEGIN SELECT RAISE(ABORT, 'retained worker'); END;
CREATE TRIGGER segment_checkpoint_retained BEFORE DELETE ON segment_checkpoint
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
BEGIN SELECT RAISE(ABORT, 'retained segment'); END;
CREATE TRIGGER segment_pin_retained BEFORE DELETE ON segment_complete
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = OLD.operation_id AND disposition != 'discarded')
BEGIN SELECT RAISE(ABORT, 'retained complete pin'); END;

-- Pinned texts of discarded jobs, with everything that proves that their files may go.
CREATE TABLE segment_gc_candidate (
  operation_id BLOB NOT NULL REFERENCES job_ledger (operation_id),
  artifact_id BLOB NOT NULL CHECK (length(artifact_id) = 16),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  role TEXT NOT NULL CHECK (role IN ('original', 'instruction')),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8 AND byte_length != zeroblob(8)),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32),
  account_id BLOB NOT NULL CHECK (length(account_id) = 16),
  install_id BLOB NOT NULL CHECK (length(install_id) = 16),
  recovery_id BLOB NOT NULL CHECK (length(recovery_id) = 16),
  profile_id TEXT NOT NULL CHECK (length(profile_id) = 36),
  intent_id BLOB NOT NULL CHECK (length(intent_id) = 16),
  PRIMARY KEY (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;

CREATE TRIGGER segment_gc_immutable BEFORE UPDATE ON segment_gc_candidate
BEGIN SELECT RAISE(ABORT, 'immutable reclamation identity'); END;
CREATE TRIGGER segment_gc_insert BEFORE INSERT ON segment_gc_candidate
WHEN NOT EXISTS (
  SELECT 1 FROM segment_complete c JOIN job_ledger j USING (operation_id) JOIN product_profile_identity p ON p.slot = 1
  WHERE operation_id = NEW.operation_id AND c.artifact_id = NEW.artifact_id AND c.generation = NEW.generation
    AND c.role = NEW.role AND c.revision = NEW.revision AND c.byte_length = NEW.byte_length AND c.sha256 = NEW.sha256
    AND j.disposition = 'discarded' AND j.account_id = NEW.account_id AND j.install_id = NEW.install_id
    AND j.recovery_id = NEW.recovery_id AND j.intent_id = NEW.intent_id AND p.profile_id = NEW.profile_id)
BEGIN SELECT RAISE(ABORT, 'unverified reclamation identity'); END;

CREATE TRIGGER segment_discard AFTER UPDATE OF disposition ON job_ledger
WHEN NEW.disposition = 'discarded' AND OLD.disposition != 'discarded'
BEGIN
  INSERT INTO segment_gc_candidate (operation_id, artifact_id, generation, role, revision, byte_length, sha256,
                                    account_id, install_id, recovery_id, profile_id, intent_id)
  SELECT c.operation_id, c.artifact_id, c.generation, c.role, c.revision, c.byte_length, c.sha256,
         NEW.account_id, NEW.install_id, NEW.recovery_id, p.profile_id, NEW.intent_id
  FROM segment_complete c JOIN product_profile_identity p ON p.slot = 1
  WHERE c.operation_id = NEW.operation_id
  ON CONFLICT DO NOTHING;
  DELETE FROM segment_worker WHERE operation_id = NEW.operation_id;
END;
