/*
 * Checks what the view lists for a run and when it offers an undo. The helper leaves a run with
 * three changed notes unfinished, and each test then completes it, fails it or reconciles it
 * before looking again. Undo tokens are taken from the listed items, as a caller would do.
 */
import { expect, test } from 'vitest'
import { makeTidy } from '../../../test/support/nightlyTidy.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeStepReceipt } from '../../../test/support/routineRuns.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { RoutineActivityQuery } from '../../shared/records/routineStorage.ts'
import { RoutineChangesView } from './RoutineChangesView.ts'

const paths = ['Notes/a.md', 'Notes/b.md', 'Notes/c.md']

/**
 * The run is returned neither completed nor failed, so a test can choose its end.
 */
async function openTidied() {
  const opened = await openMemory(Object.fromEntries(paths.map((path) => [path, `# ${path}\n`])))
  const { memory } = opened
  const { store } = await openRoutineStore()
  const tidy = makeTidy(memory, store)
  const mutations: MemoryMutation[] = []
  const run = await tidy.run(async () => {
    for (const path of paths) {
      const { id, revision } = await memory.readByPath(path)
      mutations.push(await memory.append(id, 'Tidied.', revision))
    }
  })
  const view = new RoutineChangesView({
    workspaceId: run.workspaceId,
    store,
    memory,
    assertMayUndo() {},
  })
  // Asks for single changes by default, whereas the view itself defaults to batches, and shortens
  // each item to one line of title and status.
  const inspect = async (stream: RoutineActivityQuery['stream'] = 'changes') => {
    const { items, ...page } = await view.page({ occurrenceId: run.occurrenceId, stream })
    return { ...page, items, shown: items.map(({ title, status }) => `${title}: ${status}`) }
  }
  return { ...opened, ...tidy, run, mutations, view, inspect }
}

test('each change of a run that went well can be undone while it is current', async () => {
  const { run, complete, mutations, view, inspect, read, write } = await openTidied()
  const unfinished = await inspect()
  expect(unfinished.items.map(({ undo }) => undo)).toEqual([null, null, null])
  // The note changed last is listed first, so the item at index 2 is Notes/a.md.
  expect(unfinished.shown[0]).toBe('Updated Notes/c.md: Run unfinished')

  await complete(run, mutations)
  const finished = await inspect()
  expect(finished).toMatchObject({
    counts: { batches: 1, changes: 3, recovery: 0 },
    shown: [
      'Updated Notes/c.md: Current',
      'Updated Notes/b.md: Current',
      'Updated Notes/a.md: Current',
    ],
  })
  const token = finished.items[2]!.undo!
  await view.undo(token)
  expect(await read('Notes/a.md')).toBe('# Notes/a.md\n')
  await write('Notes/b.md', 'Edited.')
  // Undoing a change and editing over it look the same here: in both cases the document no longer
  // has the text the run left.
  expect((await inspect()).shown).toEqual([
    'Updated Notes/c.md: Current',
    'Updated Notes/b.md: No longer current',
    'Updated Notes/a.md: No longer current',
  ])
  const isChanged = 'This history changed. Open it again to refresh.'
  // Covers a token already used, one whose document was edited since, one with an altered last
  // character and one that is no token at all. They must fail alike, and the edited note must stay
  // as it is.
  for (const refused of [token, finished.items[1]!.undo!, `${token.slice(0, -1)}x`, 'a.b']) {
    await expect(view.undo(refused)).rejects.toThrow(isChanged)
  }
  expect(await read('Notes/b.md')).toBe('Edited.')
})

test('what a run has done can be undone although something else of it has failed', async () => {
  const { fail, reconcile, repairs, mutations, view, inspect, read } = await openTidied()
  // The repair vouches for all three mutations, so reconciling keeps them although the run is only
  // partial.
  const repair = { status: 'succeeded', postconditionPassed: true, mutations }
  repairs.set('repair-1', repair as RepairReceipt)
  const receipt = makeStepReceipt('maintenance-checkpoint', {
    outcome: 'partial',
    repairReceiptIds: ['repair-1'],
  })
  const partial = await fail({ state: 'partial', stepReceipts: [receipt] })
  // Even with its receipt, a partial run offers no undo until its effects have been reconciled.
  expect((await inspect()).items[2]).toMatchObject({ status: 'Run unfinished', undo: null })

  await reconcile(partial)
  await view.undo((await inspect()).items[2]!.undo!)
  expect(await read('Notes/a.md')).toBe('# Notes/a.md\n')
  expect((await inspect()).shown).toEqual([
    'Updated Notes/c.md: Current',
    'Updated Notes/b.md: Current',
    'Updated Notes/a.md: No longer current',
  ])
})

test('what recovery has taken back is listed by itself', async () => {
  const { fail, reconcile, inspect } = await openTidied()
  const failed = await fail()
  // Without receipts all three changes are taken back, possibly over several calls.
  while ((await reconcile(failed)).status === 'deferred') {}
  // The run has no batches, and its three changes still count after being taken back. The recovery
  // list goes from a to c, the reverse of the changes list.
  expect(await inspect('recovery')).toMatchObject({
    hasRecovery: true,
    counts: { batches: 0, changes: 3, recovery: 3 },
    shown: [
      'Updated Notes/a.md: Run unfinished',
      'Updated Notes/b.md: Run unfinished',
      'Updated Notes/c.md: Run unfinished',
    ],
  })
})
