/*
 * Measures two costs of routines, each as a ratio to a plain floor: a document change under a
 * routine's mutation journal against the same change without one, and the latest due time of an
 * hourly routine against a bare time zone conversion. The first half depends on its order: the
 * workspace is opened, the run is admitted within the execution scope, and then its journal is
 * taken and used. The store client is disposed before the second half, which does pure
 * calculation.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { Temporal } from 'temporal-polyfill'
import { clock } from '../src/platform/system/clock.ts'
import { Services } from '../src/platform/system/Services.ts'
import { latestDueOccurrence } from '../src/routines/schedule/dueTimes.ts'
import { RoutineStoreClient } from '../src/routines/store/RoutineStoreClient.ts'
import { beginDispatchTurn } from '../src/shared/routines/dispatchTurns.ts'
import { RoutineWorkRegistry } from '../src/supervision/turn/RoutineWorkRegistry.ts'
import { WorkspaceWriteCoordinator } from '../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeOccurrence } from '../test/support/routineRuns.ts'
import { makeWorkspace } from './makeWorkspace.ts'
import { medianTimes, report } from './report.ts'

const newYork = 'America/New_York'
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
// An exit handler cannot wait for asynchronous work, so the folder is removed synchronously. It
// also runs when a measurement throws.
process.on('exit', () => rmSync(folder, { recursive: true }))
const root = join(folder, 'Work')
await makeWorkspace(root, 1000)
const turns = new WorkspaceWriteCoordinator(30_000, join(folder, 'turns'))
const memory = new MemoryRepository({ writes: turns })
await memory.open(root)
await memory.search({ text: 'a' })
/**
 * Two separate documents, so that the journaled changes and the plain ones do not lengthen each
 * other's text or outdate each other's revision.
 */
const [outer, inner] = await memory.list('note')

const databasePath = join(folder, 'routines.sqlite')
const client = new RoutineStoreClient({
  services: new Services(resolve('dist')),
  clock,
  databasePath,
})
const registry = new RoutineWorkRegistry({ store: client.store, clock, buildVersion: 'bench' })
const run = beginDispatchTurn(
  makeOccurrence({ routineIds: ['memory-tidy-daily'], state: 'running' }),
  clock.now(),
)

await registry.withExecutionScope(async () => {
  await registry.admit(run)
  const journal = registry.journal(run)
  const [recorded, plain] = await medianTimes(
    100,
    () => memory.withMutationJournal(journal, () => addLine(inner!.id)),
    () => addLine(outer!.id),
  )
  report('A change within a routine, against the same outside', recorded, plain, 1.3)
})
await client.dispose()

// Every pass asks this of each hourly routine.
const now = Date.parse('2030-05-01T12:34:56Z')
/**
 * Turns a question about one moment into a work of 1,000 moments, one minute apart. They span 16
 * hours and 39 minutes, so the hourly schedule is asked both before and after its minute 5 in many
 * different hours.
 */
const eachTime = (ask: (ms: number) => unknown) => () => {
  for (let minute = 0; minute < 1000; minute++) ask(now + minute * 60_000)
}
const [due, conversion] = await medianTimes(
  41,
  eachTime((ms) =>
    latestDueOccurrence({ frequency: 'hourly', minute: 5 }, newYork, new Date(0), new Date(ms)),
  ),
  eachTime((ms) => Temporal.Instant.fromEpochMilliseconds(ms).toZonedDateTimeISO(newYork).offset),
)
report(
  '1,000 latest due times of an hourly routine, against one zone conversion each',
  due,
  conversion,
  3,
)

/**
 * Reads the document anew in each pass, because a patch names the revision that it builds on and
 * the previous pass has changed it. The patch carries the whole text with the new line at its end,
 * not the line alone.
 */
async function addLine(documentId: string) {
  const { revision, markdown } = await memory.read(documentId)
  const line = `${markdown}\nAnother line.\n`
  await memory.patch({ documentId, expectedRevision: revision, markdown: line })
}
