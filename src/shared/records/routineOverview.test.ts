/*
 * Runs whole requests through the schema and compares the path and message of each issue. The
 * accepted setup and recheck requests serve as bases, and the refused ones drop, add or alter a
 * part of them.
 */
import { expect, test } from 'vitest'
import { routineRequestSchema } from './routineOverview.ts'

const setup = {
  journeyId: 'journey-1',
  phase: 'current',
  jobId: 'job-1',
  jobKind: 'working-picture',
  sequence: 2,
}
const decision = { decisionId: 'decision-1', revision: 'a'.repeat(64), targetIds: ['a'] }
/**
 * Accepted because a refresh not marked automatic needs the manual origin, the routine is a memory
 * review, and the decision's target a is among a and b.
 */
const recheck = {
  routineId: 'memory-review-monthly',
  origin: 'manual',
  targetIds: ['a', 'b'],
  maintenanceRefresh: { decisions: [decision] },
}
/**
 * One refinement covers all four recheck refusals, so they share this path and message.
 */
const untargeted = [
  'maintenanceRefresh',
  'Recommendation refresh requires targeted memory review',
] as const

test.each([
  { name: 'plain', request: { origin: 'manual' }, issue: undefined },
  { name: 'setup', request: { origin: 'setup', setup }, issue: undefined },
  {
    name: 'setup without its job',
    request: { origin: 'setup' },
    issue: ['setup', 'Setup routine work requires setup metadata'],
  },
  {
    name: 'setup job of other work',
    request: { origin: 'normal', setup },
    issue: ['setup', 'Only setup routine work may carry setup metadata'],
  },
  { name: 'recheck', request: recheck, issue: undefined },
  {
    name: 'recheck by a routine that reviews nothing',
    request: { ...recheck, routineId: 'memory-tidy-daily' },
    issue: untargeted,
  },
  {
    name: 'recheck without targets',
    request: { ...recheck, targetIds: [] },
    issue: untargeted,
  },
  {
    name: 'recheck of a document outside the targets',
    request: { ...recheck, targetIds: ['b'] },
    issue: untargeted,
  },
  {
    name: 'automatic recheck in the user’s name',
    request: { ...recheck, maintenanceRefresh: { decisions: [decision], automatic: true } },
    issue: untargeted,
  },
])('request: $name', ({ request, issue }) => {
  // The case is spread last, so a recheck's own routineId replaces this one.
  const { error } = routineRequestSchema.safeParse({ routineId: 'working-picture', ...request })
  // A successful parse has no error, so both sides are undefined; a refused one must yield exactly
  // one issue.
  expect(error?.issues.map(({ path, message }) => [path.join('.'), message])).toEqual(
    issue && [issue],
  )
})
