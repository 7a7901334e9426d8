/*
 * Runs one capture turn and translates what comes of it into a routine result. The turn yields
 * when the pass asks to go on or when a succeeded batch has more behind it; otherwise the outcome
 * is drawn from status and receipt. A yielded turn hands on the exact range and, after a batch,
 * the running counts, which the next turn reads back from its continuation. In a final result,
 * failed sources and a failed analysis become separate targets with their own problems, so that
 * finished parts can stand beside them as completed.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { captureBatchTarget } from '../../../shared/node/supervision/captureProofs.ts'
import {
  type RoutineHistoryRange,
  type RoutineProblem,
  routineHistoryRangeSchema,
} from '../../../shared/records/routineProgress.ts'
import type { SourceAccessFailure } from '../../../shared/records/sources.ts'
import {
  type CaptureReceipt,
  type CaptureStatus,
  captureBatchHasMore,
} from '../../../shared/records/taskCapture.ts'
import { allowsAutomaticRetry } from '../../../shared/routines/allowsAutomaticRetry.ts'
import { readAccessProblem } from '../../../shared/routines/problemForFailureCode.ts'
import { captureProblem } from '../captureFailure.ts'
import { uncertain } from '../evidence/SavedProgress.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import { TaskCaptureContinuation } from '../TaskCaptureContinuation.ts'
import type { CapturePassResult, TaskCaptureService } from '../TaskCaptureService.ts'
import { captureAnalysisTarget, captureSourceTarget } from './captureTargets.ts'

/**
 * The numbers of a receipt that are added up over the batches. The same names are the keys of the
 * counts in a continuation.
 */
const counted = ['observedReads', 'proposed', 'automaticallyAdded', 'reviewQueued'] as const
const willContinue = 'Task Capture will continue.'

/** Looks for the user's tasks each morning, one pass a turn. */
export class TaskCaptureRoutineHandler implements RoutineHandler {
  #capture: Pick<TaskCaptureService, 'refreshFromRoutine'>

  constructor(capture: Pick<TaskCaptureService, 'refreshFromRoutine'>) {
    this.#capture = capture
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { historyRange, setup, signal, runProfile: profile, execution } = request
    // Checked first, so a malformed continuation stops the run before any capture starts.
    const continuationRange = continuedRange(request)
    try {
      const result = await this.#capture.refreshFromRoutine({
        historyRange,
        continuationRange,
        setup: setup !== null,
        signal,
        profile,
        execution,
      })
      return describeResult(request, result)
    } catch (failure) {
      // A cancelled run has to end as cancelled, even if what was thrown is a continuation that
      // would otherwise become a yielded turn.
      signal.throwIfAborted()
      // This one is no error but the way a pass asks for another turn; the rest goes on to the
      // caller.
      if (failure instanceof TaskCaptureContinuation) return yieldTurn(request, failure)
      throw failure
    }
  }
}

function continuedRange({ continuation }: RoutineHandlerRequest) {
  if (!continuation) return null
  // Exactly two ids are accepted, the start and the end, as both yielding paths write them. A
  // missing or empty one, or a third, is refused, because the turn must go on with the same range.
  const [from, through, ...others] = continuation.targetIds
  if (from && through && others.length === 0)
    return routineHistoryRangeSchema.parse({ from, through })
  const message = 'Task Capture continuation requires one exact source range.'
  throw new ProductError('validation-failed', message)
}

function yieldTurn(
  { continuation }: RoutineHandlerRequest,
  { range, configuration, reached }: TaskCaptureContinuation,
): RoutineHandlerResult {
  // Claims nothing as completed or failed, since the pass has only paused. The batch number still
  // rises by one, starting from 0 when there was no continuation.
  return {
    outcome: 'yielded',
    summary: willContinue,
    counts: {},
    problem: null,
    failedTargetIds: [],
    completedTargetIds: [],
    outputReferences: [],
    continuation: {
      targetIds: [range.from, range.through],
      completedTargetIds: [],
      counts: {},
      // Without it, turns that only read on would seem to have done nothing.
      sourceScopes: { 'task-capture': jsonDigest(reached) },
      batch: (continuation?.batch ?? 0) + 1,
    },
    effectiveProfile: configuration?.effective ?? null,
    fallbackReason: configuration?.fallbackReason ?? null,
  }
}

