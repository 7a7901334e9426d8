import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticFields } from '../../shared/records/diagnosticFields.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import { RoutineStageError } from '../RoutineStageError.ts'

export interface StageLimits {
  /** How the log calls the stage. */
  stage?: DiagnosticFields['routineStage']
  signal?: AbortSignal
  timeoutMs: number
  /** Ends what the work has begun elsewhere. Called when the stage fails, in whatever way. */
  cancel?(): unknown
  /** `caller` when the caller records a failure itself. */
  failureLog?: 'caller'
}

/** Lets a stage go on past its time limit, as long as there is a good reason. */
export interface StageGrace {
  maxMs: number
  /** How much longer it has earned now. */
  remainingMs(): number
}

interface Options<Result> extends StageLimits {
  timeoutGrace?: StageGrace
  work(signal: AbortSignal): Promise<Result>
}

/** Does a bounded piece of work. Once its time is over it fails at once, whatever the work does. */
export async function runRoutineStage<Result>(options: Options<Result>): Promise<Result> {
  const { stage: routineStage = 'runtime', signal, cancel, work, failureLog } = options
  const start = performance.now()
  const stop = new AbortController()
  const stopWithCaller = () =>
    stop.abort(stageError(signal?.reason?.name === 'TimeoutError' ? 'timeout' : 'cancelled'))
  const stopTimer = limitTime(options, () => stop.abort(stageError('timeout')))
  signal?.addEventListener('abort', stopWithCaller)
  if (signal?.aborted) stopWithCaller()
  let outcome: Outcome = 'completed'
  try {
    stop.signal.throwIfAborted()
    return await whileWanted(work(stop.signal), stop.signal)
  } catch (failure) {
    outcome = outcomeOf(failure)
    if (outcome !== 'cancelled' && failureLog !== 'caller') {
      diagnostics.capture('routine.stage-issue', failure, { routineStage, outcome })
    }
    stop.abort(failure)
    // The outcome stands, however that ends.
    Promise.resolve()
      .then(cancel)
      .catch(() => {})
    throw failure
  } finally {
    stopTimer()
    signal?.removeEventListener('abort', stopWithCaller)
    const durationMs = performance.now() - start
    const event = outcome === 'cancelled' ? 'runtime.cancelled' : 'routine.stage'
    diagnostics.emit(event, { routineStage, outcome, durationMs })
  }
}

type Outcome = 'completed' | 'cancelled' | 'timeout' | 'failed'

function limitTime({ timeoutMs, timeoutGrace }: Options<unknown>, onEnd: () => void) {
  const hardEnd = performance.now() + timeoutMs + (timeoutGrace?.maxMs ?? 0)
  let timer: NodeJS.Timeout | undefined
  const check = () => {
    const left = Math.min(hardEnd - performance.now(), timeoutGrace?.remainingMs() ?? 0)
    if (left > 0) timer = setTimeout(check, left)
    else onEnd()
  }
  if (timeoutMs > 0) timer = setTimeout(check, timeoutMs)
  else onEnd()
  return () => clearTimeout(timer)
}

const messages = {
  timeout:
    'This routine stage reached its time limit. Unfinished work can continue in another run.',
  cancelled: 'Routine cancelled.',
}

function stageError(code: keyof typeof messages) {
  return new RoutineStageError(code, messages[code])
}

function outcomeOf(failure: unknown): Outcome {
  const code = failure instanceof RoutineStageError ? failure.failureCode : 'failed'
  return code === 'cancelled' || code === 'timeout' ? code : 'failed'
}
