/*
 * Makes the requests that a routine's handler gets during a run. One map of stages stands behind
 * all requests of a `makeTurns` call and is returned as well, so a test can look into it or clear
 * it. Time comes from the clock of the test.
 */
import type {
  RoutineExecutionContext,
  RoutineHandlerRequest,
} from '../../src/routines/handlers/RoutineHandler.ts'
import { RetryAllowance } from '../../src/runtime/stages/RetryAllowance.ts'
import type { RoutineId } from '../../src/shared/records/routines.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import type { TestClock } from './TestClock.ts'

/**
 * `Partial` does not reach into nested objects, so `execution` is taken out and made partial by
 * itself.
 */
type Turn = Partial<Omit<RoutineHandlerRequest, 'execution'>> & {
  execution?: Partial<RoutineExecutionContext>
}

/** Makes the turns of a run for a routine's handler. Each has all that the turns before have saved. */
export function makeTurns(routineId: RoutineId, clock: TestClock) {
  const stages = new Map<string, string>()
  // The deadline is reckoned when the turn is made: ten minutes, or 600,000 ms, after the clock's
  // time. `execution` is merged field by field, but its own `stages` would replace the shared
  // ones.
  const makeTurn = ({ execution, ...turn }: Turn = {}): RoutineHandlerRequest => ({
    occurrenceId: 'run',
    routineId,
    setup: null,
    targetIds: [],
    historyRange: null,
    rebuild: false,
    runProfile: defaultRunProfile('anthropic'),
    signal: new AbortController().signal,
    onProgress() {},
    ...turn,
    execution: {
      deadlineAt: clock.now().getTime() + 600_000,
      now: () => clock.now(),
      retries: new RetryAllowance(),
      localOnly: false,
      sourceOperation: 'operation',
      commitGuard: { assertCurrent: async () => {} },
      stages: {
        // A key that was not written gives null, while a saved empty text stays a text.
        read: async (key: string) => stages.get(key) ?? null,
        write: async (key: string, value: string) => void stages.set(key, value),
        remove: async (key: string) => void stages.delete(key),
      },
      ...execution,
    } as RoutineExecutionContext,
  })
  return { stages, makeTurn }
}
