-- The profile's own identity. It outlives sign-ins and restarts and never changes: a random UUID, version 4.
CREATE TABLE product_profile_identity (
  slot INTEGER PRIMARY KEY CHECK (slot = 1),
  profile_id TEXT NOT NULL CHECK (length(profile_id) = 36)
) STRICT, WITHOUT ROWID;

INSERT INTO product_profile_identity (slot, profile_id) VALUES (1, lower(
  hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-' ||
  substr('89ab', 1 + (random() & 3), 1) || substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6))));

CREATE TRIGGER product_profile_no_replace BEFORE INSERT ON product_profile_identity
BEGIN SELECT RAISE(ABORT, 'immutable profile'); END;
CREATE TRIGGER product_profile_no_update BEFORE UPDATE ON product_profile_identity
BEGIN SELECT RAISE(ABORT, 'immutable profile'); END;
CREATE TRIGGER product_profile_no_delete BEFORE DELETE ON product_profile_identity
BEGIN SELECT RAISE(ABORT, 'immutable profile'); END;

-- One row for each dictation job, kept for good. state is held until the terminal decision; disposition says whether
-- the text is delivered by itself (live), waits for the user (manual) or was thrown away (discarded). granted,
-- dispatched and published are set once.
CREATE TABLE job_ledger (
  operation_id BLOB PRIMARY KEY CHECK (length(operation_id) = 16),
  account_id BLOB NOT NULL CHECK (length(account_id) = 16),
  install_id BLOB NOT NULL CHECK (length(install_id) = 16),
  intent_id BLOB NOT NULL UNIQUE DEFAULT (randomblob(16)) CHECK (length(intent_id) = 16),
  recovery_id BLOB NOT NULL CHECK (length(recovery_id) = 16),
  generation BLOB NOT NULL CHECK (length(generation) = 8),
  capture_kind TEXT NOT NULL CHECK (capture_kind IN ('dictation', 'voice_edit')),
  capture_style TEXT NOT NULL CHECK (capture_style IN ('hold', 'hands_free')),
  trial_context_id BLOB CHECK (
    trial_context_id IS NULL OR (length(trial_context_id) = 16 AND capture_kind = 'dictation')),
  state TEXT NOT NULL CHECK (state IN ('held', 'committed', 'released')),
  disposition TEXT NOT NULL DEFAULT 'live' CHECK (disposition IN ('live', 'manual', 'discarded')),
  granted INTEGER NOT NULL DEFAULT 0 CHECK (granted IN (0, 1)),
  dispatched INTEGER NOT NULL DEFAULT 0 CHECK (dispatched IN (0, 1)),
  published INTEGER NOT NULL DEFAULT 0 CHECK (
    published IN (0, 1) AND (published = 0 OR (state = 'committed' AND disposition != 'discarded')))
) STRICT, WITHOUT ROWID;
CREATE INDEX job_ledger_owner ON job_ledger (account_id, install_id, state);
CREATE INDEX job_ledger_recovery ON job_ledger (account_id, install_id, recovery_id);

CREATE TRIGGER job_ledger_insert_guard BEFORE INSERT ON job_ledger
WHEN NEW.state != 'held' OR NEW.published != 0
  OR EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = NEW.operation_id OR intent_id = NEW.intent_id)
  OR EXISTS (SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id)
BEGIN SELECT RAISE(ABORT, 'invalid operation admission'); END;

CREATE TRIGGER job_ledger_identity BEFORE UPDATE OF operation_id, account_id, install_id, intent_id, recovery_id,
  generation, capture_kind, capture_style, trial_context_id ON job_ledger
BEGIN SELECT RAISE(ABORT, 'immutable operation identity'); END;

CREATE TRIGGER job_ledger_no_delete BEFORE DELETE ON job_ledger
BEGIN SELECT RAISE(ABORT, 'durable operation metadata'); END;