function describeResult(
  request: RoutineHandlerRequest,
  { status, receipt, effectiveProfile, fallbackReason, priorProof }: CapturePassResult,
): RoutineHandlerResult {
  const { continuation, historyRange, runProfile } = request
  const { batch, outcome: captured, sourceRange } = receipt
  const shared = {
    effectiveProfile,
    fallbackReason,
    outputReferences: [],
    captureReceipt: receipt,
    ...(priorProof && { priorProof }),
  }
  // What earlier turns have counted under this name; 0 in a first turn.
  const carried = (name: string) => continuation?.counts[name] ?? 0
  // Only a succeeded batch leads on to the next. One that failed or was deferred falls through to
  // the final result, even if more batches would follow.
  if (batch && captureBatchHasMore(batch) && captured === 'succeeded') {
    // The next turn resumes from these dates alone, so without them the work cannot be handed on.
    if (!sourceRange) throw uncertain('Capture batch has no source range.')
    // The turn reports its own numbers, while the continuation carries the sum: with 5 proposed so
    // far and 2 in this batch, the result says 2 and the continuation says 7.
    const counts = Object.fromEntries(counted.map((name) => [name, receipt[name]]))
    return {
      ...shared,
      outcome: 'yielded',
      summary: willContinue,
      counts,
      problem: null,
      failedTargetIds: [],
      completedTargetIds: [captureBatchTarget(batch)],
      continuation: {
        targetIds: [sourceRange.from, sourceRange.through],
        completedTargetIds: [],
        counts: Object.fromEntries(counted.map((name) => [name, receipt[name] + carried(name)])),
        batch: (continuation?.batch ?? 0) + 1,
      },
    }
  }

  // Earlier counts are added only when the result has a priorProof; otherwise the receipt's own
  // numbers stand alone.
  const counts = Object.fromEntries(
    counted.map((name) => [name, receipt[name] + (priorProof ? carried(name) : 0)]),
  )
  // Problems name the provider of the effective profile, or that of the requested one if there is
  // none.
  const { providerId } = effectiveProfile ?? runProfile
  const result = {
    ...shared,
    counts: { sources: receipt.sources.length, ...counts },
    outcome: outcomeOf(status, receipt),
  }
  const problem = result.outcome === 'completed' ? undefined : problemOfReceipt(receipt, providerId)
  const completed = sourceRange ? completedTargets(receipt, sourceRange) : []
  const { sourceFailures = [] } = receipt
  // Sources can fail although the analysis succeeded, so completed becomes partial here, while
  // failed and blocked stay as they are.
  if (sourceFailures.length > 0) {
    if (!sourceRange) throw uncertain('Unfinished source work has no captured dates.')
    const failures = sourceFailures.map(
      (failure) =>
        [
          captureSourceTarget(sourceRange, failure.resource, failure.access),
          { problem: problemOfSource(failure, providerId), at: failure.observedAt },
        ] as const,
    )
    const analysis = problem && { problem, at: receipt.completedAt }
    // The analysis goes in first, so its problem, if there is one, gives the whole result its
    // summary and problem. Failures with the same target share one entry, which keeps the later
    // problem.
    const problems = new Map([
      ...(analysis ? [[captureAnalysisTarget(sourceRange), analysis] as const] : []),
      ...failures,
    ])
    const [first] = problems.values()
    return {
      ...result,
      outcome: result.outcome === 'completed' ? 'partial' : result.outcome,
      summary: first?.problem.summary ?? 'Task Capture saved available results.',
      failedTargetIds: [...problems.keys()],
      completedTargetIds: completed.filter((target) => !problems.has(target)),
      targetProblems: Object.fromEntries([...problems].map(([id, { problem }]) => [id, problem])),
      targetObservedAt: Object.fromEntries([...problems].map(([id, { at }]) => [id, at])),
      problem: first?.problem ?? null,
    }
  }

  const asked = historyRange ? [historyRange.from, historyRange.through] : []
  // Without a source range in the receipt, the dates that were asked for stand as the failed
  // targets; without those either, the list is empty.
  const unfinished = sourceRange ? [captureAnalysisTarget(sourceRange)] : asked
  return {
    ...result,
    summary: summaryOf(result.outcome, receipt, problem?.summary ?? status.message),
    failedTargetIds: result.outcome === 'completed' ? [] : unfinished,
    completedTargetIds: completed,
    problem: problem ?? null,
  }
}

