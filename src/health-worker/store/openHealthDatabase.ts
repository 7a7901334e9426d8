/*
 * Defines the tables of the health database and opens a file with them. The statements create only
 * what is absent, so by themselves they add no new column to a table that already exists.
 */
import type Database from 'better-sqlite3'
import { openDatabase } from '../../shared/node/storage/openDatabase.ts'

export type HealthDatabase = Database.Database

/**
 * The check on singleton allows one row at most in source_invalidation. The partial unique index
 * lets only one report have current = 1, so the old one must be unmarked before the next is
 * marked. No foreign key ties repairs, left_to_user or adjudications to findings: their rows
 * outlive a finding that is dropped, and apply again if its fingerprint returns. STRICT makes
 * SQLite refuse values that don't fit the column type. The findings_repairable index holds just
 * rows with an attempt key, and helps only queries that ask for one.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS source_invalidation (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    json TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS reports (
    run_id TEXT PRIMARY KEY,
    completed_at TEXT,
    current INTEGER NOT NULL,
    json TEXT NOT NULL
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS reports_current ON reports (current) WHERE current;

  -- What the rules found is in json; what became of it since, in columns: most findings stay as they
  -- are for months, and their rows are not written again.
  CREATE TABLE IF NOT EXISTS findings (
    fingerprint TEXT PRIMARY KEY,
    position INTEGER NOT NULL,
    evidence_class TEXT NOT NULL,
    impact TEXT NOT NULL,
    rule_id TEXT NOT NULL,
    scope TEXT NOT NULL,
    kind TEXT,
    adjudicatable INTEGER NOT NULL,
    searchable TEXT NOT NULL,
    basis TEXT NOT NULL,
    attempt_key TEXT,
    json TEXT NOT NULL,
    state TEXT NOT NULL,
    delta TEXT NOT NULL,
    first_seen_at TEXT NOT NULL,
    last_seen_at TEXT,
    resolved_at TEXT,
    resolution TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS findings_order ON findings (position, rule_id, fingerprint);
  CREATE INDEX IF NOT EXISTS findings_repairable ON findings (position, rule_id, fingerprint)
    WHERE attempt_key IS NOT NULL;

  CREATE TABLE IF NOT EXISTS repairs (
    receipt_id TEXT PRIMARY KEY,
    finding_fingerprint TEXT NOT NULL,
    attempt_key TEXT,
    occurred_at TEXT NOT NULL,
    json TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS repairs_attempt ON repairs (attempt_key);
  CREATE INDEX IF NOT EXISTS repairs_finding ON repairs (finding_fingerprint, occurred_at);
  CREATE TABLE IF NOT EXISTS left_to_user (fingerprint TEXT PRIMARY KEY) STRICT;

  CREATE TABLE IF NOT EXISTS adjudications (
    finding_fingerprint TEXT PRIMARY KEY,
    occurred_at TEXT NOT NULL,
    basis TEXT,
    review_version INTEGER,
    judgment TEXT NOT NULL,
    json TEXT NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS assertions (
    finding_id TEXT PRIMARY KEY,
    occurred_at TEXT NOT NULL,
    json TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS assertions_time ON assertions (occurred_at);
  CREATE TABLE IF NOT EXISTS activity (
    event_id TEXT PRIMARY KEY,
    occurred_at TEXT NOT NULL,
    json TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS activity_time ON activity (occurred_at, event_id);
`

/**
 * Callers share the connection that this returns, and whoever opened it has to close it.
 */
export function openHealthDatabase(file: string): HealthDatabase {
  return openDatabase(file, tables)
}
