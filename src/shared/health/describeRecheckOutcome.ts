/*
 * Words the result of a recheck: the counts come first, then advice, where 'source-changed' has
 * its own text and any other outcome is reported as insufficient evidence.
 */
import type { DecisionRefresh } from '../records/maintenanceDecisions.ts'

export function describeRecheckOutcome({ checkedTargets, totalTargets, outcome }: DecisionRefresh) {
  const checked = `Rechecked ${checkedTargets} of ${totalTargets} affected records.`
  return outcome === 'source-changed'
    ? `${checked} Memory changed during the review, so the old proposal was not applied. Refresh again using the current records, or leave it unchanged.`
    : `${checked} The review found insufficient evidence for an updated change. The old proposal was not applied. Review the affected memory or task, leave it unchanged, or set a reminder.`
}
