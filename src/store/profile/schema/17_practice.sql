-- Practice dictations that were published. The outbox names those whose follow-up is still to do.
CREATE TABLE completed_trial_marker (
  operation_id BLOB PRIMARY KEY NOT NULL REFERENCES job_ledger (operation_id),
  context_id BLOB NOT NULL CHECK (typeof(context_id) = 'blob' AND length(context_id) = 16),
  CHECK (typeof(operation_id) = 'blob' AND length(operation_id) = 16)
) STRICT;
CREATE TRIGGER completed_trial_marker_no_update BEFORE UPDATE ON completed_trial_marker
BEGIN SELECT RAISE(ABORT, 'completed trial provenance is immutable'); END;
CREATE TRIGGER completed_trial_marker_no_replace BEFORE INSERT ON completed_trial_marker
WHEN EXISTS (SELECT 1 FROM completed_trial_marker WHERE operation_id = NEW.operation_id)
BEGIN SELECT RAISE(ABORT, 'completed trial provenance is immutable'); END;
CREATE TRIGGER completed_trial_marker_no_delete BEFORE DELETE ON completed_trial_marker
BEGIN SELECT RAISE(ABORT, 'completed trial provenance is immutable'); END;

CREATE TABLE trial_settings_outbox (
  operation_id BLOB PRIMARY KEY NOT NULL REFERENCES completed_trial_marker (operation_id)
) STRICT;

-- Their audio leaves the spool as that of any other dictation.
INSERT INTO capture_cleanup (operation_id)
SELECT operation_id FROM job_ledger
WHERE capture_kind = 'dictation' AND length(trial_context_id) = 16 AND trial_context_id != zeroblob(16)
  AND (published = 1 OR disposition = 'discarded')
ON CONFLICT DO NOTHING;
CREATE TRIGGER capture_cleanup_trial_terminal AFTER UPDATE OF published, disposition ON job_ledger
WHEN NEW.capture_kind = 'dictation' AND length(NEW.trial_context_id) = 16 AND NEW.trial_context_id != zeroblob(16)
  AND (NEW.published = 1 OR NEW.disposition = 'discarded')
  AND OLD.published = 0 AND OLD.disposition != 'discarded'
BEGIN INSERT INTO capture_cleanup (operation_id) VALUES (NEW.operation_id) ON CONFLICT DO NOTHING; END;
