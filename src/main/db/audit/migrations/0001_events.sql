CREATE TABLE audit.audit_events (
  event_id TEXT NOT NULL,
  seq INTEGER NOT NULL CHECK (seq > 0),
  workspace_id TEXT NOT NULL,
  occurred_at TEXT NOT NULL,
  recorded_at TEXT NOT NULL,
  actor_type TEXT NOT NULL,
  actor_id TEXT NOT NULL,
  actor_display TEXT,
  on_behalf_of_id TEXT,
  action TEXT NOT NULL,
  outcome TEXT NOT NULL,
  reason TEXT,
  object_type TEXT,
  object_id TEXT,
  object_name TEXT,
  object_snapshot TEXT,
  run_id TEXT,
  session_id TEXT,
  step_id TEXT,
  "trigger" TEXT,
  app_version TEXT NOT NULL,
  details TEXT,
  prev_hash BLOB NOT NULL,
  hash BLOB NOT NULL,
  PRIMARY KEY (workspace_id, seq)
) STRICT;

CREATE INDEX audit.idx_audit_events_occurred ON audit_events (workspace_id, occurred_at, seq);

-- The few events that say where a chain was cut; every verification begins with them.
CREATE INDEX audit.idx_audit_events_purges ON audit_events (workspace_id, seq) WHERE action = 'data.purge';
