-- What a committed dictation publishes. The texts lie in files of the text store; here is which text is which.

-- The target of the deferred references below: a result or a receipt commits only together with its job's publication.
CREATE UNIQUE INDEX job_ledger_publication_reference ON job_ledger (operation_id, published);

CREATE TABLE result_artifact (
  artifact_id BLOB PRIMARY KEY CHECK (length(artifact_id) = 16),
  operation_id BLOB NOT NULL REFERENCES job_ledger (operation_id),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  part TEXT NOT NULL CHECK (part IN ('original', 'ready')),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32),
  UNIQUE (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;

-- An original must be exactly the text with which the job's recognition ended.
CREATE TRIGGER result_artifact_insert BEFORE INSERT ON result_artifact
WHEN EXISTS (SELECT 1 FROM result_artifact WHERE artifact_id = NEW.artifact_id)
  OR NOT EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = NEW.operation_id AND state = 'committed'
                   AND capture_kind = 'dictation' AND disposition != 'discarded')
  OR (NEW.part = 'original' AND NOT EXISTS (
    SELECT 1 FROM segment_complete c JOIN segment_worker w USING (operation_id)
    WHERE operation_id = NEW.operation_id AND w.complete_id = c.artifact_id AND c.artifact_id = NEW.artifact_id
      AND c.role = 'original' AND c.generation = NEW.generation AND c.revision = NEW.revision
      AND c.byte_length = NEW.byte_length AND c.sha256 = NEW.sha256))
BEGIN SELECT RAISE(ABORT, 'unauthorized result pin'); END;
CREATE TRIGGER result_artifact_immutable BEFORE UPDATE ON result_artifact
BEGIN SELECT RAISE(ABORT, 'immutable result pin'); END;

-- previous_ready and undo_token allow one step back after an edit.
CREATE TABLE result_entry (
  operation_id BLOB PRIMARY KEY,
  bundle_id BLOB NOT NULL UNIQUE REFERENCES job_stage (bundle_id),
  published INTEGER NOT NULL DEFAULT 1 CHECK (published = 1),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  original BLOB NOT NULL,
  ready BLOB,
  effective TEXT NOT NULL CHECK (effective IN ('original', 'ready') AND (effective = 'original' OR ready IS NOT NULL)),
  archived INTEGER NOT NULL CHECK (archived IN (0, 1)),
  completeness TEXT NOT NULL DEFAULT 'unknown' CHECK (completeness IN ('unknown', 'complete', 'partial')),
  delivery TEXT NOT NULL DEFAULT 'manual' CHECK (delivery IN ('verified', 'manual', 'uncertain')),
  delivery_reason TEXT DEFAULT 'manual_delivery',
  previous_ready BLOB,
  undo_token BLOB UNIQUE CHECK (undo_token IS NULL OR length(undo_token) = 16),
  CHECK ((delivery = 'verified' AND delivery_reason IS NULL)
    OR (delivery != 'verified' AND delivery_reason IS NOT NULL
      AND length(CAST(delivery_reason AS BLOB)) BETWEEN 1 AND 128)),
  CHECK ((previous_ready IS NULL) = (undo_token IS NULL) AND (undo_token IS NULL OR ready IS NOT NULL)),
  FOREIGN KEY (operation_id, published) REFERENCES job_ledger (operation_id, published) DEFERRABLE INITIALLY DEFERRED,
  FOREIGN KEY (operation_id, original) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, ready) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, previous_ready) REFERENCES result_artifact (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX result_nonarchive ON result_entry (operation_id) WHERE archived = 0;

-- The first revision is the staged bundle, unchanged.
CREATE TRIGGER result_first_revision BEFORE INSERT ON result_entry
WHEN NEW.revision != x'0000000000000001' OR NEW.undo_token IS NOT NULL
  OR EXISTS (SELECT 1 FROM result_entry WHERE operation_id = NEW.operation_id OR bundle_id = NEW.bundle_id)
  OR NOT EXISTS (
    SELECT 1 FROM job_stage s JOIN job_terminal_intent t USING (operation_id) JOIN job_ledger j USING (operation_id)
    WHERE operation_id = NEW.operation_id AND s.bundle_id = NEW.bundle_id AND s.selected = NEW.effective
      AND t.decision = 'commit' AND t.stage_bundle_id = s.bundle_id AND j.published = 0)
  OR NOT EXISTS (
    SELECT 1 FROM job_stage_part p JOIN result_artifact a USING (operation_id, artifact_id)
    WHERE operation_id = NEW.operation_id AND artifact_id = NEW.original AND p.role = 'original' AND a.part = 'original'
      AND a.revision = p.revision AND a.byte_length = p.byte_length AND a.sha256 = p.sha256)
  OR NEW.ready IS NOT (SELECT artifact_id FROM job_stage_part WHERE operation_id = NEW.operation_id AND role = 'ready')
  OR (NEW.ready IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM job_stage_part p JOIN result_artifact a USING (operation_id, artifact_id)
    WHERE operation_id = NEW.operation_id AND artifact_id = NEW.ready AND p.role = 'ready' AND a.part = 'ready'
      AND a.revision = p.revision AND a.byte_length = p.byte_length AND a.sha256 = p.sha256))
