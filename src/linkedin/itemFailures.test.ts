/*
 * Runs three failing operations over three items, each with its own list of failures, and checks
 * which items are then left out.
 */
import { expect, test } from 'vitest'
import type { LinkedInFailure } from '../shared/records/linkedIn.ts'
import { routineProblemForFailure } from '../shared/routines/routineProblem.ts'
import { isLeftOut, noteFailure } from './itemFailures.ts'

const problem = routineProblemForFailure('linkedin-messages', 'timeout')
const items = ['a', 'b', 'c'].map((item) => ({ item, revision: '1' }))

test.each([
  { name: 'what fails while others can be read', othersWentWell: true, leftOut: ['a', 'b', 'c'] },
  { name: 'one item at most while nothing can be read', othersWentWell: false, leftOut: ['a'] },
])('three runs leave out $name', ({ othersWentWell, leftOut }) => {
  const review: { failures?: LinkedInFailure[] } = {}
  for (const operation of ['1', '2', '3']) {
    expect(items.some((item) => isLeftOut(review, item))).toBe(false)
    // With othersWentWell false, only "a" meets an operation without a failure, so its count goes
    // 1, 2, 3 while "b" and "c" stay at 0.
    for (const item of items)
      noteFailure(review, { ...item, operation, problem }, { othersWentWell })
  }
  expect(items.filter((item) => isLeftOut(review, item)).map(({ item }) => item)).toEqual(leftOut)
  expect(isLeftOut(review, { item: 'a', revision: '2' })).toBe(false)
})
