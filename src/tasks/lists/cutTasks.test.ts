/*
 * Checks that shortening a list picks tasks by date yet returns them in the order they came in.
 */
import { expect, test } from 'vitest'
import type { StoredObligation } from '../../shared/records/tasks.ts'
import { cutCompleted, cutOpen } from './cutTasks.ts'

test('lists that are too long keep what is due first, and what was done last', () => {
  const tasks = [4, 1, 3, 0, 2].map(
    (day) =>
      ({
        due: day ? { date: `2030-05-0${day}` } : null,
        closedAt: `2030-05-0${day + 1}T08:00:00Z`,
      }) as StoredObligation,
  )
  const [fourth, first, third, undated, second] = tasks
  // Day 1, 2 and 3 win over day 4 and the undated task, then regain their input order.
  expect(cutOpen(tasks, 3)).toEqual([first, third, second])
  expect(cutOpen(tasks, 5)).toEqual([fourth, first, third, undated, second])
  expect(cutCompleted(tasks, 2)).toEqual([fourth, third])
})