BEGIN SELECT RAISE(ABORT, 'invalid initial result revision'); END;
CREATE TRIGGER result_origin_immutable
BEFORE UPDATE OF operation_id, bundle_id, original, published, completeness ON result_entry
BEGIN SELECT RAISE(ABORT, 'immutable published identity'); END;

-- The last result of each session. Its row must go before the result's.
CREATE TABLE result_session_last (
  session_id BLOB PRIMARY KEY CHECK (length(session_id) = 16),
  operation_id BLOB NOT NULL REFERENCES result_entry (operation_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX result_session_target ON result_session_last (operation_id);

-- A frozen copy of the first revision, for recovery by the user alone. Edits and later results never touch it.
CREATE TABLE result_receipt (
  receipt_id BLOB PRIMARY KEY CHECK (length(receipt_id) = 16),
  operation_id BLOB NOT NULL UNIQUE REFERENCES job_ledger (operation_id),
  bundle_id BLOB NOT NULL REFERENCES job_stage (bundle_id),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  published INTEGER NOT NULL DEFAULT 1 CHECK (published = 1),
  original BLOB NOT NULL,
  ready BLOB,
  effective TEXT NOT NULL CHECK (effective IN ('original', 'ready') AND (effective = 'original' OR ready IS NOT NULL)),
  FOREIGN KEY (operation_id, published) REFERENCES job_ledger (operation_id, published) DEFERRABLE INITIALLY DEFERRED,
  FOREIGN KEY (operation_id, original) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, ready) REFERENCES result_artifact (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;

CREATE TRIGGER result_receipt_insert BEFORE INSERT ON result_receipt
WHEN EXISTS (SELECT 1 FROM result_receipt WHERE receipt_id = NEW.receipt_id OR operation_id = NEW.operation_id)
  OR NOT EXISTS (
    SELECT 1 FROM result_entry r JOIN job_ledger j USING (operation_id) JOIN job_terminal_intent t USING (operation_id)
    WHERE operation_id = NEW.operation_id AND r.revision = x'0000000000000001' AND j.published = 0
      AND j.recovery_id = NEW.receipt_id AND r.bundle_id = NEW.bundle_id AND r.original = NEW.original
      AND r.ready IS NEW.ready AND r.effective = NEW.effective AND t.intent_revision = NEW.revision)
BEGIN SELECT RAISE(ABORT, 'invalid recovery receipt'); END;
CREATE TRIGGER result_receipt_immutable BEFORE UPDATE ON result_receipt
BEGIN SELECT RAISE(ABORT, 'immutable recovery receipt'); END;
