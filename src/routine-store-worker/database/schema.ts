/*
 * Builds the SQLite schema of the store from text constants and runs it in one go. Working rows in
 * runs, config and supervision sit beside committed copies. While the config row
 * supervision-write-scope holds '1', triggers mark changed runs and config keys in
 * routine_record_changes, and copy inserted or updated supervision rows into
 * supervision_committed. During a write the view takes marked runs from runs and the others from
 * the committed records, so a run deleted in that write is marked, absent from runs, and thus gone
 * from the view.
 */
import type { Database } from 'better-sqlite3'
import { committedColumn, indexedRunColumns, jsonField, lastFailureAt } from './columns.ts'

/** Creates what is missing, so that a new file and an old one are opened alike. */
export function createSchema(database: Database) {
  // Tables come first, because an index or a trigger cannot be made on a table that is not there.
  // The first values come after the triggers; in a new file the write scope is not '1' yet, so
  // these rows are not marked as changes. IF NOT EXISTS looks at the name alone: a changed
  // definition does not reach a file that already has something of that name.
  database.exec(`
    ${tables}
    ${indexes.map(([name, on]) => `CREATE INDEX IF NOT EXISTS ${name} ON ${on};`).join('\n')}
    ${verifiedRuns}
    ${captureTriggers}
    ${firstValues}
  `)
}

// A damaged index would let a second row in, after which no index can be made anew.
const firstValues = `INSERT INTO config
  SELECT * FROM (VALUES ('revision', '0'), ('supervision-write-scope', '0')) AS first
    WHERE NOT EXISTS (SELECT 1 FROM config NOT INDEXED WHERE key = first.column1);`

const digest = 'digest TEXT NOT NULL'
/**
 * The upserts of intents and rollbacks replace payload, copy and digest together, so that the
 * three keep describing one state of the record.
 */
const twice = 'payload TEXT NOT NULL, copy TEXT NOT NULL'
/**
 * Gives stage_snapshots and stage_snapshot_removals the same columns in the same order, each with
 * at most one row per key of a work.
 */
const stage = `workspace TEXT NOT NULL, work_id TEXT NOT NULL, key TEXT NOT NULL,
  scope TEXT NOT NULL, value TEXT NOT NULL, ${digest}, PRIMARY KEY (work_id, key)`
/**
 * The id alone is the key here, so it must be unique across works and workspaces.
 */
const proof = `id TEXT PRIMARY KEY, workspace TEXT NOT NULL, work_id TEXT NOT NULL, ${twice}`

/**
 * Column order matters: the triggers fill supervision_committed and routine_record_changes by
 * position, and the first values fill config the same way. The keys decide how much is kept:
 * routine_record_changes has one row per kind and id however often it changes, while
 * supervision_faults has one per revision. In effect_intents, UNIQUE (work_id, sequence) stops two
 * mutations of a work from taking the same place.
 */
