-- Counts every change of the history, so that a reader knows whether what it saw still holds.
CREATE TABLE history_epoch (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  revision INTEGER NOT NULL CHECK (revision >= 0)
) STRICT;
INSERT INTO history_epoch (slot, revision) VALUES (1, 0);

-- The archived results. The index columns name entries of the search index.
CREATE TABLE history_entry (
  operation_id BLOB PRIMARY KEY REFERENCES result_entry (operation_id) ON DELETE CASCADE,
  created_at TEXT NOT NULL CHECK (length(created_at) = 30),
  app_label TEXT CHECK (
    app_label IN ('Notepad', 'Microsoft Word', 'Microsoft Excel', 'Microsoft PowerPoint', 'Visual Studio Code')),
  original BLOB NOT NULL,
  original_index BLOB CHECK (length(original_index) = 16),
  ready BLOB,
  ready_index BLOB CHECK (length(ready_index) = 16),
  CHECK (ready IS NOT NULL OR ready_index IS NULL),
  FOREIGN KEY (operation_id, original) REFERENCES result_artifact (operation_id, artifact_id),
  FOREIGN KEY (operation_id, ready) REFERENCES result_artifact (operation_id, artifact_id)
) STRICT, WITHOUT ROWID;
CREATE INDEX history_time ON history_entry (created_at DESC, operation_id DESC);
CREATE INDEX history_original_index ON history_entry (original_index);
CREATE INDEX history_ready_index ON history_entry (ready_index);

-- Results from before this table count as made now, so that each is kept for a full period.
INSERT INTO history_entry (operation_id, created_at, original, ready)
SELECT operation_id, strftime('%Y-%m-%dT%H:%M:%f', 'now') || '000000Z', original, ready
FROM result_entry WHERE archived = 1;

CREATE TRIGGER history_insert AFTER INSERT ON history_entry
BEGIN UPDATE history_epoch SET revision = revision + 1 WHERE slot = 1; END;
CREATE TRIGGER history_change AFTER UPDATE ON history_entry
BEGIN UPDATE history_epoch SET revision = revision + 1 WHERE slot = 1; END;
CREATE TRIGGER history_delete AFTER DELETE ON history_entry
BEGIN
  UPDATE history_epoch SET revision = revision + 1 WHERE slot = 1;
  UPDATE result_entry SET archived = 0 WHERE operation_id = OLD.operation_id;
END;
