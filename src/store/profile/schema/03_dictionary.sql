-- The personal dictionary: words to recognise ('hint') and spoken texts to replace ('replace'). source_nfc is the form
-- by which two sources count as the same.
CREATE TABLE dictionary_rule (
  id BLOB PRIMARY KEY NOT NULL CHECK (length(id) = 16),
  kind TEXT NOT NULL CHECK (kind IN ('hint', 'replace')),
  source TEXT NOT NULL CHECK (source <> ''),
  source_nfc TEXT NOT NULL CHECK (source_nfc <> ''),
  replacement TEXT,
  enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
  revision BLOB NOT NULL CHECK (length(revision) = 8 AND revision <> zeroblob(8)),
  CHECK ((kind = 'hint' AND replacement IS NULL)
    OR (kind = 'replace' AND replacement IS NOT NULL AND replacement <> '')),
  UNIQUE (kind, source_nfc)
) STRICT, WITHOUT ROWID;

-- Its one row is written together with the imported words, so that a word which the user deletes afterwards stays
-- deleted.
CREATE TABLE dictionary_import (id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1)) STRICT, WITHOUT ROWID;
