-- Which recovery file of the dictionary was published last.
CREATE TABLE dictionary_recovery_source (
  id INTEGER PRIMARY KEY NOT NULL CHECK (id = 1),
  file_identity BLOB NOT NULL CHECK (length(file_identity) = 32)
) STRICT, WITHOUT ROWID;
