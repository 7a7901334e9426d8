/*
 * Runs memory changes through a work registry against a real store, and checks that the store's
 * effect records agree with the documents. The shared helper opens both, delays the store's
 * answers and wraps each turn in an execution scope with a mutation journal. The tests cover a
 * night spread over two turns, writes that run side by side, changes that come after a turn has
 * ended, and a store that fails at each point of a change.
 */
import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { beginDispatchTurn, requeueDispatch } from '../../shared/routines/dispatchTurns.ts'
import { withEarlierReceipts } from '../../shared/routines/stepReceipts.ts'
import { RoutineWorkRegistry } from './RoutineWorkRegistry.ts'

const clock = new TestClock()

/** A nightly tidy over real documents and the real store. */
async function openTidy(documents: Record<string, string>) {
  const { memory, read } = await openMemory(documents)
  const { store } = await openRoutineStore()
  /** Answers as late as a process would: others may ask in between. */
  const distant = new Proxy(store, {
    get:
      (target, name: keyof typeof store) =>
      async (...args: never[]) => {
        // Yielding to the event loop before the call lets other pending work slip in between,
        // which an immediate answer would hide.
        await eventLoopTurn()
        return (target[name] as (...args: never[]) => Promise<unknown>)(...args)
      },
  })
  // Only the registry goes through the delayed store; the helpers below read the real one
  // directly.
  const registry = new RoutineWorkRegistry({ store: distant, clock, buildVersion: '1:a' })
  const run = makeOccurrence({ routineIds: ['memory-tidy-daily'] })

  const repair = async (path: string) => {
    // Reading the revision anew for each repair lets one document be repaired several times in a
    // row without a stale expected revision.
    const { id, revision, markdown } = await memory.readByPath(path)
    return memory.patch({
      documentId: id,
      expectedRevision: revision,
      markdown: `${markdown} Repaired.`,
    })
  }
  // The order matters: the run is admitted inside the scope before its journal is made, and the
  // patches run under that journal. The running occurrence is returned so that a test can start
  // the next turn from it.
  const takeTurn = (queued: RoutineOccurrence, work: (run: RoutineOccurrence) => Promise<void>) => {
    const running = beginDispatchTurn({ ...queued, state: 'running' }, clock.now())
    return registry.withExecutionScope(async () => {
      await registry.admit(running)
      const journal = registry.journal(running, 'memory-tidy-daily', 'maintenance-checkpoint')
      await memory.withMutationJournal(journal, () => work(running))
      return running
    })
  }
  const workOfRun = async () =>
    (await store.workForOccurrence(run.workspaceId, run.occurrenceId))[0]!
  const effects = async () => {
    const { id: workId, generation, revision } = await workOfRun()
    // The page is asked for by the work's current generation and revision, so the work is read
    // again each time.
    const { records } = await store.effectPage({ workId, generation, revision })
    return records.map(({ effect }) => [effect.afterPath, effect.phase, effect.stepId])
  }
  return { store, registry, run, read, repair, takeTurn, workOfRun, effects }
}

test('each change of a night is announced and confirmed, and what failed leaves the others proved', async () => {
  const { store, registry, run, repair, takeTurn, workOfRun, effects } = await openTidy({
    'Notes/a.md': 'One.',
    'Notes/b.md': 'Two.',
  })
  const step = 'maintenance-checkpoint'
  let first = makeStepReceipt(step)
  // The first turn repairs one document, reports one target as failed and goes back to the queue.
  const queued = await takeTurn(run, async (running) => {
    const { mutationId } = await repair('Notes/a.md')
    first = makeStepReceipt(step, {
      outcome: 'partial',
      issueCode: 'repair-failed',
      repairReceiptIds: [mutationId],
      completedTargetIds: ['finding-a'],
      failedTargetIds: ['finding-b'],
    })
    const next = { ...running, state: 'queued' as const, stepReceipts: [first] }
    await store.recordOccurrence(requeueDispatch(next, clock.now()))
    // The attempt is recorded while the scope is still open, because recording asserts that the
    // scope is current.
    await registry.recordAttempt(next)
  })
  // A queued run leaves its work pending, and the repair receipt in the step is what pins its
  // retention.
  expect(await workOfRun()).toMatchObject({
    state: 'pending',
    retentionPinned: true,
    effectSummary: { count: 1, unsettled: 1, undoable: 1 },
  })

  await takeTurn({ ...queued, stepReceipts: [first] }, async (running) => {
    // Archiving splits the partial receipt: the proof read back is completed and names only
    // finding-a, so the failed finding-b doesn't spoil it.
    const priorProof = await registry.archiveCheckpoint(running, first)
    expect(priorProof).toMatchObject({ pages: 1 })
    const { receipt } = await store.readReceiptProof(priorProof!.id)
    expect(receipt).toMatchObject({ outcome: 'completed', completedTargetIds: ['finding-a'] })
    const { mutationId } = await repair('Notes/b.md')
    // The second receipt carries the proof of the first, which links the repairs of both turns.
    const second = makeStepReceipt(step, { priorProof, repairReceiptIds: [mutationId] })
    // The turn fails in a later step; its earlier ones keep what they have done.
    const stepReceipts = withEarlierReceipts(
      [second],
      [makeStepReceipt('run', { outcome: 'failed' })],
    )
    const ended = { ...running, state: 'failed' as const, completedAt: clock.now().toISOString() }
    await store.recordOccurrence({ ...ended, stepReceipts })
    await registry.recordAttempt({ ...ended, stepReceipts })
  })
  // The run has failed rather than been queued, so its work waits instead of being pending. Both
  // changes still count as committed.
  expect(await workOfRun()).toMatchObject({ state: 'waiting' })
  expect(await effects()).toEqual([
    ['Notes/a.md', 'committed', step],
    ['Notes/b.md', 'committed', step],
  ])
})

