import type { RunEvent } from '../../shared/records/runs.ts'
import type { RunHandle } from '../ProviderRuntime.ts'
import { runRoutineStage, type StageGrace, type StageLimits } from './runRoutineStage.ts'
import { StructuredOutputProgress } from './StructuredOutputProgress.ts'

interface Options<Result> extends StageLimits {
  start(signal: AbortSignal): Promise<RunHandle>
  consume(run: RunHandle, signal: AbortSignal): Promise<Result>
  /** More time for a model that is writing its answer, while its words come at least this often. */
  completionGrace?: { maxMs: number; idleMs: number }
  /** More time for another reason. */
  progressGrace?: StageGrace
}

/** Does a bounded piece of work with one run, which ends together with it. */
export function runRuntimeStage<Result>(options: Options<Result>): Promise<Result> {
  const { start, consume, completionGrace, progressGrace, cancel, ...limits } = options
  const progress = new StructuredOutputProgress()
  const graces = [
    completionGrace && {
      maxMs: completionGrace.maxMs,
      remainingMs: () => progress.remainingMs(completionGrace.idleMs),
    },
    progressGrace,
  ].filter((grace) => grace !== undefined)
  let run: RunHandle | undefined
  return runRoutineStage({
    ...limits,
    timeoutGrace: {
      maxMs: Math.max(0, ...graces.map(({ maxMs }) => maxMs)),
      remainingMs: () => Math.max(0, ...graces.map((grace) => grace.remainingMs())),
    },
    cancel: () => (run ? run.cancel() : cancel?.()),
    async work(signal) {
      run = await start(signal)
      if (signal.aborted) {
        // Its end is of no interest any more, as long as it comes.
        run.cancel().catch(() => {})
        throw signal.reason
      }
      return consume({ ...run, events: observed(run.events, progress, signal) }, signal)
    },
  })
}

async function* observed(
  events: AsyncIterable<RunEvent>,
  progress: StructuredOutputProgress,
  signal: AbortSignal,
) {
  for await (const event of events) {
    signal.throwIfAborted()
    progress.observe(event)
    yield event
  }
  signal.throwIfAborted()
}
