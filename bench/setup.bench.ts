/*
 * Measures two parts of the set-up against the least work they could do. The first puts a journey
 * coordinator over a real routine store with stubbed ports and times its state against reading the
 * occurrences it enqueued. The second lets the source queue bring in 4,000 made-up conversations
 * and compares that with writing the same files directly. They run one after the other, sharing
 * just the temporary folder, so neither disturbs the other's times.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenStore } from '../src/routine-store-worker/OpenStore.ts'
import { SetupJourneyCoordinator } from '../src/setup/SetupJourneyCoordinator.ts'
import type { SetupNeeds } from '../src/setup/SetupNeeds.ts'
import { SetupStateStore } from '../src/setup/SetupStateStore.ts'
import { SetupSourceQueue } from '../src/setup/sources/SetupSourceQueue.ts'
import type { SourceNeeds } from '../src/setup/sources/SourcePorts.ts'
import { writeJsonAtomically } from '../src/shared/node/storage/writeFileAtomically.ts'
import { makeOccurrence } from '../test/support/routineRuns.ts'
import { medianTimes, report, timeOf } from './report.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))

await measureLook()
await measureHistory()

/** The set-up looks at itself each time that one of its runs tells how far it has come. */
async function measureLook() {
  const open = new OpenStore(join(folder, 'routines.sqlite'))
  const { operations } = open
  // Fills the store with 500 finished occurrences that do not belong to the set-up. If a look had
  // to go through this history, its time would rise above the floor, which reads the set-up's own
  // runs by id.
  for (let count = 0; count < 500; count++)
    operations.recordOccurrence(
      makeOccurrence({
        occurrenceId: `old-${count}`,
        state: 'completed',
        message: 'x'.repeat(900),
      }),
    )
  const runs: string[] = []
  // Stands in for the scheduler: a run is recorded and its id kept, but nothing executes it. The
  // id uses the length before the push, so the runs are setup-0, setup-1 and so on, and the floor
  // below can read exactly these.
  const scheduler: Partial<ReturnType<SetupNeeds['scheduler']>> = {
    async enqueue({ routineId, setup, targetIds }) {
      const occurrenceId = `setup-${runs.length}`
      runs.push(occurrenceId)
      const routineIds = [routineId]
      const run = makeOccurrence({ occurrenceId, routineIds, targetIds, setup, origin: 'setup' })
      operations.recordOccurrence(run)
      return run
    },
  }
  const journey = new SetupJourneyCoordinator({
    workspaceId: 'workspace-1',
    store: new SetupStateStore(folder),
    clock: { now: () => new Date('2030-05-01T08:00:00Z') },
    timezone: () => 'UTC',
    // The cast hides that just `enqueue` exists. If the coordinator came to call another method of
    // the scheduler, this would fail at run time and not in the type check.
    scheduler: () => scheduler as ReturnType<SetupNeeds['scheduler']>,
    routines: () => ({
      occurrence: async (id) => operations.occurrence(id),
      query: async (query) => operations.query(query),
    }),
    picture: () => undefined,
    sources: {
      pause: async () => {},
      resume() {},
      isBringingIn: () => false,
      isRunning: () => false,
    },
    prepareLearning: async () => {},
    resources: async () => ({ mail: true, calendar: true, context: true, accountCount: 2 }),
    taskResults: async () => [],
    hasPendingTasks: async () => true,
    hasEvidence: async () => true,
    sourceRevision: async () => '',
    changed() {},
  })
  await journey.changeHistoryWindow(90)
  await journey.requestStartLearning()
  // The start request is handled in the background. Timing begins once the snapshot no longer
  // holds it, so that the looks do not compete with the start and `runs` is filled before the
  // floor reads it.
  while ((await journey.snapshot()).startRequest) await new Promise((done) => setTimeout(done, 5))
  const [look, reading] = await medianTimes(
    200,
    () => journey.state(),
    () => runs.map((id) => operations.occurrence(id)),
  )
  report('One look at the set-up, against reading its own runs', look, reading, 2)
  // The journey goes first, since its ports read and write through the database that is closed
  // next.
  await journey.close()
  open.database.close()
}

/** A history of 4,000 conversations, each of which is stored as a small file. */
async function measureHistory() {
  const count = 4000
  // Both sides of the comparison write through this one function, so what remains of the
  // difference is the work of the queue itself.
  const store = (id: string) => writeJsonAtomically(join(folder, `${id}.json`), 'x'.repeat(4000))
  // The cursor is the offset of the page as text. `Number(null)` is 0, so the first page begins at
  // c0. The page from 3950 finds that 4000 is not below 4000 and gives null, which ends the
  // listing after 80 pages.
  const page = (cursor: string | null) => {
    const from = Number(cursor)
    const ids = Array.from({ length: 50 }, (_, index) => ({
      externalConversationId: `c${from + index}`,
      importState: 'not-imported',
      importedConversationId: null,
    }))
    return { items: ids, nextCursor: from + 50 < count ? String(from + 50) : null }
  }
  const conversations = {
    catalog: {
      listContainers: async () => ({ items: [{ containerId: 'all', name: 'All' }] }),
      list: async (_: string, query: { cursor: string | null }) => page(query.cursor),
    },
    coordinator: {
      selectedFile: () => null,
      // Stores the first selection of a batch and answers for that one alone. Its conversation id
      // serves as the batch id too, which keeps batch ids distinct.
      async applyBatch(
        _: string,
        { selections }: { selections: { externalConversationId: string }[] },
      ) {
        const id = selections[0]!.externalConversationId
        await store(id)
        return { batchId: id, items: [{ conversationId: id, operation: 'imported' }] }
      },
    },
  }
  const queue = new SetupSourceQueue({
    workspaceId: 'workspace-1',
    workspace: folder,
    conversations: conversations as unknown as SourceNeeds['conversations'],
    library: () => undefined,
    documents: () => undefined,
    mail: () => undefined,
    memory: {} as SourceNeeds['memory'],
    isReading: () => false,
    changed() {},
    settled: async () => {},
  })
  const selection = { sourceId: 'export', containerId: 'all', selected: [], excluded: [] }
  await queue.addHistory({ ...selection, all: true })
  const bringIn = await timeOf(async () => {
    await queue.start()
    // `start` may resolve before the work is done, so the end is polled for. This can add about 5
    // ms to the whole time, which is little against 4,000 files.
    while (queue.isRunning()) await new Promise((done) => setTimeout(done, 5))
  })
  // Writes the same 4,000 names again, one after another, so the floor replaces files where the
  // queue created them.
  const floor = await timeOf(async () => {
    for (let index = 0; index < count; index++) await store(`c${index}`)
  })
  const [source] = await queue.list()
  // A queue that stopped early would look fast, so the ratio counts just when all have come in. A
  // missing source fails here as well, because undefined is not 4000.
  if (source?.completed !== count) throw new Error('Not all conversations have come in.')
  report('Bringing in 4,000 conversations, against storing them', bringIn, floor, 1.2)
}
