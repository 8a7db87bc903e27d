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

-- The few jobs that wait for the user, so that nobody looks through all of them at every change.
CREATE INDEX IF NOT EXISTS job_ledger_unfinished ON job_ledger (account_id, install_id, recovery_id, operation_id)
WHERE disposition = 'manual' AND published = 0;
