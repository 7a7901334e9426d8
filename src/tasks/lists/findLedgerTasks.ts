/*
 * Narrows tasks to the open ones that match a ledger query, ignoring letter case, and sorts them
 * by commitment time. An empty filter holds nothing back.
 */
import { compareTexts } from '../../shared/compareTexts.ts'
import type { ObligationLedgerQuery, StoredObligation } from '../../shared/records/tasks.ts'

/** The open tasks that pass all filters, the oldest commitment first. */
export function findLedgerTasks(tasks: StoredObligation[], query: ObligationLedgerQuery) {
  const { scopes, directions } = query
  const text = lower(query.text)
  const person = lower(query.counterparty)
  const label = lower(query.project)
  return tasks
    .filter((task) => {
      const { state, scope, direction } = task
      if (state !== 'open') return false
      if (scopes.length && !scopes.includes(scope)) return false
      if (directions.length && !directions.includes(direction)) return false
      const name = lower(task.counterparty?.displayName)
      const project = lower(task.project?.label)
      // A task without a person has the name '', so it passes only while no person is asked for.
      if (!name.includes(person) || !project.includes(label)) return false
      // One field must hold the whole text; words spread over two don't match.
      return [lower(task.text), name, project].some((field) => field.includes(text))
    })
    .sort((one, other) => compareTexts(one.committedAt, other.committedAt))
}

function lower(text = '') {
  return text.toLocaleLowerCase('en-US')
}