test('a turn saves what it finds out while it changes the memory', async () => {
  const { registry, run, repair, takeTurn } = await openTidy({ 'Notes/a.md': 'One.' })
  await takeTurn(run, async (running) => {
    // Stage results are written for the same work that the patches are journalled under, so both
    // compete for its record.
    const { stages } = registry.journal(running)
    let isTidying = true
    const tidy = async () => {
      for (let change = 0; change < 5; change++) await repair('Notes/a.md')
      isTidying = false
    }
    const think = async () => {
      // The loop goes on until the fifth repair is done, which keeps stage writes overlapping with
      // the changes.
      while (isTidying) {
        await stages.write('a'.repeat(64), 'judged')
        await eventLoopTurn()
      }
    }
    await Promise.all([tidy(), think()])
  })
})

test('a turn that is over changes no document any more, however it ended', async () => {
  const { run, read, repair, takeTurn, store, effects } = await openTidy({ 'Notes/a.md': 'One.' })
  let late: Promise<unknown> = Promise.resolve()
  const turn = await takeTurn(run, async () => {
    // The change starts inside the turn but sleeps 50 ms, while the turn's own work returns at
    // once. By the time it patches, the scope has closed.
    late = Promise.resolve().then(async () => {
      await new Promise((resolve) => setTimeout(resolve, 50))
      return repair('Notes/a.md')
    })
    // This handler keeps Node from reporting an unhandled rejection before the expectation below
    // is attached; the original promise still rejects for it.
    late.catch(() => {})
  })
  await expect(late).rejects.toMatchObject({ code: 'cancelled' })

  const { workspaceId, occurrenceId, dispatch } = turn
  await takeTurn(turn, async (running) => {
    // Here the turn is interrupted in the store while its scope is still open, so the refusal must
    // come from the stored state and not from the scope's end.
    await store.interruptDispatch({
      workspaceId,
      occurrenceId,
      generation: 0,
      turn: running.dispatch!.turn,
      stoppedAt: clock.now().toISOString(),
      fenceToken: crypto.randomUUID(),
      reason: 'timeout',
    })
    await expect(repair('Notes/a.md')).rejects.toThrow('Routine write admission has stopped.')
  })
  expect(await read('Notes/a.md')).toBe('One.')
  expect(await effects()).toEqual([])
  expect(dispatch?.turn).toBe(1)
})

test('wherever the store dies during a change, the change is written down or was not made', async () => {
  const paths = Array.from({ length: 12 }, (_, index) => `Notes/${index}.md`)
  const { memory, read } = await openMemory(Object.fromEntries(paths.map((path) => [path, 'One.'])))
  const { store } = await openRoutineStore()
  const outcomes: string[] = []
  // Each round uses a fresh document and run, and its index is the number of store answers that
  // arrive before the failure: 0 in the first round, 11 in the last.
  for (const [answers, path] of paths.entries()) {
    // Infinity stays Infinity when decremented, so the store works normally until a limit is set.
    let left = Number.POSITIVE_INFINITY
    const dying = new Proxy(store, {
      get:
        (target, name: keyof typeof store) =>
        async (...args: never[]) => {
          if (left < 0) throw new Error('The store is gone.')
          const answer = await (target[name] as (...args: never[]) => Promise<unknown>)(...args)
          // The call that uses up the count still reaches the store, but its answer is lost. With
          // 2 left, two calls answer, the third is carried out and then throws, and later ones
          // fail before they reach the store.
          if (left-- <= 0) throw new Error('The answer is lost.')
          return answer
        },
    })
    const registry = new RoutineWorkRegistry({ store: dying, clock, buildVersion: '1:a' })
    const run = makeOccurrence({
      occurrenceId: `run-${answers}`,
      routineIds: ['memory-tidy-daily'],
      state: 'running',
    })
    const { id: documentId, revision } = await memory.readByPath(path)
    const change = { documentId, expectedRevision: revision, markdown: 'Two.' }
    const isTold = await registry.withExecutionScope(async () => {
      await registry.admit(run)
      // The countdown starts after admission, so only the calls made for the change itself are cut
      // off.
      left = answers
      return memory
        .withMutationJournal(registry.journal(run), () => memory.patch(change))
        .then(
          () => true,
          () => false,
        )
    })
    // The checks read the real store, which still answers after its proxy has died.
    const [work] = await store.workForOccurrence(run.workspaceId, run.occurrenceId)
    const { id: workId, generation, revision: workRevision } = work!
    const page = await store.effectPage({ workId, generation, revision: workRevision })
    const document = (await read(path)) === 'One.' ? 'as before' : 'changed'
    outcomes.push(`${document}, ${page.records[0]?.effect.phase ?? 'unknown'}, ${isTold}`)
  }
  // A Set keeps the order of first appearance, so this also proves that outcomes advance as more
  // answers arrive. A changed document with an unknown effect is missing from the list, and that
  // is the rule under test.
  expect([...new Set(outcomes)]).toEqual([
    'as before, unknown, false',
    'as before, prepared, false',
    'changed, prepared, false',
    'changed, committed, false',
    'changed, committed, true',
  ])
})
