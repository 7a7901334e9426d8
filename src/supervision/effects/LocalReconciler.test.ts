/*
 * Runs the reconciler against a real memory and routine store with a test clock. A helper lets a
 * run append to documents and then fail, and each test reconciles that run and looks at the texts
 * and the work record. Together they cover taking back, keeping, leaving alone and postponing
 * changes. Several of them compare work revisions to show that a repeated call writes nothing.
 */
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTidy } from '../../../test/support/nightlyTidy.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { RoutineId } from '../../shared/records/routines.ts'

/**
 * Each document starts as a heading with its own path, so a text that was taken back can be
 * compared exactly.
 */
async function openTidy(paths: string[], routineId?: RoutineId) {
  const opened = await openMemory(Object.fromEntries(paths.map((path) => [path, `# ${path}\n`])))
  const { store } = await openRoutineStore()
  const { memory } = opened
  const tidy = makeTidy(memory, store, new TestClock(), routineId)
  /** A run that has changed all these documents, and has failed after that. */
  const failAfterChanges = async () => {
    // Mutations are kept in the order of the paths, which lets the tests pick one by index.
    const mutations: MemoryMutation[] = []
    await tidy.run(async () => {
      for (const path of paths) {
        const { id, revision } = await memory.readByPath(path)
        mutations.push(await memory.append(id, 'Tidied.', revision))
      }
    })
    return { failed: await tidy.fail(), mutations }
  }
  return { ...opened, ...tidy, store, failAfterChanges }
}

// Twenty documents take part and the one at index 7 is edited, so nineteen are taken back.
test('what a failed run has changed is taken back, except where the user has edited since', async () => {
  const paths = Array.from({ length: 20 }, (_, index) => `Notes/${index}.md`)
  const { failAfterChanges, reconcile, workOf, read, write, takenBack, store } =
    await openTidy(paths)
  const { failed, mutations } = await failAfterChanges()
  await write('Notes/7.md', 'My own words.')
  // One call works only for a limited time and answers deferred while changes remain, hence the
  // loop.
  while ((await reconcile(failed)).status === 'deferred') {}

  const texts = await Promise.all(paths.map(read))
  expect(texts).toEqual(
    paths.map((path) => (path === 'Notes/7.md' ? 'My own words.' : `# ${path}\n`)),
  )
  const work = await workOf()
  expect(work).toMatchObject({
    state: 'waiting',
    effectSummary: { count: 20, unsettled: 0, undoable: 0 },
    checkpoint: { rollbackReceiptCount: 19 },
  })
  // Memory health may make these repairs again.
  expect(takenBack).toEqual(
    mutations.map(({ mutationId }) => mutationId).filter((_, index) => index !== 7),
  )
  // Settled effects are answered before a lease is taken, so the revision stays the same.
  expect(await reconcile(failed)).toMatchObject({ status: 'safe' })
  expect((await workOf()).revision).toBe(work.revision)
  // However many calls the loop needed, only one local attempt is charged, because that happens
  // when the effects are settled.
  expect(await store.readSupervision('episode', `${work.id}:0`)).toMatchObject({
    state: 'recovering',
    localAttempts: 1,
  })
})

test('what a finished step tells of stays, and can still be undone', async () => {
  const { failAfterChanges, fail, reconcile, workOf, read, repairs } = await openTidy([
    'Notes/repaired.md',
    'Notes/cut off.md',
  ])
  const { mutations } = await failAfterChanges()
  // The repair names only the first mutation. That change stays and remains undoable, while the
  // second, which no receipt mentions, is taken back.
  const repair = { status: 'succeeded', postconditionPassed: true, mutations: [mutations[0]] }
  repairs.set('repair-1', repair as RepairReceipt)
  const receipt = makeStepReceipt('maintenance-checkpoint', { repairReceiptIds: ['repair-1'] })
  const failed = await fail({ stepReceipts: [receipt] })
  expect(await reconcile(failed)).toMatchObject({ status: 'safe', disposition: 'rolled-back' })
  expect(await read('Notes/repaired.md')).toContain('Tidied.')
  expect(await read('Notes/cut off.md')).toBe('# Notes/cut off.md\n')
  expect((await workOf()).effectSummary).toEqual({ count: 2, unsettled: 0, undoable: 1 })
})

// Both changes are kept by this routine. The edited one makes the disposition superseded and
// leaves one of the two verified and undoable.
test('what goes on from saved results keeps them, and knows which the user has changed', async () => {
  const paths = ['Notes/kept.md', 'Notes/edited.md']
  const { failAfterChanges, reconcile, workOf, read, write } = await openTidy(
    paths,
    'working-picture',
  )
  const { failed } = await failAfterChanges()
  await write('Notes/edited.md', 'Edited.')
  expect(await reconcile(failed)).toMatchObject({ status: 'safe', disposition: 'superseded' })
  expect(await read('Notes/kept.md')).toContain('Tidied.')
  expect(await workOf()).toMatchObject({
    effectSummary: { count: 2, unsettled: 0, undoable: 1 },
    checkpoint: { verifiedEffectCount: 1 },
  })
})

test('a run that goes on, changed nothing or may not be touched now keeps its work as it is', async () => {
  const { run, failAfterChanges, fail, reconcile, workOf, permission } = await openTidy(['a.md'])
  const running = await run(async () => {})
  const { revision } = await workOf()
  // A run that is still active is deferred before its work is even read.
  expect(await reconcile(running)).toMatchObject({ status: 'deferred' })
  expect(await reconcile(await fail())).toMatchObject({ status: 'safe' })
  expect((await workOf()).revision).toBe(revision)

  const another = await failAfterChanges()
  const changed = await workOf()
  // Permission is asked before the lease is taken. The whole work record must therefore stay
  // equal, not just its revision.
  permission.isPermitted = false
  expect(await reconcile(another.failed)).toMatchObject({ status: 'deferred' })
  expect(await workOf()).toEqual(changed)
})

test('a change whose history is lost is told, and looked at again later', async () => {
  const { failAfterChanges, reconcile, workOf, root, clock, read } = await openTidy([
    'Notes/a.md',
    'Notes/b.md',
  ])
  const { failed, mutations } = await failAfterChanges()
  const history = join(root, '.tav/history/mutations')
  const record = join(history, `${mutations[0]!.mutationId}.json`)
  // Moving the record away makes the first change impossible to judge, yet the second must still
  // be taken back.
  await rename(record, `${record}.lost`)
  expect(await reconcile(failed)).toMatchObject({ status: 'uncertain' })
  expect(await read('Notes/b.md')).toBe('# Notes/b.md\n')
  const { revision } = await workOf()
  // The failure was stored under the same key and is still postponed, so the answer is repeated
  // without another write.
  expect(await reconcile(failed)).toMatchObject({ status: 'uncertain' })
  expect((await workOf()).revision).toBe(revision)

  await rename(`${record}.lost`, record)
  // Twenty minutes take the clock past the postponement, and with the record back in place the
  // same call can finish.
  clock.sleep(20 * 60_000)
  expect(await reconcile(failed)).toMatchObject({ status: 'safe' })
  expect(await read('Notes/a.md')).toBe('# Notes/a.md\n')
})
