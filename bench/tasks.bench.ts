/*
 * Measures the task lists, the suggestions and the scan of an old checklist, each against a
 * smaller or plainer work. Every measurement builds its own workspaces on disk through one helper,
 * which wires the repositories and services as one set. They run in sequence, because each loads
 * the disk that the others are timed on. A fixed clock keeps the meaning of today the same
 * throughout.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readAnswer } from '../src/shared/contract/readAnswer.ts'
import { inParallel } from '../src/shared/inParallel.ts'
import { writeJsonAtomically } from '../src/shared/node/storage/writeFileAtomically.ts'
import { defaultCommunicationStyle } from '../src/shared/records/defaultCommunicationStyle.ts'
import { todayObligationsSchema, weekObligationsSchema } from '../src/shared/records/tasks.ts'
import { TaskDocumentRepository } from '../src/tasks/documents/TaskDocumentRepository.ts'
import { TaskDays } from '../src/tasks/lists/TaskDays.ts'
import { LegacyTaskScan } from '../src/tasks/suggestions/LegacyTaskScan.ts'
import { TaskCandidateStore } from '../src/tasks/suggestions/TaskCandidateStore.ts'
import { TaskSuggestions } from '../src/tasks/suggestions/TaskSuggestions.ts'
import { newTask, TaskService } from '../src/tasks/TaskService.ts'
import { WorkspaceWriteCoordinator } from '../src/workspace/coordination/WorkspaceWriteCoordinator.ts'
import { createWorkspace } from '../src/workspace/createWorkspace.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { makeCandidate } from '../test/support/makeTasks.ts'
import { medianTimes, report } from './report.ts'
import { writeTask } from './writeTask.ts'

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
process.on('exit', () => rmSync(folder, { recursive: true }))
const now = new Date('2030-05-01T08:00:00Z')
/**
 * Gives the same moment at each call. It is 10:00 on 1 May in Berlin, the time zone of the
 * workspaces, so the day there and in UTC agree however long the benchmark runs.
 */
const clock = { now: () => now }

await measureTenYears()
await measureSuggestions()
await measureChecklist()

/**
 * Makes a workspace with the given number of tasks and opens it. The name becomes its folder, so
 * each call needs its own. The returned objects share one repository and one candidate store, so a
 * change through one of them reaches what the others read.
 */
async function openTasks(name: string, taskCount = 0) {
  const root = join(folder, name)
  await createWorkspace(root, {
    executiveName: 'Ada',
    tavrinName: 'Tavrin',
    timezone: 'Europe/Berlin',
    communication: { ...defaultCommunicationStyle },
    storageClassification: 'local',
  })
  const notes = join(root, 'vault/Notes/Obligations')
  mkdirSync(notes, { recursive: true })
  // The task files are written straight to disk before the repository opens, so it meets them as
  // an existing workspace and the 20,000 notes do not pass through its own writes.
  for (let index = 0; index < taskCount; index++) writeTask(notes, index, now)
  const memory = new MemoryRepository({
    writes: new WorkspaceWriteCoordinator(30_000, join(folder, 'turns')),
  })
  await memory.open(root)
  const documents = new TaskDocumentRepository(memory)
  const candidates = new TaskCandidateStore(root)
  const days = new TaskDays({ timezone: 'Europe/Berlin', clock })
  const tasks = new TaskService({ workspace: root, documents, candidates, days })
  const suggestions = new TaskSuggestions({ documents, candidates, days, tasks })
  return { root, memory, documents, candidates, tasks, suggestions }
}

async function measureTenYears() {
  const week = await openTasks('Week', 100)
  const years = await openTasks('Years', 20_000)
  // Asks both workspaces once without timing, so that the cost of a first read is not counted in
  // the medians.
  await Promise.all([years.tasks.today(), week.tasks.today()])
  // Each work takes the workspace as its argument, so the very same code runs on the large and the
  // small one. Where an answer is checked against its schema, that check is part of the time.
  const works: Record<string, (opened: typeof week) => Promise<unknown>> = {
    'Today, as the window gets it': async ({ tasks }) =>
      readAnswer(todayObligationsSchema, await tasks.today()),
    'The week, as the window gets it': async ({ tasks }) =>
      readAnswer(weekObligationsSchema, await tasks.week()),
    'A page of the ledger': ({ tasks }) => tasks.ledger({ text: 'reports' }),
    'A search by chat': ({ tasks }) => tasks.searchForConversation('call reports', 'full'),
    'The tasks of 50 mails': ({ tasks }) =>
      tasks.emailTaskLinks(
        Array.from({ length: 50 }, (_, index) => `thread-${index}`),
        'full',
      ),
  }
  for (const [name, work] of Object.entries(works)) {
    const [late, early] = await medianTimes(
      15,
      () => work(years),
      () => work(week),
    )
    // Nobody notices less than 10 ms more.
    const aim = 1 + 10 / early
    report(`${name}, after ten years against the first week`, late, early, aim)
  }
}