function outcomeOf(
  { phase }: CaptureStatus,
  { outcome }: CaptureReceipt,
): Exclude<RoutineHandlerResult['outcome'], 'yielded'> {
  // The worse of the two wins: a failed phase or receipt gives failed even where the other is only
  // blocked or deferred.
  if (phase === 'failed' || outcome === 'failed') return 'failed'
  return phase === 'blocked' || outcome === 'deferred' ? 'blocked' : 'completed'
}

function summaryOf(
  outcome: RoutineHandlerResult['outcome'],
  { reviewQueued }: CaptureReceipt,
  message: string | null,
) {
  // Tasks waiting for review go before the status message, but only when the run has completed; a
  // problem's own words must not be hidden by them.
  if (outcome === 'completed' && reviewQueued > 0) {
    const tasks = reviewQueued === 1 ? 'task was' : 'tasks were'
    return `Task Capture completed; ${reviewQueued.toLocaleString()} ${tasks} proposed for review.`
  }
  if (message) return message
  return outcome === 'completed' ? 'Task Capture completed.' : 'Task Capture needs attention.'
}

function completedTargets(receipt: CaptureReceipt, range: RoutineHistoryRange) {
  const { outcome, sourceAnalysisComplete, sourceObservations = [] } = receipt
  // A receipt that did not succeed completes no target, even if it lists sources that were
  // observed.
  if (outcome !== 'succeeded') return []
  return [
    ...(sourceAnalysisComplete ? [captureAnalysisTarget(range)] : []),
    ...sourceObservations.map(({ access }) => captureSourceTarget(range, access.resource, access)),
    ...(receipt.sourceDiscoveries ?? []).map(({ resource }) =>
      captureSourceTarget(range, resource, null),
    ),
  ]
}

/** Why the pass as a whole has ended without its result. */
function problemOfReceipt(receipt: CaptureReceipt, providerId: string): RoutineProblem {
  // Built as retryable; whether a retry happens without the user is then decided from the finished
  // problem.
  const problem = captureProblem(receipt, { providerId, retryable: true })
  const { cause, retryNotBefore } = receipt
  return {
    ...problem,
    automaticRetry: allowsAutomaticRetry(problem),
    ...(cause && { cause }),
    ...(retryNotBefore && { retryNotBefore: new Date(retryNotBefore).toISOString() }),
  }
}

function problemOfSource(
  { access, resource, failure, deferredFrom }: SourceAccessFailure,
  providerId: string,
): RoutineProblem {
  const read = { cause: failure, ...(access && { sourceAccess: access }) }
  const problem = captureProblem(read, { providerId, retryable: true })
  const isDenied = failure.code === 'permission' || failure.code === 'authentication'
  // Later fields win. Without an access the failure belongs to the search for accounts, and if
  // permission or authentication was lacking, the read access problem replaces the general one and
  // automatic retry is turned off. The cause is set after that, so it remains the original
  // failure.
  return {
    ...problem,
    ...(!access && { sourceDiscovery: resource }),
    ...(!access &&
      isDenied && {
        ...readAccessProblem,
        summary: 'Source read access needs attention',
        automaticRetry: false,
        resolution: 'Check Read access in Tools & Connectors.',
      }),
    cause: failure,
    ...(deferredFrom && { deferredFrom }),
  }
}
