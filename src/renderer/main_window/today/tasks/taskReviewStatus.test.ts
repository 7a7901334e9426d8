/*
 * Checks the line that taskReviewStatus gives for mixes of running routines, waiting routines and
 * set-up jobs. A case states only what differs from an active set-up with an empty queue and no
 * jobs. The test body turns that into a queue and a journey and compares the answer exactly. The
 * three texts are written out again here, so a changed wording in the function fails these cases.
 */
import { expect, test } from 'vitest'
import type { RoutineQueueView } from '../../../../shared/records/routineOverview.ts'
import type { SetupJourney } from '../../../../shared/records/setupJourney.ts'
import { taskReviewStatus } from './taskReviewStatus.ts'

interface Case {
  name: string
  running?: string[]
  /** Routines that wait, and why. */
  queued?: Record<string, string>
  /**
   * Spread last over the default journey, so a null given here replaces the default anchor.
   */
  setup?: Partial<Record<'lifecycle' | 'reviewPausedAt' | 'initialAnchor', string | null>>
  /** The states of the set-up's jobs. */
  jobs?: Record<string, string>
  expected: string | null
}

const finding = 'Finding tasks…'
const next = 'Task review queued'
const waiting = 'Waiting for email review…'

test.each<Case>([
  { name: 'it runs', running: ['task-capture'], expected: finding },
  { name: 'it is next', queued: { 'task-capture': 'capacity' }, expected: next },
  { name: 'it is due another time', queued: { 'task-capture': 'scheduled' }, expected: null },
  { name: 'mail is read', running: ['email-triage'], expected: waiting },
  {
    name: 'the set-up is paused',
    running: ['email-triage'],
    setup: { lifecycle: 'paused' },
    expected: null,
  },
  {
    name: 'the set-up reads mail',
    jobs: { 'commitments-recent': 'pending', 'email-recent': 'running' },
    expected: waiting,
  },
  {
    name: 'the set-up has read it',
    jobs: { 'commitments-recent': 'pending', 'email-recent': 'completed' },
    expected: next,
  },
  {
    name: 'the set-up goes further back',
    jobs: {
      'commitments-recent': 'completed',
      'email-recent': 'completed',
      'commitments-history-30': 'running',
    },
    expected: finding,
  },
  {
    name: 'the set-up has not begun',
    setup: { initialAnchor: null },
    jobs: { 'commitments-recent': 'pending' },
    expected: null,
  },
  {
    name: 'the job is put off',
    queued: { 'other of commitments-recent': 'paused' },
    jobs: { 'commitments-recent': 'queued' },
    expected: null,
  },
])('$name', ({ running = [], queued = {}, setup, jobs = {}, expected }) => {
  // An id such as 'other of commitments-recent' keeps its full text as routine id but gives the
  // occurrence id 'commitments-recent'. A job can then be matched by its occurrence alone.
  const occurrence = (routineId: string) => ({
    occurrenceId: routineId.replace('other of ', ''),
    routineIds: [routineId],
  })
  const queue = {
    running: running.map(occurrence),
    queued: Object.entries(queued).map(([routineId, waitingReason]) => ({
      occurrence: occurrence(routineId),
      waitingReason,
    })),
  } as unknown as RoutineQueueView
  // A job's routineOccurrenceId is its kind, which ties it to a queued occurrence of that name.
  const journey = {
    lifecycle: 'active',
    reviewPausedAt: null,
    initialAnchor: '2026-03-01',
    jobs: Object.entries(jobs).map(([kind, state]) => ({ kind, state, routineOccurrenceId: kind })),
    ...setup,
  } as unknown as SetupJourney
  expect(taskReviewStatus(journey, queue)).toBe(expected)
})
