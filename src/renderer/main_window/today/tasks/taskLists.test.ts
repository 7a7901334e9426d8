/*
 * Checks under which heading a task stands, on which day it is shown and how urgent it is. The
 * first three tests share one list of tasks, each made to meet a different rule, with today fixed
 * on the Wednesday of a week that starts on Monday. They compare the texts of the tasks, and the
 * order counts, as each group keeps the order of the list.
 */
import { expect, test } from 'vitest'
import type { ObligationView } from '../../../../shared/records/tasks.ts'
import {
  groupTasksForDisplay,
  isCarriedTask,
  taskDueSignal,
  tasksForLocalDate,
  taskWeekDay,
} from './taskLists.ts'

const monday = '2026-03-09'
const today = '2026-03-11'
const due = (date: string) => ({ date, time: null, timezone: null })

/** What the lists look at; the text names the task. */
const makeTask = (text: string, fields: Partial<ObligationView> = {}) =>
  ({
    text,
    state: 'open',
    scope: 'personal',
    direction: 'self_assigned',
    due: null,
    scheduledFor: null,
    // Yesterday evening in New York.
    committedAt: '2026-03-11T01:00:00Z',
    ageDays: 1,
    ...fields,
  }) as ObligationView

const texts = (tasks: readonly ObligationView[]) => tasks.map(({ text }) => text)

/**
 * Two tasks have dates that pull apart. "late" is past due by its due date, though it is planned
 * for tomorrow. "planned yesterday, due later" is not late, because the due date decides that, and
 * with its plan over it stands on 2026-03-13.
 */
const tasks = [
  makeTask('late', { due: due('2026-03-10'), scheduledFor: '2026-03-12' }),
  makeTask('planned too early', { scheduledFor: '2026-03-09', direction: 'owed_by_user' }),
  makeTask('due today', { due: due(today), scope: 'interpersonal', direction: 'owed_by_user' }),
  makeTask('planned today, due later', { due: due('2026-03-13'), scheduledFor: today }),
  makeTask('planned yesterday, due later', {
    due: due('2026-03-13'),
    scheduledFor: '2026-03-10',
    direction: 'owed_to_user',
  }),
  makeTask('undated project', { scope: 'project' }),
  makeTask('tomorrow', { scheduledFor: '2026-03-12', direction: 'owed_to_user' }),
  makeTask('carried', { committedAt: '2026-03-09T01:00:00Z', ageDays: 3 }),
]

test('tasks stand below the heading that says why they matter', () => {
  const shown = (isCompact: boolean) =>
    groupTasksForDisplay(tasks, today, isCompact).map(({ name, items }) => [name, ...texts(items)])
  // In the compact form a task without a date goes to "To do" before its direction or scope is
  // looked at, so no "Projects" heading is left.
  expect(shown(true)).toEqual([
    ['Past due', 'late', 'planned too early'],
    ['To do', 'undated project', 'carried'],
    ['You owe', 'due today'],
    ['Owed to you', 'planned yesterday, due later', 'tomorrow'],
    ['Personal', 'planned today, due later'],
  ])
  // Without "To do" the first three headings are "Past due", "You owe" and "Owed to you". The
  // slice skips them to show where the undated tasks go instead.
  expect(shown(false).slice(3)).toEqual([
    ['Personal', 'planned today, due later', 'carried'],
    ['Projects', 'undated project'],
  ])
})

test('a day has its own tasks, and today also those that are late or without a date', () => {
  const on = (date?: string) => texts(tasksForLocalDate({ open: tasks, localDate: today }, date))
  const others = ['tomorrow', 'planned yesterday, due later']
  // Without a date the function takes today, which also gathers the late and the undated tasks.
  expect(on()).toEqual(texts(tasks).filter((text) => !others.includes(text)))
  // "late" is planned for this day too, but what is past due belongs to today alone.
  expect(on('2026-03-12')).toEqual(['tomorrow'])
  expect(on('2026-03-13')).toEqual(['planned yesterday, due later'])
  // Empty although three tasks touch this day: "late" was due then and "undated project" was
  // agreed then, but both belong to today, and the one planned for it has moved to its due date.
  expect(on('2026-03-10')).toEqual([])
})

test('the week shows each task on one day', () => {
  const week = { localDate: today, weekStart: monday }
  // Undated tasks are placed by their age. One day before 2026-03-11 is 2026-03-10; three days
  // before is 2026-03-08, which lies ahead of the week and is raised to Monday.
  expect(Object.fromEntries(tasks.map((task) => [task.text, taskWeekDay(task, week)]))).toEqual({
    late: '2026-03-12',
    'planned too early': monday,
    'due today': today,
    'planned today, due later': today,
    'planned yesterday, due later': '2026-03-13',
    'undated project': '2026-03-10',
    tomorrow: '2026-03-12',
    carried: monday,
  })
  // "undated project" has no date either, but it was agreed within this week, so it is not
  // carried.
  expect(texts(tasks.filter((task) => isCarriedTask(task, week)))).toEqual(['carried'])
})

test.each([
  { date: '2026-03-10', signal: 'danger' },
  { date: today, signal: 'attention' },
  { date: '2026-03-12', signal: 'neutral' },
])('a task due on $date is $signal', ({ date, signal }) => {
  // The due and the planned date have to give the same signal when each stands alone. A task that
  // is done, or a today that is not known, makes it neutral whatever the date.
  expect(taskDueSignal(makeTask('due', { due: due(date) }), today)).toBe(signal)
  expect(taskDueSignal(makeTask('planned', { scheduledFor: date }), today)).toBe(signal)
  expect(taskDueSignal(makeTask('done', { due: due(date), state: 'done' }), today)).toBe('neutral')
  expect(taskDueSignal(makeTask('due', { due: due(date) }), null)).toBe('neutral')
})
