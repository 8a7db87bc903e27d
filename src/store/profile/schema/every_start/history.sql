-- How long the user wants audio to be kept (0: not at all), which jobs' audio is still to be archived, and the clips.
-- created_at of a pending job is NULL until its result is complete.
CREATE TABLE IF NOT EXISTS history_audio_policy (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  days INTEGER NOT NULL CHECK (days IN (0, 1, 7, 30))
) STRICT;
CREATE TABLE IF NOT EXISTS history_audio_pending (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id) ON DELETE CASCADE,
  days INTEGER NOT NULL CHECK (days IN (1, 7, 30)),
  created_at TEXT,
  retried INTEGER NOT NULL DEFAULT 0
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS history_audio (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id) ON DELETE CASCADE,
  frames INTEGER NOT NULL CHECK (frames > 0),
  bytes INTEGER NOT NULL CHECK (bytes > 0),
  expires INTEGER NOT NULL,
  created_at TEXT NOT NULL
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS history_audio_time ON history_audio (created_at DESC, operation_id DESC);
CREATE INDEX IF NOT EXISTS history_audio_expiration ON history_audio (expires);

-- Once the spool has given up a job's audio, nothing is left to archive.
CREATE TRIGGER IF NOT EXISTS history_audio_ack AFTER DELETE ON capture_cleanup
BEGIN DELETE FROM history_audio_pending WHERE operation_id = OLD.operation_id; END;
CREATE TRIGGER IF NOT EXISTS history_audio_complete AFTER INSERT ON result_entry WHEN NEW.completeness = 'complete'
BEGIN
  UPDATE history_audio_pending SET created_at = strftime('%Y-%m-%dT%H:%M:%f', 'now') || '000000Z'
  WHERE operation_id = NEW.operation_id;
END;
CREATE TRIGGER IF NOT EXISTS history_audio_timestamp AFTER INSERT ON history_entry
BEGIN
  UPDATE history_audio_pending SET created_at = NEW.created_at
  WHERE operation_id = NEW.operation_id AND created_at IS NOT NULL;
END;

-- What the program knows of the date, in Unix seconds, so that a wrong clock removes nothing.
CREATE TABLE IF NOT EXISTS history_clock (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  trusted INTEGER NOT NULL,
  doubted INTEGER,
  behind_since INTEGER,
  behind_known INTEGER,
  CHECK ((behind_since IS NULL) = (behind_known IS NULL))
) STRICT;

CREATE TABLE IF NOT EXISTS history_details (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  words INTEGER CHECK (words >= 0),
  duration_ms INTEGER CHECK (duration_ms > 0),
  language TEXT CHECK (language IN ('auto', 'ru', 'en')),
  delivery TEXT CHECK (delivery IN ('verified', 'copied', 'failed'))
) STRICT, WITHOUT ROWID;

-- The entry's texts in the form that a search compares, sealed. A missing row is made anew from the texts.
CREATE TABLE IF NOT EXISTS history_search (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  text BLOB NOT NULL
) STRICT, WITHOUT ROWID;

-- The program that a text went to: one of a fixed list, or its own name and picture. A picture is shared by all entries
-- that show it.
CREATE TABLE IF NOT EXISTS history_app (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  display TEXT NOT NULL CHECK (display IN ('Google Chrome', 'Microsoft Edge', 'Firefox', 'Browser', 'Codex', 'Telegram',
                                           'Slack', 'WhatsApp', 'Outlook', 'Notepad++', 'WordPad'))
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS history_icon (
  digest BLOB PRIMARY KEY CHECK (length(digest) = 32),
  png BLOB NOT NULL CHECK (length(png) BETWEEN 1 AND 20000)
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS history_visual (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  display TEXT CHECK (length(display) BETWEEN 1 AND 80
                      AND instr(display, '/') = 0 AND instr(display, '\') = 0 AND instr(display, ':') = 0),
  digest BLOB REFERENCES history_icon (digest)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS history_visual_digest ON history_visual (digest);
CREATE TRIGGER IF NOT EXISTS history_icon_retire AFTER DELETE ON history_visual WHEN OLD.digest IS NOT NULL
BEGIN
  DELETE FROM history_icon
  WHERE digest = OLD.digest AND NOT EXISTS (SELECT 1 FROM history_visual WHERE digest = OLD.digest);
END;

-- Recognition reports that the user sent. A live report outlives its history entry.
CREATE TABLE IF NOT EXISTS history_feedback (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id) ON DELETE CASCADE,
  report_id BLOB NOT NULL UNIQUE CHECK (length(report_id) = 16),
  expires_at TEXT NOT NULL,
  deleted INTEGER NOT NULL DEFAULT 0 CHECK (deleted IN (0, 1))
) STRICT, WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS history_feedback_changed AFTER INSERT ON history_feedback
BEGIN UPDATE history_epoch SET revision = revision + 1 WHERE slot = 1; END;
CREATE TRIGGER IF NOT EXISTS history_feedback_retire AFTER DELETE ON history_entry
BEGIN
  DELETE FROM history_feedback
  WHERE operation_id = OLD.operation_id AND (deleted = 1 OR unixepoch(expires_at) <= unixepoch());
END;

-- For how many days an entry's text is kept (NULL: without limit), and what the user had chosen when a dictation began.
CREATE TABLE IF NOT EXISTS history_text_retention (
  operation_id BLOB PRIMARY KEY REFERENCES history_entry (operation_id) ON DELETE CASCADE,
  days INTEGER CHECK (days > 0)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS history_text_limits ON history_text_retention (days) WHERE days IS NOT NULL;
CREATE TABLE IF NOT EXISTS history_capture_policy (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id) ON DELETE CASCADE,
  save_text INTEGER NOT NULL,
  learn INTEGER NOT NULL,
  days INTEGER CHECK (days > 0)
) STRICT, WITHOUT ROWID;

-- A text that the user deletes, or that expires, can't be had back by another way either.
CREATE TRIGGER IF NOT EXISTS history_revoke_result AFTER DELETE ON history_entry
BEGIN
  DELETE FROM result_session_last WHERE operation_id = OLD.operation_id;
  DELETE FROM result_receipt WHERE operation_id = OLD.operation_id;
END;
