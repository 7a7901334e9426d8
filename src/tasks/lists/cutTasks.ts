import { compareTexts } from '../../shared/compareTexts.ts'
import type { StoredObligation } from '../../shared/records/tasks.ts'

/** The open tasks that are due or planned first, when there are more than a list can hold. */
export function cutOpen(tasks: StoredObligation[], limit: number) {
  return cut(tasks, limit, (one, other) => compareTexts(firstDay(one), firstDay(other)))
}

/** The tasks that were done last. */
export function cutCompleted(tasks: StoredObligation[], limit: number) {
  const closedMs = ({ closedAt }: StoredObligation) => Date.parse(closedAt ?? '')
  return cut(tasks, limit, (one, other) => closedMs(other) - closedMs(one))
}

/** Those that stay keep their order. */
function cut(
  tasks: StoredObligation[],
  limit: number,
  compare: (one: StoredObligation, other: StoredObligation) => number,
) {
  if (tasks.length <= limit) return tasks
  const kept = new Set([...tasks].sort(compare).slice(0, limit))
  return tasks.filter((task) => kept.has(task))
}

function firstDay({ due, scheduledFor }: StoredObligation) {
  const days = [due?.date, scheduledFor].filter((day) => day != null)
  // After every date.
  return days.sort()[0] ?? '~'
}
