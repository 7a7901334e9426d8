/*
 * Queues capture passes and carries each from its evidence to a status and a receipt. A pass first
 * finishes a publication that an earlier turn left behind, or places saved results when only local
 * work is allowed; otherwise it gathers evidence, analyses and reviews a batch, saves the outcome
 * and places it. All steps share one `CapturePass`, which holds the deadline, the signal and what
 * has been collected, so a failure can still report how far the pass came. Running out of time
 * leaves as a thrown `TaskCaptureContinuation`, whereas most failures inside the capture step
 * become a result with a failed receipt.
 */
import * as z from 'zod'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type {
  CheckpointProofReference,
  RoutineHistoryRange,
} from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { CaptureReceipt, CaptureStatus } from '../../shared/records/taskCapture.ts'
import { analyseBatch } from './analysis/analyseBatch.ts'
import { planBatch } from './analysis/EvidenceBatch.ts'
import { reviewContext } from './analysis/reviewContext.ts'
import { replaceParticipants } from './analysis/todayParticipants.ts'
import type { NewReceipt } from './CaptureFiles.ts'
import type { CaptureExecution, CaptureNeeds } from './CaptureNeeds.ts'
import { CapturePass, type PassRequest } from './CapturePass.ts'
import { captureProblem, describeCaptureFailure } from './captureFailure.ts'
import { gatherEvidence, type NoEvidence } from './evidence/gatherEvidence.ts'
import { uncertain } from './evidence/SavedProgress.ts'
import { SetupEvidencePolls } from './evidence/SetupEvidencePolls.ts'
import { finishAnalysis } from './placement/finishAnalysis.ts'
import { publishCapture } from './placement/publishCapture.ts'
import { loadReviewedReady, receiptFailures, saveReviewedReady } from './placement/reviewedReady.ts'
import { reportCaptureValidationIssues } from './reportCaptureValidationIssues.ts'
import { TaskCaptureContinuation } from './TaskCaptureContinuation.ts'

/**
 * Counted from the request, so waiting in the queue uses it up: a pass asked for at 9:00 that can
 * begin only at 9:10 has 20 minutes left.
 */
const longestPassMs = 30 * 60_000

export interface CapturePassResult {
  status: CaptureStatus
  receipt: CaptureReceipt
  /** The AI that has worked, and why it isn't the chosen one. */
  effectiveProfile: RunProfile | null
  fallbackReason: string | null
  /** Of the batches before this one. */
  priorProof?: CheckpointProofReference
}

/**
 * Signal, profile and execution are required here; `trigger` and `isRoutine` are left out because
 * `refreshFromRoutine` sets them itself.
 */
interface RoutineRequest extends Pick<PassRequest, 'historyRange' | 'setup' | 'continuationRange'> {
  signal: AbortSignal
  profile: RunProfile
  execution: CaptureExecution
}

/**
 * Finds the user's tasks in mail, events, notes and transcripts. One pass after the other; whatever
 * stops one, the next goes on from what it has saved.
 */
export class TaskCaptureService {
  #needs: CaptureNeeds
  #polls: SetupEvidencePolls
  /** The end of the last pass. */
  #tail: Promise<unknown> = Promise.resolve()

  constructor(needs: CaptureNeeds) {
    this.#needs = needs
    const { setupProgress: progress, clock } = needs
    // Hands over the function, not its answer, so the set-up evidence can be looked up later. It
    // is detached from `needs` and must not rely on `this` being that object.
    this.#polls = new SetupEvidencePolls({ evidence: needs.setupEvidence, progress, clock })
  }

  status() {
    return this.#needs.files.status()
  }

  /** The last receipts, the newest first. */
  activity(limit?: number) {
    return this.#needs.files.activity(limit)
  }

  verifyReceipt(receipt: CaptureReceipt) {
    return this.#needs.files.verifyReceipt(receipt)
  }

