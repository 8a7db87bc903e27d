-- Replacements that the program learned from the user's corrections.
ALTER TABLE dictionary_rule ADD COLUMN learned INTEGER NOT NULL DEFAULT 0
  CHECK (learned IN (0, 1) AND (learned = 0 OR kind = 'replace'));

CREATE TABLE dictionary_learning_settings (
  id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1),
  enabled INTEGER NOT NULL CHECK (enabled IN (0, 1))
) STRICT;
INSERT INTO dictionary_learning_settings (id, enabled) VALUES (1, 1);

-- Corrections seen once. Only their digests are kept.
CREATE TABLE dictionary_learning_pending (
  id INTEGER PRIMARY KEY,
  pair_digest BLOB NOT NULL UNIQUE CHECK (length(pair_digest) = 32),
  first_job BLOB NOT NULL CHECK (length(first_job) = 16)
) STRICT;