const tables = `
  CREATE TABLE IF NOT EXISTS runs (
    id TEXT PRIMARY KEY, workspace TEXT NOT NULL, state TEXT NOT NULL, scheduled TEXT NOT NULL,
    result_time INTEGER NOT NULL, completed TEXT, routine TEXT NOT NULL, message TEXT NOT NULL,
    hidden INTEGER NOT NULL DEFAULT 0, excluded INTEGER NOT NULL DEFAULT 0,
    hot INTEGER NOT NULL DEFAULT 0, payload TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS config (key TEXT PRIMARY KEY, payload TEXT NOT NULL);

  CREATE TABLE IF NOT EXISTS issues (
    workspace TEXT NOT NULL, id TEXT NOT NULL, payload TEXT NOT NULL, PRIMARY KEY (workspace, id));
  CREATE TABLE IF NOT EXISTS settlements (
    workspace TEXT NOT NULL, issue_id TEXT NOT NULL, target_key TEXT NOT NULL, target_id TEXT,
    completed_at TEXT NOT NULL, observed_time INTEGER NOT NULL, source_id TEXT NOT NULL,
    PRIMARY KEY (workspace, issue_id, target_key));
  CREATE TABLE IF NOT EXISTS issue_retirements (
    workspace TEXT NOT NULL, routine TEXT NOT NULL, scope TEXT NOT NULL, step TEXT NOT NULL,
    target_key TEXT NOT NULL, through_time INTEGER NOT NULL, payload TEXT NOT NULL,
    PRIMARY KEY (workspace, routine, scope, step, target_key));

  CREATE TABLE IF NOT EXISTS supervision (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, payload TEXT NOT NULL,
    PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS supervision_committed (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, payload TEXT NOT NULL,
    ${digest}, PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS supervision_faults (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, payload TEXT NOT NULL,
    PRIMARY KEY (kind, id, revision));
  CREATE TABLE IF NOT EXISTS work_links (
    workspace TEXT NOT NULL, occurrence_id TEXT NOT NULL, work_id TEXT NOT NULL,
    PRIMARY KEY (workspace, occurrence_id, work_id));

  CREATE TABLE IF NOT EXISTS quarantine (
    kind TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS routine_record_versions (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS routine_record_committed (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, record TEXT NOT NULL,
    ${digest}, workspace TEXT, state TEXT, scheduled TEXT, result_time INTEGER, completed TEXT,
    routine TEXT, message TEXT, hidden INTEGER, excluded INTEGER, hot INTEGER,
    PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS routine_record_changes (
    kind TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY (kind, id));
  CREATE TABLE IF NOT EXISTS routine_record_faults (
    kind TEXT NOT NULL, id TEXT NOT NULL, revision INTEGER NOT NULL, side TEXT NOT NULL,
    record TEXT NOT NULL, PRIMARY KEY (kind, id, revision, side));

  CREATE TABLE IF NOT EXISTS receipt_proofs (${proof});
  CREATE TABLE IF NOT EXISTS stage_snapshots (${stage});
  CREATE TABLE IF NOT EXISTS stage_snapshot_removals (${stage});
  CREATE TABLE IF NOT EXISTS review_proofs (${proof});
  CREATE TABLE IF NOT EXISTS review_checkpoints (
    work_id TEXT NOT NULL, ordinal INTEGER NOT NULL, proof_id TEXT NOT NULL,
    PRIMARY KEY (work_id, proof_id));

  CREATE TABLE IF NOT EXISTS effect_intents (
    work_id TEXT NOT NULL, sequence INTEGER NOT NULL, mutation_id TEXT NOT NULL,
    workspace TEXT NOT NULL, ${twice}, ${digest},
    PRIMARY KEY (work_id, mutation_id), UNIQUE (work_id, sequence));
  CREATE TABLE IF NOT EXISTS effect_rollbacks (
    ordinal INTEGER PRIMARY KEY AUTOINCREMENT, work_id TEXT NOT NULL, sequence INTEGER NOT NULL,
    attempt INTEGER NOT NULL, workspace TEXT NOT NULL, ${twice}, ${digest},
    UNIQUE (work_id, sequence, attempt));

  CREATE TABLE IF NOT EXISTS routine_operating_metrics (
    id TEXT PRIMARY KEY, workspace TEXT NOT NULL, kind TEXT NOT NULL, time INTEGER NOT NULL,
    scope TEXT NOT NULL, ${twice}, ${digest});
  CREATE TABLE IF NOT EXISTS routine_metric_eligibility (
    id TEXT PRIMARY KEY, workspace TEXT NOT NULL, ${twice}, ${digest});`

/**
 * SQLite uses an index on an expression only for a query that contains the same expression, so a
 * query by this field needs the text that jsonField gives.
 */
const dependencyKey = jsonField('dependencyKey')
const workspaceId = jsonField('workspaceId')
/**
 * The supervision tables have no state column, so their indexes need this expression, while the
 * run indexes name a real column.
 */
const state = jsonField('state')
const nextEligibleAt = jsonField('nextEligibleAt')
/**
 * Times are indexed as day numbers, because text with different offsets sorts wrongly: 10:00Z and
 * 12:00+02:00 on one day are the same moment and give the same number.
 */
const admittedDay = `julianday(${jsonField('admittedAt')})`
const settledDay = `julianday(${jsonField('settledAt')})`
/**
 * SQLite considers this partial index only when the query's own conditions imply both parts of the
 * WHERE. The descending order puts the latest failure of a dependency first, with id deciding
 * between equal times.
 */
const sourceFailure = `(kind, ${workspaceId}, ${dependencyKey}, ${lastFailureAt} DESC, id DESC)
  WHERE kind = 'episode' AND ${lastFailureAt} IS NOT NULL`
const runtimeAccess = `(kind, ${workspaceId}, ${jsonField('providerId')},
  ${jsonField('expectedRevisions.runtimeConnection')}, ${state})`

/**
 * Each pair is a name and what follows ON. A second index under a used name would be skipped
 * without an error. Columns to be matched exactly come before those that give the order:
 * run_dispatch can fix workspace, excluded and state, then walk scheduled and id without sorting.
 * The record_body indexes cover the committedColumn expressions that the view selects, which
 * indexes on the plain columns do not serve.
 */