  /** Whether the set-up has gathered something of this time that no pass has looked through. */
  hasPendingSetupEvidence(range: RoutineHistoryRange) {
    return this.#polls.hasPending(range)
  }

  /** Another one whenever there is more of it; null without any. */
  pendingEvidenceRevision() {
    return this.#polls.pendingRevision()
  }

  /** One pass outside a routine, from which nothing is saved for a next one. */
  async refresh(trigger: string, profile?: RunProfile, signal = new AbortController().signal) {
    const { clock } = this.#needs
    // Without `stages`, `publication` or `commitGuard`, `#publishAgain` finds nothing to finish
    // and `assertCurrent` checks only the signal and the time. The endless deadline is cut to
    // `longestPassMs` in `#start`.
    const execution: CaptureExecution = {
      now: () => clock.now(),
      deadlineAt: Number.POSITIVE_INFINITY,
      retries: new RetryAllowance(1),
    }
    const scope = { historyRange: null, continuationRange: null, setup: false, isRoutine: false }
    const request = { ...scope, trigger, ...(profile && { profile }) }
    return (await this.#start(request, signal, execution)).status
  }

  /** Fails with a `TaskCaptureContinuation` when the time is over. */
  refreshFromRoutine({ signal, execution, ...request }: RoutineRequest) {
    return this.#start({ ...request, trigger: 'scheduled', isRoutine: true }, signal, execution)
  }

  async #start(request: PassRequest, signal: AbortSignal, given: CaptureExecution) {
    const now = () => this.#needs.clock.now()
    const deadlineAt = Math.min(given.deadlineAt, now().getTime() + longestPassMs)
    const execution = { ...given, deadlineAt }
    // No `await` may come between reading the tail here and replacing it below: two calls in the
    // same tick would otherwise wait for the same pass and then run side by side.
    const before = this.#tail
    const ended = runRoutineStage({
      stage: 'capture',
      signal,
      failureLog: 'caller',
      timeoutMs: timeLeft(execution),
      // `before` can't reject, so a failed pass doesn't stop this one. The signal is checked again
      // because it may have been aborted in the queue, and the pass is built only now so that
      // `startedAt` tells when work began, not when it was asked for.
      work: async (stageSignal) => {
        await before
        stageSignal.throwIfAborted()
        const pass = new CapturePass({
          needs: this.#needs,
          request,
          signal: stageSignal,
          execution,
        })
        // That the work goes on later is no failure of the stage.
        return this.#perform(pass).catch((failure) => {
          if (failure instanceof TaskCaptureContinuation) return failure
          throw failure
        })
      },
    })
    // Includes `before` as well as `ended`. Should B end while still waiting for A, then C must go
    // on waiting for A and not only for B. `allSettled` keeps the chain from ever rejecting.
    this.#tail = Promise.allSettled([before, ended])
    const result = await ended
    // Turns the continuation, which passed through the stage as a value, back into an error for
    // the caller.
    if (result instanceof TaskCaptureContinuation) throw result
    return result
  }

  async #perform(pass: CapturePass): Promise<CapturePassResult> {
    const { execution, request } = pass
    const before = await execution.publication?.batchProgress()
    // Stays undefined without a proof, and spreading undefined adds no field to the result.
    const priorProof = before?.proof && { priorProof: before.proof }
    await pass.assertCurrent()
    // Comes before new work, so tasks that an earlier turn has already prepared are settled first.
    // Failures here and in the local branch below lie outside the `try` and reach the caller
    // without a failed receipt.
    const published = await this.#publishAgain(pass)
    if (published) return { ...published, ...priorProof }
    // Such a turn only places what was reviewed and saved before: it gathers no evidence, asks for
    // no lease and doesn't write the running status.
    if (execution.localOnly) {
      const ready = await loadReviewedReady(pass, before?.receipt)
      return { ...(await finishAnalysis(pass, ready)), ...priorProof }
    }
    const { files } = this.#needs
    // The status file is replaced as a whole, so the time of the last success has to be carried
    // over.
    const { lastSucceededAt } = await files.checkpoint()
    await files.writeStatus({
      phase: 'running',
      backfill: request.historyRange ? 'running' : 'complete',
      lastAttemptedAt: pass.startedAt,
      lastSucceededAt,
      message: null,
    })
    // Declared outside the `try` so that `finally` can release it, even when `#fail` throws again.
    let lease: Awaited<ReturnType<CaptureNeeds['acquireLease']>> = null
    try {
      if (!request.isRoutine) {
        lease = await this.#needs.acquireLease()
        if (!lease) return await this.#endEmpty(pass, 'no-capacity')
      }
      // The `await` belongs inside the `try`: returning the bare promise would skip the `catch`
      // and release the lease while the capture still ran.
      return { ...(await this.#capture(pass, before?.receipt)), ...priorProof }
    } catch (failure) {
      return { ...(await this.#fail(pass, failure)), ...priorProof }
    } finally {
      lease?.release()
    }
  }

  /** A turn before may have placed the tasks and not have come to say so. */
  async #publishAgain(pass: CapturePass) {
    const { execution, request } = pass
    const publication = await execution.publication?.load('task-capture')
    if (!publication) return undefined
    const { historyRange } = request
    // A pass without a history range accepts a publication of any range as long as `setup` agrees,
    // since its request names no dates to compare. With a range, both ends must be the same
    // strings.
    const isOfPass =
      publication.setup === request.setup &&
      (!historyRange ||
        (publication.from === historyRange.from && publication.through === historyRange.through))
    if (!isOfPass) throw uncertain('The saved capture publication has a different source scope.')
    await execution.publication!.save(publication)
    const status = await publishCapture(pass, publication)
    const { receipt, effectiveProfile, fallbackReason } = publication
    return { status, receipt, effectiveProfile, fallbackReason }
  }

  async #capture(pass: CapturePass, before: CaptureReceipt | undefined) {
    const { files, tasks } = this.#needs
    // Answers a reason only when there is nothing to analyse; otherwise the evidence is on the
    // pass.
    const missing = await gatherEvidence(pass, await files.checkpoint())
    if (missing) return this.#endEmpty(pass, missing)
    const preferences = await tasks.preferences()
    const batch = await planBatch(pass, preferences, before)
    const result = await analyseBatch(pass, batch)
    const reviewed = await reviewContext(pass, batch, result.proposals)
    // Last chance to leave the rest to a later turn before the participants are replaced and the
    // reviewed result is saved.
    pass.reserve()
    await replaceParticipants(pass, batch, result)
    const proposed = result.proposals.length
    // `proposed` is the number of proposals from the analysis, and standing last it wins over a
    // field of that name in `reviewed`.
    const ready = await saveReviewedReady(pass, { batch, preferences, ...reviewed, proposed })
    return finishAnalysis(pass, ready)
  }

  async #endEmpty(pass: CapturePass, reason: NoEvidence): Promise<CapturePassResult> {
    const { shown, told } = emptyEnds[reason]
    // An ordinary pass with nothing new leaves the backfill pending, while one blocked for lack of
    // sources or capacity shows it as complete. A historical pass is pending in all three cases.
    const isPending = pass.isHistorical || reason === 'nothing-new'
    const status = await this.#writeStatus(pass, { ...shown, isPending })
    const receipt = await this.#writeReceipt(pass, told)
    return { status, receipt, effectiveProfile: null, fallbackReason: null }
  }

  /** From here on, a failure is a result that tells what went wrong. */
  async #fail(pass: CapturePass, failure: unknown): Promise<CapturePassResult> {
    // The order matters: an aborted pass, a continuation, and a pass past its deadline or refused
    // by its commit guard all leave by throwing, before any failed status or receipt is written.
    pass.signal.throwIfAborted()
    if (failure instanceof TaskCaptureContinuation) throw failure
    await pass.assertCurrent()
    if (failure instanceof z.ZodError) reportCaptureValidationIssues(failure, 'candidate')
    diagnostics.capture('routine.failed', failure, {
      routineId: 'task-capture',
      outcome: 'failed',
    })
    const { configuration, request, range, collection, observations } = pass
    const described = describeCaptureFailure(failure)
    // Names the AI that really worked, else the one asked for, else the plain word "AI".
    const { providerId } = configuration?.effective ?? request.profile ?? { providerId: 'AI' }
    const { summary: message } = captureProblem(described, { providerId, retryable: false })
    const status = await this.#writeStatus(pass, {
      phase: 'failed',
      message,
      isPending: pass.isHistorical,
    })
    // Reads from `mail`, `mail` and `calendar` would count as three observed reads but two
    // sources. The coverage fields appear only once a collection exists, and both flags are false
    // because a failed pass can't vouch for either.
    const receipt = await this.#writeReceipt(pass, {
      ...described,
      outcome: 'failed',
      observedReads: observations.length,
      sources: [...new Set(observations.map(({ connectorId }) => connectorId))],
      ...(collection && {
        sourceRange: range,
        sourceCoverageComplete: false,
        sourceAnalysisComplete: false,
        sourceFailures: receiptFailures(collection),
      }),
    })
    const { effective = null, fallbackReason = null } = configuration ?? {}
    return { status, receipt, effectiveProfile: effective, fallbackReason }
  }

  async #writeStatus(
    pass: CapturePass,
    given: Pick<CaptureStatus, 'phase' | 'message'> & { isPending: boolean },
  ) {
    const { files } = this.#needs
    // Read from the checkpoint, so a failed or empty pass never moves the last success forward.
    // The check that follows comes after this read to stand directly before the write.
    const { lastSucceededAt } = await files.checkpoint()
    await pass.assertCurrent()
    const { phase, message, isPending } = given
    return files.writeStatus({
      phase,
      message,
      backfill: isPending ? 'pending' : 'complete',
      lastAttemptedAt: pass.startedAt,
      lastSucceededAt,
    })
  }

  async #writeReceipt(
    pass: CapturePass,
    fields: Pick<NewReceipt, 'outcome' | 'errorCode'> & Partial<NewReceipt>,
  ) {
    // `now` is read once, so `completedAt` and the duration agree. If the clock was set back
    // meanwhile, say from 10:00:05 to 10:00:03, the duration is 0 and not -2000. The caller's
    // fields come last and replace these defaults.
    const { startedAt, now: completedAt, isHistorical: historical } = pass
    await pass.assertCurrent()
    return this.#needs.files.writeReceipt({
      sources: [],
      historical,
      startedAt,
      completedAt,
      observedReads: 0,
      proposed: 0,
      automaticallyAdded: 0,
      reviewQueued: 0,
      durationMilliseconds: Math.max(0, Date.parse(completedAt) - Date.parse(startedAt)),
      ...fields,
    })
  }
}

interface EmptyEnd {
  shown: Pick<CaptureStatus, 'phase' | 'message'>
  told: Pick<NewReceipt, 'outcome' | 'errorCode'>
}

/**
 * The record type demands an entry for each reason. Only `nothing-new` counts as a success, so
 * `verifyReceipt` can confirm its receipt, with zero counts and no placements; for the other two
 * it answers `uncertain`.
 */
const emptyEnds: Record<NoEvidence, EmptyEnd> = {
  'nothing-new': {
    shown: { phase: 'idle', message: null },
    told: { outcome: 'succeeded', errorCode: null },
  },
  'no-sources': {
    shown: {
      phase: 'blocked',
      message: 'No authorized mail or calendar source is available.',
    },
    told: { outcome: 'failed', errorCode: 'no-authorized-sources' },
  },
  'no-capacity': {
    shown: { phase: 'blocked', message: 'Capture is waiting for provider capacity.' },
    told: { outcome: 'deferred', errorCode: 'runtime-capacity' },
  },
}
