-- The sum of all versions in recovery_version, so that nobody has to read one for each dictation there ever was.
CREATE TABLE IF NOT EXISTS recovery_epoch (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  revision INTEGER NOT NULL
) STRICT;
INSERT INTO recovery_epoch (slot, revision)
SELECT 1, (SELECT coalesce(sum(hi * 4294967296 + lo), 0) FROM recovery_version)
WHERE NOT EXISTS (SELECT 1 FROM recovery_epoch);
CREATE TRIGGER IF NOT EXISTS recovery_epoch_added AFTER INSERT ON recovery_version
BEGIN UPDATE recovery_epoch SET revision = revision + 1 WHERE slot = 1; END;
CREATE TRIGGER IF NOT EXISTS recovery_epoch_changed AFTER UPDATE ON recovery_version
BEGIN UPDATE recovery_epoch SET revision = revision + 1 WHERE slot = 1; END;

-- What waits for the user is asked for with each snapshot of the program's state.
CREATE INDEX IF NOT EXISTS job_ledger_unfinished ON job_ledger (operation_id)
WHERE disposition = 'manual' AND published = 0;

-- The recording of a spoken edit, and the selected text beside it, leave the spool like any other's.
CREATE TRIGGER IF NOT EXISTS capture_cleanup_edit_terminal AFTER UPDATE OF published, disposition ON job_ledger
WHEN NEW.capture_kind = 'voice_edit' AND (NEW.published = 1 OR NEW.disposition = 'discarded')
  AND OLD.published = 0 AND OLD.disposition != 'discarded'
BEGIN INSERT INTO capture_cleanup (operation_id) VALUES (NEW.operation_id) ON CONFLICT DO NOTHING; END;