const indexes = [
  ['run_dispatch', 'runs (workspace, excluded, state, scheduled, id)'],
  ['run_history', 'runs (excluded, scheduled DESC, id DESC)'],
  ['run_hot', 'runs (workspace, hot)'],
  ['run_latest', 'runs (routine, excluded, result_time DESC)'],
  ['settlement_source', 'settlements (source_id)'],
  ['settlement_target_time', 'settlements (workspace, target_key, observed_time DESC, issue_id)'],
  ['supervision_dependency', `supervision (kind, ${dependencyKey})`],
  ['supervision_dependency_state', `supervision (kind, ${dependencyKey}, ${state})`],
  ['supervision_dispatch', `supervision (kind, ${state}, ${nextEligibleAt})`],
  ['work_link_unit', 'work_links (work_id)'],
  [
    'supervision_workspace_dispatch',
    `supervision (kind, ${workspaceId}, ${state}, ${nextEligibleAt})`,
  ],
  ['receipt_proof_owner', 'receipt_proofs (work_id)'],
  ['record_dispatch', 'routine_record_committed (kind, workspace, excluded, state, scheduled, id)'],
  ['record_history', 'routine_record_committed (kind, excluded, scheduled DESC, id DESC)'],
  ['record_hot', 'routine_record_committed (kind, workspace, hot)'],
  [
    'record_body_dispatch',
    `routine_record_committed (kind, ${committedColumn('workspace')}, ${committedColumn('excluded')},
      ${committedColumn('state')}, ${committedColumn('scheduled')}, id)`,
  ],
  [
    'record_body_history',
    `routine_record_committed (kind, ${committedColumn('excluded')},
      ${committedColumn('scheduled')} DESC, id DESC)`,
  ],
  [
    'record_body_hot',
    `routine_record_committed (kind, ${committedColumn('workspace')}, ${committedColumn('hot')})`,
  ],
  [
    'supervision_committed_dispatch',
    `supervision_committed (kind, ${workspaceId}, ${state}, ${nextEligibleAt})`,
  ],
  ['supervision_committed_dependency', `supervision_committed (kind, ${dependencyKey})`],
  [
    'supervision_committed_dependency_state',
    `supervision_committed (kind, ${dependencyKey}, ${state})`,
  ],
  ['effect_rollback_history', 'effect_rollbacks (work_id, ordinal)'],
  ['review_proof_owner', 'review_proofs (work_id)'],
  ['routine_metric_time', 'routine_operating_metrics (workspace, time, id)'],
  ['routine_metric_scope', 'routine_operating_metrics (workspace, kind, scope, time)'],
  ['supervision_reliability', `supervision_committed (kind, ${workspaceId}, id)`],
  [
    'supervision_queued_demand',
    `supervision_committed (kind, ${workspaceId}, ${dependencyKey}, ${state})`,
  ],
  ['supervision_source_failure', `supervision ${sourceFailure}`],
  ['supervision_committed_source_failure', `supervision_committed ${sourceFailure}`],
  ['supervision_runtime_access', `supervision ${runtimeAccess}`],
  ['supervision_committed_runtime_access', `supervision_committed ${runtimeAccess}`],
  [
    'routine_work_measure_admission',
    `supervision_committed (kind, ${workspaceId}, ${admittedDay}, id)`,
  ],
  [
    'routine_work_measure_settlement',
    `supervision_committed (kind, ${workspaceId}, ${settledDay}, ${admittedDay}, id)`,
  ],
]

/** Every run as it counts: what this write has changed, and all others as they were committed. */
const verifiedRuns = `
  CREATE VIEW IF NOT EXISTS routine_runs_verified_index AS
    SELECT id, ${indexedRunColumns.join(', ')}, payload FROM runs
      WHERE routine_records_writing() = 1
        AND id IN (SELECT id FROM routine_record_changes WHERE kind = 'run')
    UNION ALL
    SELECT id, ${indexedRunColumns.map((name) => `${committedColumn(name)} AS ${name}`).join(', ')},
      CASE WHEN json_valid(record) THEN json_extract(record, '$.payload') END AS payload
      FROM routine_record_committed
      WHERE kind = 'run' AND NOT (routine_records_writing() = 1
        AND id IN (SELECT id FROM routine_record_changes WHERE kind = 'run'));`

/**
 * Evaluated when a row changes. Without the config row the subquery gives NULL, the comparison is
 * not true, and the trigger stays silent, just as with '0'.
 */
const inWrite = `(SELECT payload FROM config WHERE key = 'supervision-write-scope') = '1'`

// A row that is changed while no write is open was changed by a fault: nothing vouches for it.
const captureTriggers = [
  ...['INSERT', 'UPDATE', 'DELETE'].flatMap((event) => {
    // SQLite has no NEW row in a DELETE trigger.
    const row = event === 'DELETE' ? 'OLD' : 'NEW'
    // OR IGNORE lets a run change many times in one write and still leave one mark. The scope row
    // is left out because an AFTER trigger already sees its new '1', and would mark the switch
    // itself as a changed record.
    return [
      `CREATE TRIGGER IF NOT EXISTS routine_run_${event.toLowerCase()} AFTER ${event} ON runs
        WHEN ${inWrite}
        BEGIN INSERT OR IGNORE INTO routine_record_changes VALUES ('run', ${row}.id); END;`,
      `CREATE TRIGGER IF NOT EXISTS routine_config_${event.toLowerCase()} AFTER ${event} ON config
        WHEN ${row}.key <> 'supervision-write-scope' AND ${inWrite}
        BEGIN INSERT OR IGNORE INTO routine_record_changes VALUES ('config', ${row}.key); END;`,
    ]
  }),
  ...['INSERT', 'UPDATE'].map(
    (event) => `
      CREATE TRIGGER IF NOT EXISTS supervision_commit_${event.toLowerCase()}
        AFTER ${event} ON supervision WHEN ${inWrite}
        BEGIN INSERT OR REPLACE INTO supervision_committed VALUES (
          NEW.kind, NEW.id, NEW.revision, NEW.payload, routine_state_digest(NEW.payload)); END;`,
  ),
].join('\n')
