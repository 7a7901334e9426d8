import { compareTexts } from '../../shared/compareTexts.ts'
import type { StoredObligation } from '../../shared/records/tasks.ts'
import { latestTasks } from './latestTasks.ts'

/** The open tasks that are due or planned first, when there are more than a list can hold. */
export function cutOpen(tasks: StoredObligation[], limit: number) {
  if (tasks.length <= limit) return tasks
  const first = [...tasks].sort((one, other) => compareTexts(firstDay(one), firstDay(other)))
  return keep(tasks, first.slice(0, limit))
}

/** The tasks that were done last. */
export function cutCompleted(tasks: StoredObligation[], limit: number) {
  if (tasks.length <= limit) return tasks
  return keep(
    tasks,
    latestTasks(tasks, limit, ({ closedAt }) => closedAt ?? ''),
  )
}

/** In the order that they had. */
function keep(tasks: StoredObligation[], chosen: StoredObligation[]) {
  const kept = new Set(chosen)
  return tasks.filter((task) => kept.has(task))
}

function firstDay({ due, scheduledFor }: StoredObligation) {
  const days = [due?.date, scheduledFor].filter((day) => day != null)
  // After every date.
  return days.sort()[0] ?? '~'
}
