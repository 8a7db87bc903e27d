-- Removing a text asks whether an attempt names it. Without this, each removal reads every attempt there ever was.
CREATE INDEX IF NOT EXISTS ordinary_attempt_operation ON ordinary_attempt (operation_id);
