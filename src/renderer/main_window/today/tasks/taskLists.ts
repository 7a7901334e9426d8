import {
  isUndatedTask,
  type ObligationView,
  type WeekObligations,
} from '../../../../shared/records/tasks.ts'
import { shiftLocalDate } from '../../../../shared/shiftLocalDate.ts'
import type { RowGroup } from '../../shell/elements/keepPlaces.ts'

// All dates are local ones; as texts they are in the order of time.

export const taskId = ({ obligationId }: ObligationView) => obligationId

const dateOf = ({ due, scheduledFor }: ObligationView) => due?.date ?? scheduledFor

/** How urgent a task is on a day. */
export function taskDueSignal(task: ObligationView, today: string | null) {
  const date = dateOf(task)
  if (!today || !date || task.state !== 'open' || date > today) return 'neutral'
  return date < today ? 'danger' : 'attention'
}

export const isPastDue = (task: ObligationView, today: string) =>
  taskDueSignal(task, today) === 'danger'

type Week = Pick<WeekObligations, 'localDate' | 'weekStart'>

/** Without a date, and from before this week. */
export function isCarriedTask(task: ObligationView, week: Week) {
  return task.state === 'open' && isUndatedTask(task) && committedOn(task, week) < week.weekStart
}

/** The day on which a task stands: the planned one, and once that is over the one when it is due. */
function dayOf({ scheduledFor, due }: ObligationView, today: string) {
  return scheduledFor && (scheduledFor >= today || !due) ? scheduledFor : due?.date
}

/** The day under which the week shows a task. */
export function taskWeekDay(task: ObligationView, week: Week) {
  const [, later] = [committedOn(task, week), week.weekStart].sort()
  return dayOf(task, week.localDate) ?? later!
}

export const weekDates = (weekStart: string) =>
  Array.from({ length: 7 }, (_, day) => shiftLocalDate(weekStart, day))

/** The open tasks under their headings. */
export function groupTasksForDisplay(
  tasks: readonly ObligationView[],
  signalDate: string,
  isCompact: boolean,
): RowGroup<ObligationView>[] {
  const groupOf = (task: ObligationView) => {
    if (isPastDue(task, signalDate)) return 'Past due'
    if (isCompact && isUndatedTask(task)) return 'To do'
    if (task.direction === 'owed_by_user') return 'You owe'
    if (task.direction === 'owed_to_user') return 'Owed to you'
    return task.scope === 'project' ? 'Projects' : 'Personal'
  }
  return ['Past due', 'To do', 'You owe', 'Owed to you', 'Personal', 'Projects']
    .map((name) => ({ name, items: tasks.filter((task) => groupOf(task) === name) }))
    .filter(({ items }) => items.length > 0)
}

/** The open tasks of one day. What is past due or has no date belongs to today alone. */
export function tasksForLocalDate(
  { open, localDate: today }: Pick<WeekObligations, 'open' | 'localDate'>,
  date = today,
) {
  return open.filter((task) => {
    if (isUndatedTask(task) || isPastDue(task, today)) return date === today
    return dayOf(task, today) === date
  })
}

/** By the age, for the time itself is that of another zone: in the evening it may have tomorrow's date. */
const committedOn = ({ ageDays }: ObligationView, { localDate }: Week) =>
  shiftLocalDate(localDate, -ageDays)
