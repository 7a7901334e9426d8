/*
 * Checks that a run which was under way when a backup was made can be finished after restoring it:
 * over a later cancellation, in another home and past an unreadable store. Each test gets its
 * backup from `backUpBegunRun`, restores it into a new folder and calls `finish`, which writes the
 * run's next steps straight into the store.
 */
import { execFileSync } from 'node:child_process'
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { identity, makeHome } from './support/makeHome.ts'
import { makeOccurrence } from './support/routineRuns.ts'
import { startWorkspaceShell } from './support/startWorkspaceShell.ts'
import { makeWork } from './support/supervisedWork.ts'

// Throws if the build script fails, so no test runs against a missing or half-made build.
beforeAll(() => void execFileSync(process.execPath, ['scripts/build.js']))

type Shell = Awaited<ReturnType<typeof startWorkspaceShell>>

const storeOf = ({ shell }: Shell) => shell.workspace.require('routines').client.store
const occurrenceId = 'run-1'

/** A workspace with a run that has begun, and a backup of it. */
async function backUpBegunRun(home: string) {
  const application = await startWorkspaceShell(home)
  const { request } = application
  const path = join(home, 'Work')
  const { workspaceId } = await request('workspace.create', { path, personalization: identity })
  const store = storeOf(application)
  // Its first look ends all runs that were cut off, as this one seems to be.
  const goOn = await application.shell.workspace.require('routines').scheduler.hold()
  // The first turn is number 0, and the work's checkpoint below names the same turn. After the
  // restore `finish` expects turn 1.
  const dispatch = { queuedAt: '2030-05-01T08:00:00.000Z', startedAt: null, turn: 0 }
  const run = makeOccurrence({
    occurrenceId,
    workspaceId,
    routineIds: ['task-capture'],
    dispatch,
    state: 'running',
  })
  const checkpoint = { occurrenceId, dispatchTurn: 0, executionToken: 'turn-0' }
  const work = makeWork({
    workspaceId,
    checkpoint,
    generation: 0,
    stage: 'analysis',
    state: 'active',
    expectedRevisions: { memoryJournal: '1' },
  })
  // The run has to be in the store before the backup is asked for, and the scheduler stays held
  // until the backup is done. Otherwise the scheduler could end the run first, and the backup
  // would not hold it as running.
  await store.admitWork(run, [work])
  const backup = join(home, 'Backup')
  await request('backup.create', { operationId: 'backup', destination: backup })
  goOn()
  return { application, store, run, workspaceId, backup }
}

/** Lets the restored run take its next turn, and completes its work. */
async function finish(application: Shell, workspaceId: string) {
  const store = storeOf(application)
  const run = await store.occurrence(occurrenceId)
  // Restoring turns the running run back into a queued one and moves it from turn 0 to turn 1, so
  // it is not taken for one still being carried out.
  expect(run).toMatchObject({ state: 'queued', dispatch: { turn: 1 } })
  const [waiting] = await store.workForOccurrence(workspaceId, occurrenceId)
  // The work went into the backup as active and comes back as pending, with the same generation as
  // its run.
  expect(waiting).toMatchObject({ state: 'pending', generation: run?.generation })
  // The checkpoint has to move to the new turn along with the run; the old one still names turn 0.
  const checkpoint = { ...waiting!.checkpoint, dispatchTurn: 1, executionToken: 'turn-1' }
  await store.admitWork({ ...run!, state: 'running' }, [{ ...waiting!, checkpoint }])

  // Read again after admission, since the commit below must name the revision that the store holds
  // now.
  const [work] = await store.workForOccurrence(workspaceId, occurrenceId)
  const settledAt = new Date().toISOString()
  const revision = work!.revision + 1
  const complete = { ...work!, state: 'complete' as const, settledAt, revision }
  // The commit holds only if the stored revision is still the one just read. Work at revision 3,
  // for example, is written as 4 on the condition that the store still has 3.
  const expectedRevisions = { [`work:${work!.id}`]: work!.revision }
  expect(await store.commitSupervision({ work: complete, expectedRevisions })).toBe(true)
  await store.recordOccurrence({ ...run!, state: 'completed', completedAt: settledAt })
  expect(await store.latestResults()).toMatchObject([{ occurrenceId, state: 'completed' }])
}

/**
 * The paths are relative to the given folder, so the lists of two workspaces can be compared.
 * Matching '.sqlite' anywhere also catches side files such as '.sqlite-wal'.
 */
const databasesIn = async (workspace: string) =>
  (await readdir(workspace, { recursive: true })).filter((path) => path.includes('.sqlite'))

test('a run that was cancelled after the backup goes on in the restored workspace', async () => {
  const home = await makeHome()
  const { application, store, run, workspaceId, backup } = await backUpBegunRun(home)
  // Only the live store learns of the cancellation; the backup still has the run as running. That
  // `finish` finds it queued shows that the backup's state replaces the later one.
  await store.recordOccurrence({ ...run, state: 'cancelled', completedAt: run.scheduledFor })
  const destination = join(home, 'Restored')
  // Listed before the restore and compared after it: the restored folder must have the same
  // database files, with none added for carrying the routines.
  const before = await databasesIn(join(home, 'Work'))
  await application.request('backup.restore', { operationId: 'r', source: backup, destination })
  expect(await application.request('workspace.current', {})).toMatchObject({ path: destination })
  expect(await databasesIn(destination)).toEqual(before)
  await finish(application, workspaceId)
})

test('the routines of a backup go on on another computer', async () => {
  const { application, workspaceId, backup } = await backUpBegunRun(await makeHome())
  await application.quit()
  // The second home shares nothing with the first but the backup, which is read from the first
  // home's folder.
  const home = await makeHome()
  const fresh = await startWorkspaceShell(home)
  const destination = join(home, 'Restored')
  await fresh.request('backup.restore', { operationId: 'r', source: backup, destination })
  await fresh.request('workspace.open', { path: destination, workspaceId })
  await finish(fresh, workspaceId)
})

test('with a routine store that can not be read, a backup still brings everything back', async () => {
  const home = await makeHome()
  const { application, workspaceId, backup } = await backUpBegunRun(home)
  await application.quit()
  const files = await readdir(home, { recursive: true })
  // `endsWith` passes over side files such as '.sqlite-wal', so the database itself is the one
  // emptied. The application has quit by then and no longer has it open.
  const database = files.find((path) => path.endsWith('.sqlite') && path.includes('routine'))!
  await writeFile(join(home, database), '')

  const again = await startWorkspaceShell(home)
  const path = join(home, 'Work')
  await again.request('workspace.open', { path, workspaceId })
  const { gates } = again.shell.workspace.require('routines')
  // Proves that the store is really out of use before the restore. Without this check the test
  // could pass although nothing had been broken.
  expect(await gates.execution.ensure()).toBe(false)
  const destination = join(home, 'Restored')
  await again.request('backup.restore', { operationId: 'r', source: backup, destination })
  expect(await again.request('workspace.current', {})).toMatchObject({ path: destination })
  await finish(again, workspaceId)
})
