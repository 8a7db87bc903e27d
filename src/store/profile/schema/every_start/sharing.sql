-- The consent belongs to one installation. It is never inferred from a
-- remote subscription, history preferences, or a support report.
CREATE TABLE IF NOT EXISTS corpus_opt_in (
  account TEXT NOT NULL,
  install TEXT NOT NULL,
  consent TEXT UNIQUE,
  PRIMARY KEY (account, install)
) STRICT, WITHOUT ROWID;
-- A legacy opt-in has no policy receipt. It can be revoked, but never used
-- to capture or upload. Pending deletions survive the upgrade as before.
CREATE TABLE IF NOT EXISTS corpus_policy_v2 (
  consent TEXT PRIMARY KEY REFERENCES corpus_opt_in (consent) ON DELETE CASCADE,
  policy_id TEXT NOT NULL CHECK (length(policy_id) = 64)
) STRICT, WITHOUT ROWID;
-- A retry must never delete a later consent issued on another device.
-- Null consent in corpus_opt_in closes the local gate and drops queued work.
CREATE TABLE IF NOT EXISTS corpus_withdrawal_v2 (
  account TEXT NOT NULL,
  install TEXT NOT NULL,
  expected TEXT NOT NULL,
  PRIMARY KEY (account, install),
  FOREIGN KEY (account, install) REFERENCES corpus_opt_in (account, install) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;

-- Dictations to share under a consent: word_revision is the revision of the text that the row stands for.
CREATE TABLE IF NOT EXISTS corpus_operation (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  consent TEXT NOT NULL REFERENCES corpus_opt_in (consent) ON DELETE CASCADE,
  recorded TEXT NOT NULL,
  model TEXT NOT NULL,
  mode TEXT NOT NULL,
  boundaries TEXT NOT NULL,
  sent INTEGER NOT NULL DEFAULT 0,
  word_revision BLOB NOT NULL,
  corrected INTEGER NOT NULL DEFAULT 0,
  feedback BLOB,
  retry_at INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS corpus_pending ON corpus_operation (consent, retry_at)
WHERE sent = 0 OR corrected = 1 OR feedback IS NOT NULL;
-- A working copy makes a new revision of a text, but no other text.
CREATE TRIGGER IF NOT EXISTS corpus_working_copy AFTER UPDATE OF revision ON result_entry
WHEN OLD.ready IS NULL AND NEW.ready = NEW.original
BEGIN
  UPDATE corpus_operation SET word_revision = NEW.revision
  WHERE operation_id = NEW.operation_id AND word_revision = OLD.revision;
END;

-- Consent to diagnostics. The first table holds those of earlier versions.
CREATE TABLE IF NOT EXISTS diagnostics_opt_in (
  account TEXT NOT NULL,
  install TEXT NOT NULL,
  consent TEXT NOT NULL,
  policy_id TEXT,
  PRIMARY KEY (account, install)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS diagnostics_opt_in_v2 (
  account TEXT NOT NULL,
  install TEXT NOT NULL,
  consent TEXT NOT NULL,
  policy_id TEXT,
  PRIMARY KEY (account, install)
) STRICT, WITHOUT ROWID;
