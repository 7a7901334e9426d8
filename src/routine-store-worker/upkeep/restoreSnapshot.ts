/*
 * Replaces the content of a live store with that of a snapshot file. All that can be worked out
 * beforehand is: the new generation comes first, then the works under it, then the runs, whose
 * fate depends on their works. Only then does one transaction empty the tables and fill them
 * again. Counts that must not fall, such as revisions and generations, are taken from the live
 * store as well as from the snapshot.
 */
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { changesMemory } from '../../shared/records/routines.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { columnsOf, type Row } from '../database/recordRows.ts'
import { reproject } from '../issues/savedIssues.ts'
import { renewResultHeads } from '../runs/resultHeads.ts'
import { isRootOf } from '../work/linkedWorks.ts'
import { type LatestCounts, latestCounts } from './latestCounts.ts'
import { renewWorks, resumesWithoutReconcile } from './renewWorks.ts'
import { SnapshotReader } from './SnapshotReader.ts'
import { SnapshotRecords } from './SnapshotRecords.ts'

/**
 * Puts a snapshot in the place of all that the store holds. What it brings back gets a new generation,
 * so that nothing that still runs from before can write into it.
 */
export function restoreSnapshot(database: RoutineDatabase, path: string, workspaceId?: string) {
  // This has to be read before the transaction deletes the rows that it comes from.
  const live = latestCounts(database)
  const reader = new SnapshotReader(path)
  try {
    const snapshot = new SnapshotRecords(reader, workspaceId)
    const owner = workspaceId ?? snapshot.value('workspaceId')
    const generation = nextGeneration(snapshot, live, owner)
    const works = renewWorks(snapshot, live, generation)
    const settled = settleRuns(snapshot, works, generation)

    database.transaction(() => {
      const { sql, records, supervision } = database
      records.resetCopies()
      // The write scope stays that of the live store: it is spared here and left out of the
      // snapshot's settings below.
      sql.exec(`DELETE FROM supervision_committed; DELETE FROM supervision; DELETE FROM issues;
        DELETE FROM runs; DELETE FROM config WHERE key <> 'supervision-write-scope'`)
      insertRows(database, 'runs', renewedRows(snapshot, settled, generation))
      const config = [...snapshot.config.values()]
      insertRows(
        database,
        'config',
        config.filter(({ key }) => key !== 'supervision-write-scope'),
      )
      // From here on, the settings that were copied can be read.
      records.captureRestored()

      insertRows(database, 'supervision', snapshot.supervision.fenced)
      for (const work of works.values()) supervision.save('work', work)
      saveEpisodes(database, snapshot, works)
      saveIncidents(database, snapshot, live)
      // Rows whose key is still present would be skipped on insert, so each table is emptied
      // first.
      for (const [table, rows] of Object.entries(snapshot.tables)) {
        sql.exec(`DELETE FROM ${table}`)
        insertRows(database, table, rows)
      }

      // With 9 in the live store and 5 in the snapshot, 9 is put, so the count never falls back.
      database.put('revision', Math.max(live.revision, database.config('revision') ?? 0))
      // This comes after the settings were inserted, since they may bring an older generation
      // under the same key.
      if (owner !== undefined) database.put(`generation:${owner}`, generation)
      // Leaves only the callback, so all that was written above is kept. Without a workspace there
      // are no results to work out.
      if (database.config('workspaceId') === null || owner === undefined) return
      renewResultHeads(database, owner)
      reproject(database, owner)
    })
  } finally {
    reader.close()
  }
}

/** Beyond all generations in which something could still write. */
function nextGeneration(snapshot: SnapshotRecords, live: LatestCounts, owner: string | undefined) {
  // Ended works don't count here, as renewWorks raises each of them from its own generation.
  const open = [...snapshot.works.values()].filter((work) => !hasEnded(work))
  const generations = open.flatMap((work) => [work.generation, live.of('work', work.id).generation])
  if (owner !== undefined) {
    generations.push(live.generation(owner), snapshot.value(`generation:${owner}`) ?? 0)
  }
  // Starting from 0 makes 1 the lowest result, also when there is no open work and no earlier
  // generation.
  return generations.reduce((highest, one) => Math.max(highest, one), 0) + 1
}

