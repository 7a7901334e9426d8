import { pageOf } from '../../shared/pageOf.ts'
import type {
  MaintenanceDecision,
  MaintenanceDecisionPage,
  MaintenanceDecisionQuery,
} from '../../shared/records/maintenanceDecisions.ts'

/** The part of the decisions with the text that a query asks for. */
export function pageDecisions(
  decisions: MaintenanceDecision[],
  { text, cursor, limit }: Pick<MaintenanceDecisionQuery, 'text' | 'cursor' | 'limit'>,
): MaintenanceDecisionPage {
  const wanted = text.trim().toLowerCase()
  const found = decisions.filter(({ title, recommendation, ruleId }) =>
    [title, recommendation, ruleId].join(' ').toLowerCase().includes(wanted),
  )
  return pageOf(found, cursor, limit)
}
