/*
 * Measures the store of routine runs against plain SQLite and plain hashing. It first fills the
 * store with 10,000 runs and copies the same runs into a simple table, then times saving, reading
 * notices, paging through history and pruning, each beside its floor. The order matters: the saves
 * change the running occurrence that the later measurements find in the store.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { OpenStore } from '../src/routine-store-worker/OpenStore.ts'
import { sha256Hex } from '../src/shared/node/sha256Hex.ts'
import type { RoutineOccurrence } from '../src/shared/records/routineOccurrence.ts'
import { makeOccurrence, makeStepReceipt } from '../test/support/routineRuns.ts'
import { keepRuns } from './keepRuns.ts'
import { medianTimes, report } from './report.ts'

// Ninety days of routines. Whatever runs saves its progress here all the time, and the window reads
// after each change.
const runCount = 10_000
/**
 * Every tenth run fails, as 10,000 / 1,000 is 10: runs 0, 10, 20 and so on.
 */
const hotCount = 1000
const workspaceId = 'workspace-1'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-routines-'))
const store = new OpenStore(join(folder, 'routines.sqlite'))
const { database } = store
const operations = store.operations as Required<typeof store.operations>

/** 9 kB each; those that failed each have a target of their own, so that all notices stay. */
function makeRun(index: number): RoutineOccurrence {
  // Runs lie 777 seconds apart, so 10,000 of them cover about 90 days.
  const at = new Date(Date.parse('2030-05-01T08:00:00Z') + index * 777_000).toISOString()
  const hasFailed = index % (runCount / hotCount) === 0
  // A run that went well spreads false, which adds nothing, and so keeps the outcome that
  // makeStepReceipt gives.
  const receipt = makeStepReceipt('email-triage', {
    completedAt: at,
    summary: 'x'.repeat(900),
    outputReferences: Array.from({ length: 60 }, (_, number) =>
      `document-${number}`.padEnd(110, '-'),
    ),
    ...(hasFailed && {
      outcome: 'partial',
      failedTargetIds: [`thread-${index}`],
      issueCode: 'operation-failed',
    }),
  })
  return makeOccurrence({
    occurrenceId: `run-${index}`,
    routineIds: ['email-triage'],
    scheduledFor: at,
    startedAt: at,
    completedAt: at,
    state: hasFailed ? 'partial' : 'completed',
    message: `Read mail ${index}`,
    stepReceipts: [receipt],
  })
}

const running = makeOccurrence({
  occurrenceId: 'running',
  state: 'running',
  startedAt: '2030-05-01T08:00:00.000Z',
})
/**
 * Keeps the id of the running occurrence, so each save is a further state of one run and not
 * another run.
 */
const progressOf = (completed: number): RoutineOccurrence => ({
  ...running,
  progress: {
    phase: 'collecting',
    completed,
    total: 1000,
    currentStep: 'Reading',
    message: 'Reading',
    checkpointAt: running.scheduledFor,
  },
})

keepRuns(
  database,
  workspaceId,
  Array.from({ length: runCount }, (_, index) => makeRun(index)),
)
operations.recordOccurrence(running)
const [issue] = operations.issues(workspaceId)
console.log(
  `${issue?.targetIds.length} open targets in ${operations.issues(workspaceId).length} notices`,
)

// The same rows in a table without any proof.
const plain = new SqliteDatabase(join(folder, 'plain.sqlite'))
plain.pragma('journal_mode = WAL')
// With FULL, SQLite syncs the log at each commit, which makes the floor of one saved row a durable
// one.
plain.pragma('synchronous = FULL')
plain.exec('CREATE TABLE runs (id TEXT PRIMARY KEY, scheduled TEXT, hot INTEGER, payload TEXT)')
plain.exec('CREATE INDEX history ON runs (scheduled DESC, id DESC); CREATE INDEX hot ON runs (hot)')
const addPlain = plain.prepare('INSERT OR REPLACE INTO runs VALUES (?, ?, ?, ?)')
// One transaction for all rows; otherwise each of the 10,000 would be a commit with its own sync.
plain.transaction(() => {
  for (let index = 0; index < runCount; index++) {
    const run = makeRun(index)
    addPlain.run(
      run.occurrenceId,
      run.scheduledFor,
      Number(run.state === 'partial'),
      JSON.stringify(run),
    )
  }
})()
/**
 * pluck() answers the bare payload instead of a row object, ready for parseAll.
 */
const readHot = plain.prepare('SELECT payload FROM runs WHERE hot = 1').pluck()
const readPage = plain
  .prepare('SELECT payload FROM runs ORDER BY scheduled DESC, id DESC LIMIT 26')
  .pluck()
const parseAll = (texts: unknown[]) => texts.map((text) => JSON.parse(String(text)))

// Empties both write-ahead logs, so that neither side starts with what the filling left behind.
for (const sql of [plain, database.sql]) sql.pragma('wal_checkpoint(TRUNCATE)')

/**
 * Shared by the saves on both sides, so that no two write the same content: the first measurement
 * takes 1 for the store, 2 for the plain table, and so on up to 400.
 */
let count = 0
const savePlain = () => {
  const run = progressOf(++count)
  addPlain.run(run.occurrenceId, run.scheduledFor, 0, JSON.stringify(run))
}
report(
  'Saving progress while 1,000 runs stand behind the notices, against one durable row',
  ...(await medianTimes(200, () => operations.recordOccurrence(progressOf(++count)), savePlain)),
  4,
)
// The new target changes more than progress. The floor reads and parses the 1,000 failed runs.
report(
  'Saving any other change of a run then, against reading those runs from a plain table',
  ...(await medianTimes(
    20,
    () => operations.recordOccurrence({ ...running, targetIds: [`target-${++count}`] }),
    () => parseAll(readHot.all()),
  )),
  1.5,
)
report(
  'Reading the notices, against parsing them',
  ...(await medianTimes(
    20,
    () => operations.issues(workspaceId),
    () => parseAll(database.sql.prepare('SELECT payload FROM issues').pluck().all()),
  )),
  4,
)
report(
  'A page of the history of 10,000 runs, against the same from a plain table',
  ...(await medianTimes(
    50,
    () => operations.history(workspaceId, {}),
    () => parseAll(readPage.all()),
  )),
  2,
)

// What is looked for lies in the texts of old runs, all of which are old here, and half of them go.
const copies = database.sql.prepare('SELECT record FROM routine_record_committed').pluck()
// The date lies before all runs, which begin in 2030, so nothing is removed and each of the nine
// rounds meets the same store.
report(
  'Pruning when nothing may go, against hashing all copies once',
  ...(await medianTimes(
    9,
    () => operations.prune('2000-01-01T00:00:00.000Z'),
    () => {
      // Goes through the records one at a time instead of loading them all first.
      for (const record of copies.iterate()) sha256Hex(String(record))
    },
  )),
  1.5,
)

// Both databases close before their folder goes, since some systems refuse to delete open files.
plain.close()
database.close()
rmSync(folder, { recursive: true })
