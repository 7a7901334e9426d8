import { existsSync, renameSync } from 'node:fs'
import { dirname } from 'node:path'
import Database from 'better-sqlite3'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { makeFolderSync } from '../../shared/node/storage/makeFolder.ts'

export type HealthDatabase = Database.Database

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

/** Opens the database. A damaged one is kept beside it, and a new one takes its place. */
export function openHealthDatabase(file: string) {
  makeFolderSync(dirname(file))
  try {
    return connect(file)
  } catch (failure) {
    if (!isDamage(failure)) throw failure
    diagnostics.capture('storage.failed', failure, { stage: 'read', outcome: 'failed' })
    setAside(file)
    return connect(file)
  }
}

/** Whether the file itself is at fault, and not the disk or another program that holds it. */
export function isDamage(failure: unknown) {
  return /^SQLITE_(?:CORRUPT|NOTADB)/.test(systemErrorCode(failure) ?? '')
}

export function setAside(file: string) {
  const name = `${file}.corrupt-${Date.now()}`
  // The log of a database holds a part of it, and would spoil the next one.
  for (const part of ['', '-wal', '-shm'])
    if (existsSync(file + part)) renameSync(file + part, name + part)
}

function connect(file: string): HealthDatabase {
  const database = new Database(file)
  try {
    // Opening reads nothing: what is no database shows only here.
    database.pragma('journal_mode = WAL')
    database.pragma('synchronous = NORMAL')
    database.exec(tables)
    return database
  } catch (failure) {
    database.close()
    throw failure
  }
}
