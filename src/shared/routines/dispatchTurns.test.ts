/*
 * Follows a run as it queues, starts a turn and queues again. The same dispatch record also
 * decides how long a turn may take and when memory maintenance has waited long enough to run
 * beside the user.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import type { RoutineDispatch, RoutineOccurrence } from '../records/routineOccurrence.ts'
import { isStaleIdleMaintenance } from './activeMaintenance.ts'
import { BuiltInRoutines } from './BuiltInRoutines.ts'
import { beginDispatchTurn, newDispatch, requeueDispatch } from './dispatchTurns.ts'
import { executionBudgetMs } from './executionBudget.ts'

const at = (time: string) => new Date(`2030-05-01T${time}:00.000Z`)

test('a run counts its turns and keeps its place in the queue until it queues again', () => {
  const first = beginDispatchTurn(
    makeOccurrence({ dispatch: newDispatch(at('08:00')) }),
    at('08:10'),
    'active',
  )
  expect(first.dispatch).toEqual({
    queuedAt: at('08:00').toISOString(),
    startedAt: at('08:10').toISOString(),
    turn: 1,
    maintenance: 'active',
  })
  // Queueing again moves queuedAt to 08:20 and keeps the turn count. The second turn begins
  // without active, so the mark of the first must be gone.
  const second = beginDispatchTurn(requeueDispatch(first, at('08:20')), at('08:30'))
  expect(second.dispatch).toEqual({
    queuedAt: at('08:20').toISOString(),
    startedAt: at('08:30').toISOString(),
    turn: 2,
  })
})

const localOnly = { kind: 'daily-briefing', token: 'a'.repeat(64), needsProvider: false } as const

test.each<[string, RoutineOccurrence['routineIds'], Partial<RoutineDispatch>, number]>([
  ['the sum of its routines, each once', ['email-triage', 'task-capture', 'email-triage'], {}, 50],
  ['a minute to finish saved work', ['daily-briefing'], { localContinuation: localOnly }, 1],
  ['seven minutes beside the user', ['memory-tidy-daily'], { maintenance: 'active' }, 7],
])('a turn may take %s', (_name, routineIds, dispatch, minutes) => {
  const occurrence = makeOccurrence({
    routineIds,
    dispatch: { ...newDispatch(at('08:00')), ...dispatch },
  })
  expect(executionBudgetMs(occurrence, BuiltInRoutines)).toBe(minutes * 60_000)
  // A routine without a definition has no duration to add, so the sum fails before any shorter
  // limit applies.
  expect(() => executionBudgetMs(occurrence, [])).toThrow(
    'Routine execution budget is unavailable.',
  )
})

// The default run is due at 08:00, so its wait reaches exactly 30 minutes at 08:30, which already
// counts. Queued at 08:20, it has waited only 10 minutes by then.
test.each<[string, Partial<RoutineOccurrence>, string, boolean]>([
  ['after half an hour', {}, '08:30', true],
  ['not before', {}, '08:29', false],
  ['after half an hour in the queue', { dispatch: newDispatch(at('08:20')) }, '08:30', false],
  [
    'not with a routine of another kind',
    { routineIds: ['memory-tidy-daily', 'task-capture'] },
    '09:00',
    false,
  ],
  ['not by this rule when asked for', { trigger: 'manual' }, '09:00', false],
])('memory maintenance runs beside the user %s', (_name, fields, time, expected) => {
  const occurrence = makeOccurrence({ routineIds: ['memory-tidy-daily'], ...fields })
  expect(isStaleIdleMaintenance(occurrence, BuiltInRoutines, at(time))).toBe(expected)
})
