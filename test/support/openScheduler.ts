import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import type { ActivityState } from '../../src/platform/Desktop.ts'
import type { RoutineExecution } from '../../src/routines/RoutineExecution.ts'
import type { RoutineRecovery } from '../../src/routines/RoutineRecovery.ts'
import { RoutineScheduler } from '../../src/routines/scheduler/RoutineScheduler.ts'
import type { SchedulerNeeds } from '../../src/routines/scheduler/SchedulerNeeds.ts'
import type { RoutineStore } from '../../src/shared/node/routineStore/RoutineStoreOperations.ts'
import { expireBriefingTargets } from '../../src/shared/routines/narrowIssueTargets.ts'
import { openRoutineStore } from './openRoutineStore.ts'
import { ScriptedExecution } from './ScriptedExecution.ts'
import { TestClock } from './TestClock.ts'

interface Options {
  /** An existing database. */
  path?: string
  clock?: TestClock
  /** Called before each request to the store, which waits for the answer. */
  onRequest?(name: string, count: number): Promise<void> | undefined
  /** Makes what does the work, in place of the scripted execution. */
  execute?(given: { store: RoutineStore; clock: TestClock }): RoutineExecution
  /** Makes what recovers failures, of which there are none otherwise. */
  recover?(given: { store: RoutineStore; clock: TestClock }): RoutineRecovery
  needs?: Partial<SchedulerNeeds>
}

/** The scheduler over a real store, with a clock and the work of routines in the test's hands. */
export async function openScheduler(options: Options = {}) {
  const { path, clock = new TestClock(), onRequest, execute, recover, needs } = options
  const opened = await openRoutineStore(path)
  let requests = 0
  const store = new Proxy({} as RoutineStore, {
    get:
      (_, name: keyof RoutineStore) =>
      async (...args: never[]) => {
        requests++
        await onRequest?.(name, requests)
        return (opened.store[name] as (...args: never[]) => unknown)(...args)
      },
  })
  const execution = new ScriptedExecution(store)
  const surroundings = {
    isOnline: true,
    activity: 'idle' as ActivityState,
    timeZone: 'Europe/Berlin',
  }
  /** Places among the AI runs, and how to ask the last one for its place. */
  const places = { free: 1, onWanted: undefined as (() => void) | undefined }
  const policy = {
    version: 'policy-1',
    globalPaused: false,
    memoryMaintenance: {
      mode: 'autonomous' as const,
      paused: false,
      runOnOpen: true,
      runOnChange: true,
    },
  }
  const recovery = recover?.({ store, clock }) ?? nothingFailed(store)
  const scheduler = new RoutineScheduler({
    workspaceId: 'workspace-1',
    clock,
    timeZone: () => surroundings.timeZone,
    store,
    issues: {
      async listForRecovery(workspaceId) {
        const today = clock.now().toISOString().slice(0, 10)
        return expireBriefingTargets(await store.issues(workspaceId), today)
      },
    },
    storage: { ensure: async () => true, require: async () => {} },
    execution: execute?.({ store, clock }) ?? execution,
    recovery,
    activity: { state: async () => surroundings.activity, onResume: () => () => {} },
    network: { isOnline: () => surroundings.isOnline },
    policy: async () => structuredClone(policy),
    async admit(_, onWanted) {
      if (places.free === 0) return null
      places.free--
      places.onWanted = onWanted
      return { release: () => void places.free++ }
    },
    captureProfile: async (profile) =>
      profile ?? { providerId: 'anthropic', modelId: null, reasoningOptionId: null },
    ...needs,
  })
  clock.settled = async () => {
    let before: number
    do {
      before = requests
      await eventLoopTurn()
    } while (requests !== before)
  }
  return { ...opened, store, scheduler, clock, execution, recovery, places, surroundings, policy }
}

/** Recovery that has nothing to do, until a test gives it something. */
function nothingFailed(store: RoutineStore): RoutineRecovery {
  return {
    isResting: () => false,
    beforeDispatch: async () => null,
    checkDependency: async () => false,
    plan: async () => [],
    admitRetry: (retry) => store.recordOccurrence(retry),
    authorize: async (run) => run,
    start: async () => true,
    releaseSkippedAdmission: async () => false,
    reconcile: async () => {},
    authorizationChanged: async () => {},
    lookAgain: async () => {},
    updateDemand: async () => {},
  }
}
