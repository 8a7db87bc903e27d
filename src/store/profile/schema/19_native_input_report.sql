-- How many input events the paste sent. NULL: not measured; -1: the call was never made; 4: the whole chord.
ALTER TABLE ordinary_attempt ADD COLUMN native_input_report INTEGER CHECK (native_input_report IS NULL OR (
  phase = 'terminal' AND native_input_report BETWEEN -1 AND 4294967295 AND (
    (native_input_report = 4 AND reason = 'ordinary_paste_sent_unverified')
    OR (native_input_report != 4 AND reason = 'ordinary_dispatch_uncertain'))));

CREATE TRIGGER ordinary_attempt_native_report_immutable BEFORE UPDATE OF native_input_report ON ordinary_attempt
WHEN OLD.phase = 'terminal' AND NEW.native_input_report IS NOT OLD.native_input_report
BEGIN SELECT RAISE(ABORT, 'immutable ordinary native input report'); END;

-- A paste of which no event was sent certainly did not arrive.
DROP VIEW ordinary_attached_attempt;
DROP VIEW ordinary_pinned_attempt;
CREATE VIEW ordinary_pinned_attempt AS
SELECT a.*,
  CASE WHEN a.native_input_report IN (-1, 0) THEN 'ordinary_input_not_sent' ELSE a.reason END AS projected_reason,
  CASE WHEN a.native_input_report IN (-1, 0)
      OR a.reason IN ('ordinary_target_changed', 'ordinary_clipboard_unavailable')
    THEN 'manual' ELSE 'uncertain' END AS projected_delivery
FROM ordinary_attempt a
JOIN result_artifact t ON t.operation_id = a.operation_id AND t.artifact_id = a.artifact_id
WHERE t.generation = a.generation AND t.part = a.variant AND t.revision = a.artifact_revision
  AND t.byte_length = a.artifact_length AND t.sha256 = a.artifact_sha256;
CREATE VIEW ordinary_attached_attempt (attempt_id, operation_id, phase, reason, delivery) AS
SELECT a.attempt_id, a.operation_id, a.phase, a.projected_reason, a.projected_delivery
FROM ordinary_pinned_attempt a
JOIN result_entry r ON r.operation_id = a.operation_id AND r.ordinary_attempt_id = a.attempt_id
WHERE r.bundle_id = a.bundle_id AND r.revision = a.result_revision AND r.effective = a.variant
  AND r.original = a.original AND r.ready IS a.ready;