async function measureSuggestions() {
  // Has the same 200 tasks as the other workspace, so that the suggestions are the one difference
  // between the two times.
  const without = await openTasks('None', 200)
  const opened = await openTasks('Suggestions', 200)
  const { candidates, suggestions, documents, tasks } = opened
  // The numbers in the titles start at `from`, which lets callers make batches whose titles do not
  // overlap.
  const make = (from: number, count: number) =>
    Array.from({ length: count }, (_, index) => makeCandidate(`Suggestion ${from + index}`))
  await inParallel(make(0, 200), (candidate) => candidates.put(candidate))
  // Until the files count as settled.
  await new Promise((resolve) => setTimeout(resolve, 2100))
  await tasks.today()
  const [today, plain] = await medianTimes(
    15,
    () => tasks.today(),
    () => without.tasks.today(),
  )
  report('Today with 200 suggestions, against none', today, plain, 2)

  let round = 0
  const [accept, create] = await medianTimes(
    5,
    async () => {
      // The candidates are read anew in each pass, since the pass before has resolved its 30. This
      // read is part of the time for accepting.
      const chosen = (await candidates.all()).slice(0, 30)
      await suggestions.resolveCandidates(
        chosen.map(({ candidateId }) => candidateId),
        'accept',
      )
    },
    async () => {
      // Raised before use, so the first pass makes titles from 1000 to 1029 and the second from
      // 2000 to 2029. None of them meets the suggestions 0 to 199 or the notes of another pass.
      round += 1
      // The order of the spreads matters: the fields of the draft replace those of the new task,
      // and `origin` comes last so that neither can change it.
      await documents.createBatch(
        make(1000 * round, 30).map(({ candidateId, draft }) => ({
          ...newTask(candidateId, now.toISOString()),
          ...draft,
          origin: 'extracted',
        })),
      )
    },
  )
  report('30 of 200 suggestions accepted, against 30 new notes', accept, create, 2)
}

async function measureChecklist() {
  let round = 0
  const lines = Array.from({ length: 100 }, (_, index) => `- [ ] Line ${index}`).join('\n')
  const checklists: Awaited<ReturnType<typeof openTasks>>[] = []
  // A scan changes its workspace, so each timed pass gets a fresh one, prepared here outside the
  // timing. This number has to cover the passes asked of `medianTimes` below.
  for (let index = 0; index < 5; index++) {
    const opened = await openTasks(`Checklist ${index}`)
    await opened.memory.create({
      kind: 'note',
      title: 'Old',
      path: 'Notes/Commitments.md',
      markdown: lines,
    })
    checklists.push(opened)
  }
  const [scan, write] = await medianTimes(
    5,
    async () => {
      // The counter picks the next unused workspace, from 0 to 4. A sixth scan would find none
      // there and fail on taking it apart.
      const { root: workspace, memory, suggestions } = checklists[round++]!
      const { signal } = new AbortController()
      await new LegacyTaskScan({ workspace, memory, suggestions, clock, signal }).scanOnce()
    },
    async () => {
      // The floor writes one JSON file for each of the 100 lines, without reading a checklist or
      // asking whether a suggestion exists already.
      const files = Array.from({ length: 100 }, (_, index) => makeCandidate(`Line ${index}`))
      await inParallel(files, (candidate) =>
        writeJsonAtomically(
          join(folder, `Plain ${round}`, `${candidate.candidateId}.json`),
          candidate,
        ),
      )
    },
  )
  report('An old checklist of 100 lines, against writing these files', scan, write, 2)
}
