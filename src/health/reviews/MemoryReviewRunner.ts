/*
 * Runs one review of memory documents under a time limit and gives back its outcome. A request
 * with too little time left is answered at once, with its unsettled documents still pending.
 * Otherwise the run configuration and, for the weekly routine, the mail access are prepared
 * together, then handed to a MemoryReview that does the judging. Mail evidence opened for the
 * review lasts only as long as that run: it is withdrawn and closed whether the run succeeds or
 * throws.
 */
import type {
  MemoryReviewer,
  ReviewOutcome,
  ReviewRequest,
} from '../../routines/memory/reviews/MemoryReviewer.ts'
import { configureRun } from '../../runtime/profiles/configureRun.ts'
import type { AiCapacityArbiter } from '../../runtime/registry/AiCapacityArbiter.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { marginMs, type ReviewMail } from './askReviewer.ts'
import { MemoryReview } from './MemoryReview.ts'
import type { SharedEvidence } from './SharedEvidence.ts'

interface Needs {
  registry: RuntimeRegistry
  capacity: Pick<AiCapacityArbiter, 'acquireRunCapacity'>
  workspaceId: string
  workspacePath: string
  /** The user's mail, to which the weekly review compares the memory. */
  mail?: {
    access(providerId: string): Promise<Omit<ReviewMail, 'evidence'>>
    evidence: SharedEvidence
    /** Offers runs the tool that reads the evidence; gives back what ends it. */
    offerEvidence(): () => void
  }
}

/** Has the AI judge documents of the memory, a few at a time. It changes nothing. */
export class MemoryReviewRunner implements MemoryReviewer {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async review(request: ReviewRequest): Promise<ReviewOutcome> {
    const { registry, capacity, workspaceId, workspacePath } = this.#needs
    const { profile, signal, documents, settledTargetIds } = request
    const { timeoutMs } = AgentRunBudgets.discovery
    // Checked before anything is opened, so this early return has nothing to release. With
    // documents a, b and c and only b settled, a and c come back as pending, without counting as
    // failures.
    if (timeLeft(request) < timeoutMs + marginMs) {
      const pending = documents.filter(({ id }) => !settledTargetIds.includes(id))
      return {
        judgments: [],
        failures: [],
        connectorReads: 0,
        pendingTargetIds: pending.map(({ id }) => id),
        effectiveProfile: profile,
        fallbackReason: null,
        issueCode: null,
        partialReason: null,
      }
    }
    const [configuration, mail] = await runRoutineStage({
      signal,
      timeoutMs,
      work: () =>
        Promise.all([configureRun(registry, profile, workspacePath), this.#openMail(request)]),
    })
    const place = { registry, workspaceId, workspacePath, configuration, mail }
    const withdrawEvidence = mail && this.#needs.mail?.offerEvidence()
    // Takes no capacity yet: it is acquired only when the review calls this.
    const acquireExtra = () => capacity.acquireRunCapacity('routine-review', profile)
    try {
      // The await matters: without it, the finally block would close the evidence while the review
      // was still using it.
      return await new MemoryReview(place, request, acquireExtra).run()
    } finally {
      withdrawEvidence?.()
      mail?.evidence.close()
    }
  }

  async #openMail(request: ReviewRequest): Promise<ReviewMail | undefined> {
    const { mail } = this.#needs
    const { routineId, profile, mostConnectorReads: mostReads, deadlineAt, now, signal } = request
    // A read budget of zero or none also means a review without mail. The evidence is opened last,
    // once the provider is known to allow some connector tool.
    if (!mail || routineId !== 'memory-reconcile-weekly' || !mostReads) return undefined
    const access = await mail.access(profile.providerId)
    if (!access.allowedConnectorTools?.length) return undefined
    return { ...access, evidence: mail.evidence.open({ mostReads, deadlineAt, now, signal }) }
  }
}
