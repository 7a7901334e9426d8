/*
 * Checks how a run gets bound to the signed-in account, with a store that can save the binding and
 * then lose its answer. Each case admits a run, prepares it inside an execution scope and compares
 * the answer with the stored work. The bound cases go on to the next turn and to a call outside
 * any scope.
 */
import { expect, test } from 'vitest'
import { openRoutineStore } from '../../../test/support/openRoutineStore.ts'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { TestClock } from '../../../test/support/TestClock.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { beginDispatchTurn } from '../../shared/routines/dispatchTurns.ts'
import { RoutineWorkRegistry } from './RoutineWorkRegistry.ts'

const clock = new TestClock()
const selection = { ...defaultRunProfile('openai'), connectionId: 'codex' }

// The clock is a test clock, so the seconds are exactly what is left of the turn: 70 are enough
// for discovery, 61 are not.
test.each([
  { name: 'the account that is signed in', seconds: 70, state: 'running' },
  {
    name: 'the same when the answer of the store is lost',
    seconds: 70,
    state: 'running',
    isLost: true,
  },
  { name: 'none when the turn is nearly over', seconds: 61, state: 'queued' },
])('a run is bound to $name', async ({ seconds, state, isLost }) => {
  const { store } = await openRoutineStore()
  const losesAnswer = new Proxy(store, {
    get: (target, name: keyof typeof store) =>
      name === 'bindRuntimeAdmission' && isLost
        ? async (binding: Parameters<typeof store.bindRuntimeAdmission>[0]) => {
            // Saving before throwing forces preparation to find its own binding in the store.
            await store.bindRuntimeAdmission(binding)
            throw new Error('The process has stopped.')
          }
        : target[name],
  })
  const registry = new RoutineWorkRegistry({ store: losesAnswer, clock, buildVersion: '1:a' })
  const run = makeOccurrence({ requestedProfile: selection, state: 'running' })
  const request = {
    occurrence: beginDispatchTurn(run, clock.now()),
    deadlineAt: clock.now().getTime() + seconds * 1000,
    signal: new AbortController().signal,
  }
  const signedIn = { ...selection, accountScope: 'ada' }
  const prepare = async () => {
    await registry.admit(request.occurrence)
    return registry.prepareRuntime(request, { bindProfile: async () => signedIn })
  }
  const prepared = await registry.withExecutionScope(prepare)
  const [work] = await store.workForOccurrence(run.workspaceId, run.occurrenceId)
  expect(prepared.state).toBe(state)
  expect(work?.expectedRevisions.runtimeAccount).toBe(state === 'running' ? 'ada' : '')
  if (state === 'queued') return

  expect(prepared.requestedProfile).toEqual(signedIn)
  // The next turn takes the same work over, which has its account now.
  const next = beginDispatchTurn(prepared, clock.now())
  await registry.withExecutionScope(() => registry.admit(next))
  // Still one work means that the next turn has adopted it instead of creating a second for the
  // bound profile.
  expect(await store.workForOccurrence(run.workspaceId, run.occurrenceId)).toHaveLength(1)
  // This call runs outside an execution scope, so there is no token and it fails before asking for
  // an account.
  await expect(
    registry.prepareRuntime(request, { bindProfile: async () => signedIn }),
  ).rejects.toThrow('requires admitted execution')
})
