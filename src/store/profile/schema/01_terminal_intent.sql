-- The one terminal decision of a dictation job.
CREATE TABLE job_terminal_intent (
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
) STRICT;

CREATE TRIGGER job_terminal_intent_immutable BEFORE UPDATE ON job_terminal_intent
BEGIN SELECT RAISE(ABORT, 'terminal job intent is immutable'); END;

PRAGMA application_id = 0x51565046;
