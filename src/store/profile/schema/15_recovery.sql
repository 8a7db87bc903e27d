-- A version for each group of jobs that the user may recover. It rises with everything that its card shows. Two words
-- of 32 bits, because SQLite's integers are signed.
CREATE TABLE recovery_version (
  account_id BLOB NOT NULL CHECK (length(account_id) = 16),
  install_id BLOB NOT NULL CHECK (length(install_id) = 16),
  recovery_id BLOB NOT NULL CHECK (length(recovery_id) = 16),
  hi INTEGER NOT NULL CHECK (hi BETWEEN 0 AND 4294967295),
  lo INTEGER NOT NULL CHECK (lo BETWEEN 0 AND 4294967295),
  PRIMARY KEY (account_id, install_id, recovery_id)
) STRICT, WITHOUT ROWID;
INSERT INTO recovery_version (account_id, install_id, recovery_id, hi, lo)
SELECT DISTINCT account_id, install_id, recovery_id, 0, 1 FROM job_ledger;

-- Inserting an operation here raises its group's version.
CREATE VIEW recovery_change (operation_id) AS SELECT operation_id FROM job_ledger;
CREATE TRIGGER recovery_change_bump INSTEAD OF INSERT ON recovery_change
BEGIN
  INSERT INTO recovery_version (account_id, install_id, recovery_id, hi, lo)
  SELECT account_id, install_id, recovery_id, 0, 1 FROM job_ledger WHERE operation_id = NEW.operation_id
  ON CONFLICT (account_id, install_id, recovery_id) DO UPDATE
  SET hi = hi + (lo = 4294967295), lo = (lo + 1) % 4294967296;
END;

CREATE TRIGGER recovery_job_added AFTER INSERT ON job_ledger
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_job_changed AFTER UPDATE OF state, disposition, published, granted, dispatched ON job_ledger
WHEN NEW.state != OLD.state OR NEW.disposition != OLD.disposition OR NEW.published != OLD.published
  OR NEW.granted != OLD.granted OR NEW.dispatched != OLD.dispatched
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_stage_added AFTER INSERT ON job_stage
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_part_added AFTER INSERT ON job_stage_part
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_receipt_added AFTER INSERT ON result_receipt
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_receipt_removed AFTER DELETE ON result_receipt
BEGIN INSERT INTO recovery_change VALUES (OLD.operation_id); END;

-- A digest of the recorded audio as the card last showed it.
CREATE TABLE recovery_audio_inventory (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id),
  evidence BLOB NOT NULL CHECK (length(evidence) = 32)
) STRICT, WITHOUT ROWID;
CREATE TRIGGER recovery_inventory_added AFTER INSERT ON recovery_audio_inventory
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;
CREATE TRIGGER recovery_inventory_changed AFTER UPDATE OF evidence ON recovery_audio_inventory
WHEN NEW.evidence != OLD.evidence
BEGIN INSERT INTO recovery_change VALUES (NEW.operation_id); END;

-- Sealed proof of where this profile belongs. Written once.
CREATE TABLE profile_published_scope (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  envelope BLOB NOT NULL CHECK (length(envelope) > 0)
) STRICT;
