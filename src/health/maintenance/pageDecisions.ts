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
  const start = parseListCursor(cursor)
  const end = start + limit
  return {
    items: found.slice(start, end),
    nextCursor: end < found.length ? String(end) : null,
  }
}

/** How many items to skip. What can't be a cursor begins anew. */
function parseListCursor(cursor: string | null) {
  const offset = Number(cursor)
  return Number.isSafeInteger(offset) && offset >= 0 ? offset : 0
}
