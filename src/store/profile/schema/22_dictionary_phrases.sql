-- Phrases and replacements share a trigger: the same spoken words must never be expanded twice, and an automatic
-- correction must never take over a phrase.
ALTER TABLE dictionary_rule ADD COLUMN is_phrase INTEGER NOT NULL DEFAULT 0
  CHECK (is_phrase IN (0, 1) AND (is_phrase = 0 OR (kind = 'replace' AND learned = 0)));
