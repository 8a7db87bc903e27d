-- Removing a text asks whether an attempt names it. Without this, each removal reads every attempt there ever was.
CREATE INDEX IF NOT EXISTS ordinary_attempt_operation ON ordinary_attempt (operation_id);
-- Each paste asks for the results that are still to learn how theirs ended.
CREATE INDEX IF NOT EXISTS result_uncertain ON result_entry (ordinary_attempt_id) WHERE delivery = 'uncertain';