CREATE TRIGGER job_ledger_progress BEFORE UPDATE ON job_ledger
WHEN (OLD.disposition = 'discarded' AND NEW.disposition != 'discarded')
  OR (OLD.disposition = 'manual' AND NEW.disposition = 'live')
  OR NEW.granted < OLD.granted OR NEW.dispatched < OLD.dispatched OR NEW.published < OLD.published
  OR (NEW.state != OLD.state AND NOT (OLD.state = 'held' AND (
    (NEW.state = 'released' AND (NEW.disposition = 'manual' OR EXISTS (
      SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id AND decision = 'cancel')))
    OR (NEW.state = 'committed' AND EXISTS (
      SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id AND decision = 'commit')))))
BEGIN SELECT RAISE(ABORT, 'invalid operation transition'); END;

-- The text that a voice edit edits, chosen when the edit begins.
CREATE TABLE job_selection (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id),
  source_id BLOB NOT NULL CHECK (length(source_id) = 16),
  source_operation BLOB CHECK (source_operation IS NULL OR length(source_operation) = 16),
  result_id BLOB CHECK (result_id IS NULL OR length(result_id) = 16),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8 AND byte_length != zeroblob(8)),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32)
) STRICT, WITHOUT ROWID;

CREATE TRIGGER job_selection_no_replace BEFORE INSERT ON job_selection
WHEN EXISTS (SELECT 1 FROM job_selection WHERE operation_id = NEW.operation_id)
  OR NOT EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = NEW.operation_id AND capture_kind = 'voice_edit')
BEGIN SELECT RAISE(ABORT, 'invalid selection'); END;
CREATE TRIGGER job_selection_no_update BEFORE UPDATE ON job_selection
BEGIN SELECT RAISE(ABORT, 'immutable selection'); END;
CREATE TRIGGER job_selection_no_delete BEFORE DELETE ON job_selection
BEGIN SELECT RAISE(ABORT, 'immutable selection metadata'); END;

-- The bundle of texts that a job will publish, and which of them it selects. Written once, before the decision.
CREATE TABLE job_stage (
  operation_id BLOB PRIMARY KEY REFERENCES job_ledger (operation_id),
  bundle_id BLOB NOT NULL UNIQUE CHECK (length(bundle_id) = 16),
  selected TEXT NOT NULL CHECK (selected IN ('original', 'ready', 'replacement')),
  source_id BLOB,
  source_revision BLOB,
  CHECK ((selected = 'replacement' AND source_id IS NOT NULL AND length(source_id) = 16
      AND source_revision IS NOT NULL AND length(source_revision) = 8)
    OR (selected != 'replacement' AND source_id IS NULL AND source_revision IS NULL))
) STRICT, WITHOUT ROWID;

CREATE TRIGGER job_stage_no_replace BEFORE INSERT ON job_stage
WHEN EXISTS (SELECT 1 FROM job_stage WHERE operation_id = NEW.operation_id OR bundle_id = NEW.bundle_id)
  OR EXISTS (SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id)
BEGIN SELECT RAISE(ABORT, 'immutable stage'); END;
CREATE TRIGGER job_stage_no_update BEFORE UPDATE ON job_stage
BEGIN SELECT RAISE(ABORT, 'immutable stage'); END;
CREATE TRIGGER job_stage_no_delete BEFORE DELETE ON job_stage
BEGIN SELECT RAISE(ABORT, 'immutable stage metadata'); END;

-- One text of a bundle. The text itself lies in a file of the text store.
CREATE TABLE job_stage_part (
  operation_id BLOB NOT NULL REFERENCES job_stage (operation_id),
  role TEXT NOT NULL CHECK (role IN ('original', 'ready', 'source', 'instruction', 'replacement')),
  artifact_id BLOB NOT NULL CHECK (length(artifact_id) = 16),
  revision BLOB NOT NULL CHECK (length(revision) = 8),
  byte_length BLOB NOT NULL CHECK (length(byte_length) = 8 AND byte_length != zeroblob(8)),
  sha256 BLOB NOT NULL CHECK (length(sha256) = 32),
  PRIMARY KEY (operation_id, role)
) STRICT, WITHOUT ROWID;

