/*
 * Turns the step receipts of a finished routine run into usage events. Each receipt whose step has
 * a feature and whose outcome is reported gives one outcome event, followed by a result event if
 * it completed with something to show. Other receipts add nothing, and the order of the receipts
 * is kept.
 */
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { UsageEvent, UsageFeature } from '../../shared/records/usageReports.ts'
import type { RecordedEvent } from './AccountServiceController.ts'

/**
 * A step that is missing here is never reported.
 */
const stepFeatures = new Map<string, UsageFeature>([
  ['daily-briefing', 'briefings.daily'],
  ['working-picture', 'working-picture'],
  ['email-triage', 'email.triage'],
])

/** What a finished routine run says about the use of its features. */
export function buildRoutineOutcomeEvents(
  occurrence: Pick<RoutineOccurrence, 'state' | 'trigger' | 'stepReceipts'>,
): RecordedEvent[] {
  if (!isReported(occurrence.state)) return []
  const mode = occurrence.trigger === 'manual' ? 'interactive' : 'background'
  return occurrence.stepReceipts.flatMap((receipt): RecordedEvent[] => {
    const feature = stepFeatures.get(receipt.stepId)
    const { outcome } = receipt
    if (!feature || !isReported(outcome)) return []
    const event = { name: 'feature.outcome', feature, mode, outcome } as const
    // A partial outcome carries a failure class too, not only a failed one.
    if (outcome !== 'completed') return [{ ...event, failure: failureClass(receipt) }]
    return hasResults(receipt) ? [event, { name: 'result.completed', feature, mode }] : [event]
  })
}

function isReported(outcome: string): outcome is NonNullable<UsageEvent['outcome']> {
  return ['completed', 'partial', 'failed'].includes(outcome)
}

/**
 * The first match wins, so the order matters: 'runtime-unavailable' gives 'unavailable', and so
 * would a code that also contained 'invalid'. The problem's code goes before the issue code.
 */
function failureClass({ problem, issueCode }: StepReceipt): UsageEvent['failure'] {
  const code = problem?.code ?? issueCode ?? ''
  if (code.includes('runtime')) return 'unavailable'
  if (code.includes('invalid')) return 'invalid-output'
  if (code.includes('permission')) return 'permission'
  if (code.includes('budget')) return 'incomplete'
  return 'unknown'
}

/**
 * One sign is enough: checked 0 and updated 2 count as a result.
 */
function hasResults({ outputReferences, completedTargetIds, counts }: StepReceipt) {
  return (
    Boolean(outputReferences?.length) ||
    completedTargetIds.length > 0 ||
    Object.values(counts).some((count) => count > 0)
  )
}
