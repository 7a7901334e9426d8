/*
 * Shows a button for each day of the week and the tasks of the chosen one. A single reading brings
 * the whole week, so choosing a day only filters what is there. Late and carried tasks stand above
 * every day, the others under the one day that `taskWeekDay` gives them.
 */
import { useState } from 'react'
import type { WeekObligations } from '../../../../shared/records/tasks.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { TaskList } from './TaskList.tsx'
import { SavedTasksNotice, UnreadTasks } from './TaskNotices.tsx'
import {
  groupTasksForDisplay,
  isCarriedTask,
  isPastDue,
  taskWeekDay,
  weekDates,
} from './taskLists.ts'
import { useTaskChanges } from './useTaskChanges.ts'
import { useTaskReading } from './useTaskReading.ts'
import styles from './WeekTasksView.module.css'

/** The days of this week, and what is left from earlier ones. */
export function WeekTasksView() {
  const { value, failure, refresh } = useTaskReading('all tasks', BridgeClient.weekObligations)
  const changes = useTaskChanges(refresh)
  /** Null stands for today, also when that is another day. */
  const [chosenDate, chooseDate] = useState<string | null>(null)
  if (!value) return <UnreadTasks failure={failure} onRetry={refresh} />

  const page = changes.over(value)
  const { localDate: today, weekStart } = page
  const date = chosenDate ?? today
  // Today is stored as null, so that the view moves along when a later reading brings a new day.
  // Its date would hold the view on the day that is over.
  const choose = (date: string) => chooseDate(date === today ? null : date)
  const dates = weekDates(weekStart)
  // A chosen day can drop out of the week: with 2026-03-13 chosen and a new week from 2026-03-16,
  // the buttons run to 2026-03-22 and none is current. The notice then leads back to today.
  return (
    <>
      <nav aria-label="Current week" className={styles.week}>
        {dates.map((day) => (
          <button
            key={day}
            type="button"
            aria-current={day === date ? 'date' : undefined}
            data-today={day === today || undefined}
            onClick={() => choose(day)}
          >
            <span>{formatTime(day, 'weekday')}</span>
            <strong>{Number(day.slice(-2))}</strong>
          </button>
        ))}
      </nav>
      {!dates.includes(date) && (
        <Notice
          action={
            <Button
              small
              onClick={() => {
                chooseDate(null)
                refresh()
              }}
            >
              Reload
            </Button>
          }
        >
          A new week has started.
        </Notice>
      )}
      <TaskList
        localDate={date}
        signalDate={today}
        groups={groupsOfDay(page, date)}
        completed={page.completed.filter(({ closedOn }) => closedOn === date)}
        notice={failure && <SavedTasksNotice onRetry={refresh} />}
        changes={changes}
        onChanged={refresh}
      />
    </>
  )
}

/** What is past due or carried stands above each day. */
function groupsOfDay(page: WeekObligations, date: string) {
  const { open, localDate: today } = page
  // Measured against today and not the chosen day, so the late tasks are the same under each
  // button.
  const late = open.filter((task) => isPastDue(task, today))
  const carried = open.filter((task) => isCarriedTask(task, page))
  // Without the first two tests a task could stand twice. One planned for 2026-03-09 with no due
  // date is late on 2026-03-11, yet its week day is still 2026-03-09, so Monday would list it
  // again.
  const ofDay = open.filter(
    (task) => !late.includes(task) && !carried.includes(task) && taskWeekDay(task, page) === date,
  )
  // The grouping has a "Past due" heading of its own, but it gets no late tasks here, so that name
  // does not come twice.
  return [
    { name: 'Past due', items: late },
    { name: 'Carried', items: carried },
    ...groupTasksForDisplay(ofDay, today, false),
  ].filter(({ items }) => items.length > 0)
}
