import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../src/routines/handlers/RoutineHandler.ts'
import { assertProviderAccess } from '../../src/shared/node/runProviderFree.ts'
import { routineProblemForFailure } from '../../src/shared/routines/routineProblem.ts'

/** What a handler does in one turn. */
type HandlerScript = (
  request: RoutineHandlerRequest,
  handler: ScriptedHandler,
) => Promise<RoutineHandlerResult>

/** A handler for any kind of routine, which does what a test says. */
export class ScriptedHandler implements RoutineHandler {
  script: HandlerScript = complete
  readonly requests: RoutineHandlerRequest[] = []
  /** Lets work that hangs answer after all. */
  answer = () => {}

  run(request: RoutineHandlerRequest) {
    this.requests.push(request)
    return this.script(request, this)
  }
}

export const complete: HandlerScript = async () => makeResult()

export function failFor(...failedTargetIds: string[]): HandlerScript {
  return async ({ routineId, targetIds }) =>
    makeResult({
      outcome: 'partial',
      failedTargetIds,
      completedTargetIds: targetIds.filter((id) => !failedTargetIds.includes(id)),
      problem: routineProblemForFailure(routineId, 'timeout', true),
    })
}

export const block: HandlerScript = async ({ routineId }) =>
  makeResult({ outcome: 'blocked', problem: routineProblemForFailure(routineId, 'policy-blocked') })

/** Completes in the turn after so many. */
export function yieldTurns(count: number): HandlerScript {
  return async ({ continuation }) => {
    const { batch = 0 } = continuation ?? {}
    if (batch === count) return makeResult({ summary: `Done after ${batch} turns.` })
    return makeResult({
      outcome: 'yielded',
      summary: `Turn ${batch + 1} is saved.`,
      continuation: { targetIds: [], counts: { read: batch + 1 }, batch: batch + 1 },
    })
  }
}

/** Nobody may yield with something that has failed. */
export const yieldWithProblem: HandlerScript = async (request, handler) => ({
  ...(await yieldTurns(1)(request, handler)),
  problem: routineProblemForFailure(request.routineId, 'timeout', true),
})

export function fail(failure: unknown): HandlerScript {
  return async () => {
    throw failure
  }
}

/** Reports so often that not each report can be saved, the last one with a text that is too long. */
export function reportFast(count: number): HandlerScript {
  return async ({ onProgress }) => {
    for (let completed = 1; completed <= count; completed++) {
      onProgress({
        phase: 'generating',
        completed,
        total: count,
        currentStep: 'Reading',
        message: completed === count ? 'word '.repeat(200) : `Message ${completed}`,
        work: { unit: 'messages', completed, total: count, scopeRevision: '1' },
      })
    }
    return makeResult()
  }
}

export const hangUntilStopped: HandlerScript = ({ signal }) =>
  new Promise((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason))
  })

/** Takes no notice of a stop, and answers when the test says so. */
export const hangOn: HandlerScript = (_, handler) =>
  new Promise((resolve) => {
    handler.answer = () => resolve(makeResult())
  })

export const askForAi: HandlerScript = async () => {
  assertProviderAccess()
  return makeResult()
}

export function makeResult(fields: Partial<RoutineHandlerResult> = {}): RoutineHandlerResult {
  return {
    outcome: 'completed',
    summary: 'Done.',
    counts: {},
    completedTargetIds: [],
    failedTargetIds: [],
    ...fields,
  }
}
