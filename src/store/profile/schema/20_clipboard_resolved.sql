-- Attempts after which the user's clipboard is settled. Only the owner of the original backup closes its recovery.
CREATE TABLE ordinary_clipboard_resolved (
  attempt_id BLOB PRIMARY KEY REFERENCES ordinary_attempt (attempt_id) ON DELETE CASCADE
    CHECK (length(attempt_id) = 16 AND attempt_id != zeroblob(16))
) STRICT, WITHOUT ROWID;
