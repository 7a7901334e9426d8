import type { MaintenanceDecision } from '../records/maintenanceDecisions.ts'
import { pageRule } from './pageRule.ts'

type Recommendation = Pick<
  MaintenanceDecision,
  'disposition' | 'proposedOperations' | 'evidenceSubjects'
>

/** What can be done about a recommendation that has no changes of its own: to write Now.md anew. */
export function nowRegenerationAction(decision: Recommendation) {
  const { disposition, proposedOperations, evidenceSubjects } = decision
  const isWanted =
    disposition === 'pending' &&
    !proposedOperations.length &&
    evidenceSubjects.some(({ path }) => isNowPage(path))
  return isWanted ? ({ type: 'regenerate-now', healthRuleId: pageRule } as const) : null
}

export const isNowPage = (path: string) =>
  path.replaceAll('\\', '/').replace(/^\/+/, '').toLowerCase() === 'now.md'
