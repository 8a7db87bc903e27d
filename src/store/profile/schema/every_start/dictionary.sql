-- Counts every change of a rule, so that a reader knows whether its copy of the dictionary still holds.
CREATE TABLE IF NOT EXISTS vocabulary_version (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  revision INTEGER NOT NULL
) STRICT;
INSERT INTO vocabulary_version (id, revision) VALUES (1, 0) ON CONFLICT DO NOTHING;
CREATE TRIGGER IF NOT EXISTS vocabulary_insert AFTER INSERT ON dictionary_rule
BEGIN UPDATE vocabulary_version SET revision = revision + 1 WHERE id = 1; END;
CREATE TRIGGER IF NOT EXISTS vocabulary_update AFTER UPDATE ON dictionary_rule
BEGIN UPDATE vocabulary_version SET revision = revision + 1 WHERE id = 1; END;
CREATE TRIGGER IF NOT EXISTS vocabulary_delete AFTER DELETE ON dictionary_rule
BEGIN UPDATE vocabulary_version SET revision = revision + 1 WHERE id = 1; END;

-- In what order the rules came: the recogniser is told of the newest words first. Identifiers are random.
CREATE TABLE IF NOT EXISTS dictionary_rule_order (
  place INTEGER PRIMARY KEY,
  rule_id BLOB NOT NULL UNIQUE REFERENCES dictionary_rule (id) ON DELETE CASCADE
) STRICT;
CREATE TRIGGER IF NOT EXISTS dictionary_rule_came AFTER INSERT ON dictionary_rule
BEGIN INSERT INTO dictionary_rule_order (rule_id) VALUES (NEW.id); END;

-- Words that the program learned, what a word is heard as, and which such pairs the user turned down.
CREATE TABLE IF NOT EXISTS dictionary_learned_word (
  word_id BLOB NOT NULL PRIMARY KEY REFERENCES dictionary_rule (id) ON DELETE CASCADE
) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS dictionary_word_alias (
  word_id BLOB NOT NULL REFERENCES dictionary_rule (id) ON DELETE CASCADE,
  source_key TEXT NOT NULL,
  context_key TEXT NOT NULL,
  source TEXT NOT NULL,
  context TEXT NOT NULL,
  confirmed INTEGER NOT NULL CHECK (confirmed IN (0, 1)),
  position INTEGER NOT NULL,
  confirmed_at INTEGER NOT NULL,
  PRIMARY KEY (word_id, source_key, context_key)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS dictionary_alias_source ON dictionary_word_alias (source_key);
CREATE TABLE IF NOT EXISTS dictionary_declined_alias (
  word_id BLOB NOT NULL REFERENCES dictionary_rule (id) ON DELETE CASCADE,
  pair_digest BLOB NOT NULL CHECK (length(pair_digest) = 32),
  PRIMARY KEY (word_id, pair_digest)
) STRICT, WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS dictionary_alias_declined ON dictionary_declined_alias (pair_digest);
CREATE TRIGGER IF NOT EXISTS dictionary_clear_word_aliases AFTER UPDATE OF kind ON dictionary_rule
WHEN OLD.kind = 'hint' AND NEW.kind != 'hint'
BEGIN
  DELETE FROM dictionary_learned_word WHERE word_id = OLD.id;
  DELETE FROM dictionary_word_alias WHERE word_id = OLD.id;
  DELETE FROM dictionary_declined_alias WHERE word_id = OLD.id;
END;

-- The starter rules were seeded; the words of an older starter list were reviewed.
CREATE TABLE IF NOT EXISTS dictionary_starter (id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1)) STRICT, WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS dictionary_starter_hints_reviewed (
  id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1)
) STRICT, WITHOUT ROWID;
