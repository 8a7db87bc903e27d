-- The automatic delivery of a published dictation. The row is written before the paste, which cannot be taken back:
-- what stays a 'possible_dispatch' may or may not have reached the window.
CREATE TABLE ordinary_attempt (
  attempt_id BLOB PRIMARY KEY CHECK (length(attempt_id) = 16 AND attempt_id != zeroblob(16)),
  origin TEXT NOT NULL CHECK (origin = 'automatic'),
  operation_id BLOB NOT NULL REFERENCES job_ledger (operation_id),
  profile_id BLOB NOT NULL CHECK (length(profile_id) = 16),
  account_id BLOB NOT NULL CHECK (length(account_id) = 16),
  install_id BLOB NOT NULL CHECK (length(install_id) = 16),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  scope_id BLOB NOT NULL CHECK (length(scope_id) = 16),
  scope_epoch BLOB NOT NULL CHECK (length(scope_epoch) = 8),
  bundle_id BLOB NOT NULL REFERENCES job_stage (bundle_id),
  result_revision BLOB NOT NULL CHECK (result_revision = x'0000000000000001'),
  intent_id BLOB NOT NULL CHECK (length(intent_id) = 16),
  recovery_id BLOB NOT NULL CHECK (length(recovery_id) = 16),
  variant TEXT NOT NULL CHECK (variant IN ('original', 'ready')),
  original BLOB NOT NULL,
  ready BLOB,
  artifact_id BLOB NOT NULL,
  artifact_revision BLOB NOT NULL CHECK (length(artifact_revision) = 8),
  artifact_length BLOB NOT NULL CHECK (length(artifact_length) = 8 AND artifact_length != zeroblob(8)),
  artifact_sha256 BLOB NOT NULL CHECK (length(artifact_sha256) = 32),
  rollback_backup_id BLOB NOT NULL CHECK (length(rollback_backup_id) = 16),
  restore_backup_id BLOB NOT NULL CHECK (length(restore_backup_id) = 16),
  phase TEXT NOT NULL,
  reason TEXT NOT NULL,
  CHECK ((variant = 'original' AND artifact_id = original)
    OR (variant = 'ready' AND ready IS NOT NULL AND artifact_id = ready)),
  CHECK ((phase = 'possible_dispatch' AND reason = 'ordinary_dispatch_pending')
    OR (phase = 'terminal' AND reason IN ('ordinary_target_changed', 'ordinary_clipboard_unavailable',
                                          'ordinary_paste_sent_unverified', 'ordinary_dispatch_uncertain'))),
  FOREIGN KEY (operation_id, original) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, ready) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, artifact_id) REFERENCES result_artifact (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;
CREATE UNIQUE INDEX ordinary_attempt_once ON ordinary_attempt (operation_id) WHERE origin = 'automatic';
CREATE INDEX ordinary_attempt_owner ON ordinary_attempt (profile_id, account_id, install_id, attempt_id);

CREATE TRIGGER ordinary_attempt_insert BEFORE INSERT ON ordinary_attempt
WHEN NEW.phase != 'possible_dispatch'
  OR EXISTS (SELECT 1 FROM ordinary_attempt WHERE attempt_id = NEW.attempt_id)
  OR NOT EXISTS (
    SELECT 1 FROM job_ledger j JOIN job_stage s USING (operation_id)
    WHERE operation_id = NEW.operation_id AND j.generation = NEW.generation AND j.account_id = NEW.account_id
      AND j.install_id = NEW.install_id AND j.intent_id = NEW.intent_id AND j.recovery_id = NEW.recovery_id
      AND j.published = 1 AND j.disposition = 'live' AND j.capture_kind = 'dictation' AND j.trial_context_id IS NULL
      AND s.bundle_id = NEW.bundle_id AND s.selected = NEW.variant)
  OR NOT EXISTS (SELECT 1 FROM result_artifact WHERE operation_id = NEW.operation_id AND artifact_id = NEW.original
                   AND generation = NEW.generation AND part = 'original')
  OR (NEW.ready IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM result_artifact WHERE operation_id = NEW.operation_id AND artifact_id = NEW.ready
      AND generation = NEW.generation AND part = 'ready'))
  OR NOT EXISTS (SELECT 1 FROM result_artifact WHERE operation_id = NEW.operation_id AND artifact_id = NEW.artifact_id
                   AND generation = NEW.generation AND part = NEW.variant AND revision = NEW.artifact_revision
                   AND byte_length = NEW.artifact_length AND sha256 = NEW.artifact_sha256)
BEGIN SELECT RAISE(ABORT, 'invalid ordinary attempt binding'); END;

CREATE TRIGGER ordinary_attempt_binding_immutable
BEFORE UPDATE OF attempt_id, origin, operation_id, profile_id, account_id, install_id, generation, scope_id,
  scope_epoch, bundle_id, result_revision, intent_id, recovery_id, variant, original, ready, artifact_id,
  artifact_revision, artifact_length, artifact_sha256, rollback_backup_id, restore_backup_id ON ordinary_attempt
BEGIN SELECT RAISE(ABORT, 'immutable ordinary attempt binding'); END;
CREATE TRIGGER ordinary_attempt_terminal_immutable BEFORE UPDATE OF phase, reason ON ordinary_attempt
WHEN OLD.phase = 'terminal' AND (NEW.phase != OLD.phase OR NEW.reason != OLD.reason)
BEGIN SELECT RAISE(ABORT, 'immutable ordinary attempt terminal status'); END;

ALTER TABLE result_entry ADD COLUMN ordinary_attempt_id BLOB REFERENCES ordinary_attempt (attempt_id);

-- An attempt belongs to a result that nobody has delivered or edited yet.
CREATE TRIGGER ordinary_attempt_attach AFTER INSERT ON ordinary_attempt
BEGIN
  UPDATE result_entry SET ordinary_attempt_id = NEW.attempt_id, delivery = 'uncertain', delivery_reason = NEW.reason
  WHERE operation_id = NEW.operation_id AND bundle_id = NEW.bundle_id AND revision = NEW.result_revision
    AND effective = NEW.variant AND original = NEW.original AND ready IS NEW.ready AND completeness = 'complete'
    AND ordinary_attempt_id IS NULL AND delivery = 'manual' AND delivery_reason = 'manual_delivery';
  SELECT RAISE(ABORT, 'ordinary attempt could not attach') WHERE changes() != 1;
END;

-- Attempts whose text is still the one that they delivered.
CREATE VIEW ordinary_pinned_attempt AS
SELECT a.*, a.reason AS projected_reason,
  CASE WHEN a.reason IN ('ordinary_target_changed', 'ordinary_clipboard_unavailable') THEN 'manual' ELSE 'uncertain' END
    AS projected_delivery
FROM ordinary_attempt a
JOIN result_artifact t ON t.operation_id = a.operation_id AND t.artifact_id = a.artifact_id
WHERE t.generation = a.generation AND t.part = a.variant AND t.revision = a.artifact_revision
  AND t.byte_length = a.artifact_length AND t.sha256 = a.artifact_sha256;

-- Those that are still their result's own, and what the result should say of them.
CREATE VIEW ordinary_attached_attempt (attempt_id, operation_id, phase, reason, delivery) AS
SELECT a.attempt_id, a.operation_id, a.phase, a.projected_reason, a.projected_delivery
FROM ordinary_pinned_attempt a
JOIN result_entry r ON r.operation_id = a.operation_id AND r.ordinary_attempt_id = a.attempt_id
WHERE r.bundle_id = a.bundle_id AND r.revision = a.result_revision AND r.effective = a.variant
  AND r.original = a.original AND r.ready IS a.ready;
