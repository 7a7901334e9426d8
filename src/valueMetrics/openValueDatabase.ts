/*
 * Opens the ledger file, creates what is missing of its tables and notes when counting began.
 * Awards point to outcomes, and both scope members and adjustments point to awards, so rows must
 * be written in that order. The caller gets a connection with foreign keys enforced, or an error
 * after it has been closed.
 */
import { chmodSync } from 'node:fs'
import { dirname } from 'node:path'
import { makeFolderSync } from '../shared/node/storage/makeFolder.ts'
import { openDatabase, readWhole } from '../shared/node/storage/openDatabase.ts'

/**
 * Runs at each opening, and IF NOT EXISTS leaves present tables as they are, so a column changed
 * here does not reach an existing ledger. The inserts name no columns and depend on this order.
 * The UNIQUE rules let repeats be ignored: one award per metric, activity and outcome, and one
 * correction per reconciliation and award. The index awards_metric_breakdown is named in a query
 * by INDEXED BY, which fails without it.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS metadata (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;

  CREATE TABLE IF NOT EXISTS outcomes (
    deduplication_key TEXT PRIMARY KEY,
    outcome_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    source_feature TEXT NOT NULL,
    occurred_at TEXT NOT NULL,
    quantity INTEGER NOT NULL,
    facts_json TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS outcomes_outcome_id ON outcomes (outcome_id);
  CREATE INDEX IF NOT EXISTS outcomes_kind_time ON outcomes (kind, occurred_at);

  -- The minutes that an outcome counts for.
  CREATE TABLE IF NOT EXISTS awards (
    award_id TEXT PRIMARY KEY,
    outcome_deduplication_key TEXT NOT NULL REFERENCES outcomes (deduplication_key),
    metric_id TEXT NOT NULL,
    activity_id TEXT NOT NULL,
    occurred_at TEXT NOT NULL,
    quantity INTEGER NOT NULL,
    minutes_per_unit REAL NOT NULL,
    credited_value REAL NOT NULL,
    rate_card_version TEXT NOT NULL,
    UNIQUE (metric_id, activity_id, outcome_deduplication_key)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS awards_metric_time ON awards (metric_id, occurred_at);
  CREATE INDEX IF NOT EXISTS awards_metric_time_value
    ON awards (metric_id, occurred_at, credited_value);
  CREATE INDEX IF NOT EXISTS awards_metric_rate_version ON awards (metric_id, rate_card_version);
  CREATE INDEX IF NOT EXISTS awards_metric_breakdown ON awards
    (metric_id, activity_id, minutes_per_unit, occurred_at, quantity, credited_value);
  CREATE INDEX IF NOT EXISTS awards_activity_time ON awards (activity_id, occurred_at);
  CREATE INDEX IF NOT EXISTS awards_deduplication ON awards (outcome_deduplication_key);

  -- All awards that ever counted within a scope, such as the briefing of a day.
  CREATE TABLE IF NOT EXISTS award_scope_members (
    scope_key TEXT NOT NULL,
    metric_id TEXT NOT NULL,
    award_id TEXT NOT NULL REFERENCES awards (award_id),
    PRIMARY KEY (scope_key, metric_id, award_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS award_scope_members_award ON award_scope_members (award_id);

  -- What was taken back or given again; it counts at the time of its award.
  CREATE TABLE IF NOT EXISTS award_adjustments (
    adjustment_id TEXT PRIMARY KEY,
    scope_key TEXT NOT NULL,
    reconciliation_key TEXT NOT NULL,
    base_award_id TEXT NOT NULL REFERENCES awards (award_id),
    recorded_at TEXT NOT NULL,
    attributed_at TEXT NOT NULL,
    quantity_delta INTEGER NOT NULL,
    credited_value_delta REAL NOT NULL,
    UNIQUE (reconciliation_key, base_award_id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS award_adjustments_base ON award_adjustments (base_award_id);
  CREATE INDEX IF NOT EXISTS award_adjustments_attribution ON award_adjustments (attributed_at);
`

/** The ledger of saved time. Its first opening is the beginning of the count. */
export function openValueDatabase(file: string, now: Date) {
  // Mode 0o700 is for the owner alone, as is 0o600 on the file below.
  makeFolderSync(dirname(file), 0o700)
  const database = openDatabase(file, tables, readWhole)
  try {
    // SQLite holds this setting per connection and not in the file. INSERT OR IGNORE does not skip
    // a broken reference, so such a row fails its batch.
    database.pragma('foreign_keys = ON')
    // The key is already there on later openings, so the first time stays.
    database
      .prepare(`INSERT OR IGNORE INTO metadata VALUES ('tracking-started-at', ?)`)
      .run(now.toISOString())
  } catch (failure) {
    // The caller never receives this connection, so nobody else could close it.
    database.close()
    throw failure
  }
  try {
    chmodSync(file, 0o600)
  } catch {
    // Some disks know no such rights.
  }
  return database
}
