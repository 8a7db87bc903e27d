-- This installation, and its sealed sign-in record (NULL: nobody has ever signed in).
CREATE TABLE auth_install (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  install_id TEXT NOT NULL UNIQUE CHECK (length(install_id) = 36),
  sealed_record BLOB
) STRICT;
