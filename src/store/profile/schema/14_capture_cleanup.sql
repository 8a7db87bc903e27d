-- Jobs whose recorded audio may leave the spool. The row goes once the audio is gone.
CREATE TABLE capture_cleanup (operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id)) STRICT;

INSERT INTO capture_cleanup (operation_id)
SELECT operation_id FROM job_ledger
WHERE capture_kind = 'dictation' AND trial_context_id IS NULL AND (published = 1 OR disposition = 'discarded');

CREATE TRIGGER capture_cleanup_terminal AFTER UPDATE OF published, disposition ON job_ledger
WHEN NEW.capture_kind = 'dictation' AND NEW.trial_context_id IS NULL
  AND (NEW.published = 1 OR NEW.disposition = 'discarded')
  AND OLD.published = 0 AND OLD.disposition != 'discarded'
BEGIN INSERT INTO capture_cleanup (operation_id) VALUES (NEW.operation_id) ON CONFLICT DO NOTHING; END;
