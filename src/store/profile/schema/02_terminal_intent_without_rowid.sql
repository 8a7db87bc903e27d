-- Without a rowid the operation is the only key that an insert can collide with, so that one trigger guards it. An
-- INSERT OR REPLACE deletes what it replaces without running delete triggers.
CREATE TABLE job_terminal_intent_v2 (
  operation_id BLOB PRIMARY KEY NOT NULL CHECK (length(operation_id) = 16),
  account_id BLOB NOT NULL CHECK (length(account_id) = 16),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  capture_kind TEXT NOT NULL CHECK (capture_kind IN ('dictation', 'voice_edit')),
  capture_style TEXT NOT NULL CHECK (capture_style IN ('hold', 'hands_free')),
  trial_context_id BLOB CHECK (
    trial_context_id IS NULL OR (capture_kind = 'dictation' AND length(trial_context_id) = 16)),
  intent_revision BLOB NOT NULL CHECK (length(intent_revision) = 8),
  decision TEXT NOT NULL CHECK (decision IN ('commit', 'cancel')),
  stage_bundle_id BLOB,
  CHECK ((decision = 'cancel' AND stage_bundle_id IS NULL)
    OR (decision = 'commit' AND stage_bundle_id IS NOT NULL AND length(stage_bundle_id) = 16))
) STRICT, WITHOUT ROWID;

INSERT INTO job_terminal_intent_v2
  (operation_id, account_id, generation, capture_kind, capture_style, trial_context_id, intent_revision, decision,
   stage_bundle_id)
SELECT
  operation_id, account_id, generation, capture_kind, capture_style, trial_context_id, intent_revision, decision,
  stage_bundle_id
FROM job_terminal_intent;
DROP TABLE job_terminal_intent;
ALTER TABLE job_terminal_intent_v2 RENAME TO job_terminal_intent;

CREATE TRIGGER job_terminal_intent_no_replace BEFORE INSERT ON job_terminal_intent
WHEN EXISTS (SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id)
BEGIN SELECT RAISE(ABORT, 'terminal job intent is immutable'); END;

CREATE TRIGGER job_terminal_intent_immutable BEFORE UPDATE ON job_terminal_intent
BEGIN SELECT RAISE(ABORT, 'terminal job intent is immutable'); END;

CREATE TRIGGER job_terminal_intent_no_delete BEFORE DELETE ON job_terminal_intent
BEGIN SELECT RAISE(ABORT, 'terminal job intent is immutable'); END;