CREATE TRIGGER job_stage_part_no_replace BEFORE INSERT ON job_stage_part
WHEN EXISTS (SELECT 1 FROM job_stage_part WHERE operation_id = NEW.operation_id AND role = NEW.role)
  OR EXISTS (SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id)
BEGIN SELECT RAISE(ABORT, 'immutable stage part'); END;
CREATE TRIGGER job_stage_part_no_update BEFORE UPDATE ON job_stage_part
BEGIN SELECT RAISE(ABORT, 'immutable stage part'); END;
CREATE TRIGGER job_stage_part_no_delete BEFORE DELETE ON job_stage_part
BEGIN SELECT RAISE(ABORT, 'immutable stage part metadata'); END;

-- A decision must fit its job, and a commit must find every text that it promises. (A second decision is refused by
-- job_terminal_intent_no_replace, whichever of the two runs first.)
CREATE TRIGGER job_terminal_validate BEFORE INSERT ON job_terminal_intent
WHEN EXISTS (SELECT 1 FROM job_ledger WHERE operation_id = NEW.operation_id)
  AND NOT EXISTS (SELECT 1 FROM job_terminal_intent WHERE operation_id = NEW.operation_id)
BEGIN
  SELECT RAISE(ABORT, 'terminal owner or phase mismatch') WHERE NOT EXISTS (
    SELECT 1 FROM job_ledger
    WHERE operation_id = NEW.operation_id AND account_id = NEW.account_id AND generation = NEW.generation
      AND capture_kind = NEW.capture_kind AND capture_style = NEW.capture_style
      AND trial_context_id IS NEW.trial_context_id
      AND (state = 'held' OR (state = 'released' AND NEW.decision = 'cancel')));
  SELECT RAISE(ABORT, 'incomplete durable bundle') WHERE NEW.decision = 'commit' AND NOT EXISTS (
    SELECT 1 FROM job_stage s
    WHERE s.operation_id = NEW.operation_id AND s.bundle_id = NEW.stage_bundle_id AND (
      (NEW.capture_kind = 'dictation' AND s.selected IN ('original', 'ready')
        AND EXISTS (SELECT 1 FROM job_stage_part p WHERE p.operation_id = s.operation_id AND p.role = 'original')
        AND EXISTS (SELECT 1 FROM job_stage_part p WHERE p.operation_id = s.operation_id AND p.role = s.selected)
        AND NOT EXISTS (SELECT 1 FROM job_stage_part p
                        WHERE p.operation_id = s.operation_id AND p.role NOT IN ('original', 'ready')))
      OR (NEW.capture_kind = 'voice_edit' AND s.selected = 'replacement'
        AND (SELECT count(*) FROM job_stage_part p WHERE p.operation_id = s.operation_id) = 3
        AND EXISTS (SELECT 1 FROM job_stage_part p WHERE p.operation_id = s.operation_id AND p.role = 'instruction')
        AND EXISTS (
          SELECT 1 FROM job_selection x
          JOIN job_stage_part source ON source.operation_id = x.operation_id AND source.role = 'source'
          JOIN job_stage_part replacement
            ON replacement.operation_id = x.operation_id AND replacement.role = 'replacement'
          WHERE x.operation_id = s.operation_id AND x.source_id = s.source_id AND x.revision = s.source_revision
            AND x.sha256 = source.sha256 AND x.byte_length = source.byte_length
            AND source.sha256 != replacement.sha256))));
END;

CREATE TRIGGER job_terminal_transition AFTER INSERT ON job_terminal_intent
BEGIN
  UPDATE job_ledger SET state = 'released', disposition = 'discarded'
  WHERE operation_id = NEW.operation_id AND NEW.decision = 'cancel';
  UPDATE job_ledger SET state = 'committed'
  WHERE operation_id = NEW.operation_id AND NEW.decision = 'commit';
END;