/** The runs that were changing documents when the snapshot was made, as they go on or have ended. */
function settleRuns(snapshot: SnapshotRecords, works: Map<string, WorkRecord>, generation: number) {
  const now = new Date().toISOString()
  // The state is checked on the row first, so that only running runs are read in full. Those that
  // give nothing are dropped.
  const running = Array.from(snapshot.runs).flatMap(([id, { state }]) =>
    state === 'running' ? (snapshot.run(id) ?? []) : [],
  )
  // Other running runs keep their state and only get the new generation in renewedRows.
  return running
    .filter(({ routineIds }) => routineIds.some(changesMemory))
    .map((run) => ({ ...settleRun(run, works, now), generation }))
}

/** All runs under their new generation, one by one: together they would take the memory twice. */
function* renewedRows(
  snapshot: SnapshotRecords,
  settled: RoutineOccurrence[],
  generation: number,
): Generator<Row> {
  const changed = new Map(settled.map((run) => [run.occurrenceId, run]))
  for (const [id, row] of snapshot.runs) {
    const run = changed.get(id)
    if (run) {
      // A notice is only found in runs that are marked.
      yield { ...row, ...columnsOf(run), hot: 1, payload: JSON.stringify(run) }
    } else {
      // Only the generation in the payload changes, so the other columns of the row still fit.
      const payload = { ...JSON.parse(String(row.payload)), generation }
      yield { ...row, payload: JSON.stringify(payload) }
    }
  }
}

function settleRun(
  run: RoutineOccurrence,
  works: Map<string, WorkRecord>,
  now: string,
): RoutineOccurrence {
  const own = [...works.values()].filter((work) => isRootOf(run, work))
  // Each routine needs a work of its own that can resume; with two routines and one work to
  // reconcile, the whole run is blocked. The state is checked too, because a read-only work that
  // has ended would also pass resumesWithoutReconcile.
  const mayContinue = run.routineIds.every((routineId) =>
    own.some(
      (work) =>
        work.routineId === routineId && work.state === 'pending' && resumesWithoutReconcile(work),
    ),
  )
  if (!mayContinue) {
    return {
      ...run,
      state: 'blocked',
      completedAt: now,
      attention: 'failure',
      message: 'Restored work requires effect reconciliation before resuming.',
    }
  }
  // Turn 1 becomes 2, and a run that was never dispatched starts with 1.
  const turn = (run.dispatch?.turn ?? 0) + 1
  return {
    ...run,
    state: 'queued',
    completedAt: null,
    attention: 'none',
    dispatch: { ...run.dispatch, queuedAt: now, startedAt: null, turn },
    message: 'Progress saved. Waiting to continue.',
  }
}

function saveEpisodes(
  { supervision }: RoutineDatabase,
  snapshot: SnapshotRecords,
  works: Map<string, WorkRecord>,
) {
  // Of several generations of a work, the last goes on.
  const episodes = snapshot.supervision.episode.toSorted((a, b) => a.generation - b.generation)
  // Generations 1 and 3 of one work both get the same new id, so the one saved later replaces the
  // other. That is why the order matters.
  for (const episode of episodes) {
    const work = works.get(episode.workId)
    // An episode can't go on without its work, so it is left out.
    if (!work) continue
    supervision.save('episode', {
      ...episode,
      id: `${work.id}:${work.generation}`,
      generation: work.generation,
      revision: 0,
      state: work.state === 'reconcile' ? 'reconcile' : episode.state,
    })
  }
}

function saveIncidents(
  { supervision }: RoutineDatabase,
  snapshot: SnapshotRecords,
  live: LatestCounts,
) {
  for (const incident of snapshot.supervision.incident) {
    // Whoever was probing before the restore no longer counts, so the lease is cleared and the
    // incident is open for a new probe. Revisions 3 in the snapshot and 5 in the store give 6.
    supervision.save('incident', {
      ...incident,
      revision: Math.max(incident.revision, live.of('incident', incident.id).revision) + 1,
      probeLeaseUntil: null,
      state: incident.state === 'probing' ? 'open' : incident.state,
    })
  }
}

/**
 * The columns are those of the live table, and each row must have a value for every one of them.
 * Rows that break a uniqueness or NOT NULL rule are skipped without an error, and existing rows
 * stay as they are.
 */
function insertRows({ sql }: RoutineDatabase, table: string, rows: Iterable<Row>) {
  const columns = sql
    .prepare('SELECT name FROM pragma_table_info(?)')
    .pluck()
    .all(table) as string[]
  const insert = sql.prepare(
    `INSERT OR IGNORE INTO ${table} (${columns.join(', ')})
      VALUES (${columns.map((name) => `@${name}`).join(', ')})`,
  )
  for (const row of rows) insert.run(row)
}
