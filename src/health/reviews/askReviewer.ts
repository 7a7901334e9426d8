import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { RuntimeRegistry } from '../../runtime/registry/RuntimeRegistry.ts'
import { runRuntimeStage } from '../../runtime/stages/runRuntimeStage.ts'
import {
  AgentRunBudgets,
  remainingTime,
  type TimeLimit,
} from '../../runtime/stages/stageBudgets.ts'
import type { RunConfiguration, UsageStage } from '../../shared/records/runProfiles.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { buildReviewPrompt, type ReviewQuestion } from './buildReviewPrompt.ts'
import { jsonSchemaOfReview } from './parseReviewOutput.ts'
import { type ReviewAnswer, ReviewEvents } from './ReviewEvents.ts'
import type { EvidenceHandle } from './SharedEvidence.ts'

export interface ReviewPlace {
  registry: Pick<RuntimeRegistry, 'start' | 'cancel'>
  workspaceId: string
  workspacePath: string
  configuration: RunConfiguration
  /** Without it, the memory is compared with nothing else. */
  mail?: ReviewMail
}

/** How a review reads the user's mail. */
export interface ReviewMail extends Pick<RunRequest, 'allowedConnectorTools' | 'externalAccounts'> {
  evidence: EvidenceHandle
}

type Given = 'researchDeadlineAt' | 'remainingReads' | 'sharedEvidence'

interface Asked extends Omit<ReviewQuestion, Given>, TimeLimit {
  signal: AbortSignal
  /** Gets each answer as soon as the AI has it, for it may not come to its end. */
  onAnswer(answer: ReviewAnswer): void | Promise<void>
}

const seconds = 1000
/** What is left of a run when its time is over, to save what it found. */
export const marginMs = 2 * seconds
/** As long as it makes progress, a review may take longer than it should. */
const longestReviewMs = 600 * seconds
const lastWordsMs = 90 * seconds
const longestSilenceMs = 15 * seconds
const longestResearchMs = 120 * seconds

const noMail = { allowedConnectorTools: [], externalAccounts: [] }

const usageStages: Record<ReviewQuestion['routineId'], UsageStage> = {
  'memory-reconcile-weekly': 'weekly-review',
  'memory-review-monthly': 'monthly-review',
}

/** Asks the AI once about a few documents, or to correct what it has said of them. */
export async function askReviewer(
  { registry, configuration, workspaceId, workspacePath, mail }: ReviewPlace,
  { deadlineAt, now, signal, onAnswer, ...question }: Asked,
): Promise<ReviewAnswer> {
  const runId = crypto.randomUUID()
  const isRepair = question.correction !== undefined
  const stage = isRepair ? 'repair' : 'review'
  const { timeoutMs: usualMs, maxTurns } = AgentRunBudgets[stage]
  const limit = { deadlineAt: deadlineAt - marginMs, now }
  const longestMs = remainingTime(isRepair ? usualMs : longestReviewMs, limit)
  const timeoutMs = Math.min(usualMs, longestMs)
  const maxMs = longestMs - timeoutMs
  const researchDeadlineAt = isRepair
    ? undefined
    : Date.now() + Math.max(0, longestMs - lastWordsMs)
  const answer = new ReviewEvents(mail !== undefined)
  return runRuntimeStage({
    stage,
    signal,
    timeoutMs,
    cancel: () => registry.cancel(runId),
    completionGrace: { maxMs, idleMs: longestSilenceMs },
    progressGrace: { maxMs, remainingMs: () => answer.researchTimeLeft(longestResearchMs) },
    async start() {
      if (!isRepair) await mail?.evidence.attach(runId)
      const sharedEvidence = await mail?.evidence.context()
      const remainingReads = isRepair ? 0 : (mail?.evidence.remainingReads ?? 0)
      const { allowedConnectorTools, externalAccounts } = (remainingReads && mail) || noMail
      return registry.start({
        runId,
        workspaceId,
        workspacePath,
        mode: 'routine',
        routineExecution: { maxTurns, toolFree: isRepair, researchDeadlineAt },
        usageContext: { stage: usageStages[question.routineId], attempt: isRepair ? 1 : 0 },
        // It only judges: what it finds right is done afterwards, where the user can undo it.
        requiredCapabilities: isRepair ? [] : ['memory.read'],
        connectorDiscoveryEnabled: remainingReads > 0,
        allowedConnectorTools,
        externalAccounts,
        runConfiguration: configuration,
        outputSchema: jsonSchemaOfReview(),
        prompt: buildReviewPrompt({
          ...question,
          remainingReads,
          sharedEvidence,
          researchDeadlineAt,
        }),
      })
    },
    async consume({ events }) {
      for await (const event of events) {
        answer.add(event)
        if (event.type === 'structured-output') await onAnswer(answer.current())
      }
      if (answer.isComplete) return answer.current()
      const message = 'The provider disconnected before completing this work.'
      throw new RoutineStageError('provider', message)
    },
  })
}
