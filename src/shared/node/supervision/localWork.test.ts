/*
 * Checks when a finished run proves the local memory changes of its work, and when that proof
 * leads to an integrity notice. Both tests share one work in the reconcile state. makeRun builds a
 * run that matches it, so a table row overrides just the field that breaks the match. The second
 * test adds an episode and an incident that point at the same work.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../../test/support/routineRuns.ts'
import { makeEpisode, makeIncident, makeWork } from '../../../../test/support/supervisedWork.ts'
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import type { StepReceipt } from '../../records/routineProgress.ts'
import { localIntegrityIssue, localWorkVerified } from './localWork.ts'

const work = makeWork({
  routineId: 'memory-tidy-daily',
  providerId: 'workspace',
  state: 'reconcile',
  expectedRevisions: { memoryJournal: '1' },
  checkpoint: { occurrenceId: 'run-1', dispatchTurn: 1 },
})
/**
 * Work id and generation are taken from the work itself, because a receipt that names another of
 * either doesn't count as verified.
 */
const verification: StepReceipt['verification'] = {
  workId: work.id,
  generation: work.generation,
  evidenceRevision: '1',
  checkedAt: '2030-05-01T08:01:00.000Z',
  status: 'verified',
}
const tidied = makeStepReceipt('memory-tidy-daily', { verification })
const makeRun = (fields: Partial<RoutineOccurrence> = {}) =>
  makeOccurrence({
    routineIds: ['memory-tidy-daily'],
    generation: work.generation,
    state: 'completed',
    dispatch: { queuedAt: '2030-05-01T08:00:00.000Z', startedAt: null, turn: 1 },
    stepReceipts: [tidied],
    ...fields,
  })

// The first row overrides nothing and is the one that passes. Turn 2 fails against the
// checkpoint's turn 1. In the last row the routine's own receipt is fine, but the trash-retention
// receipt is verified for generation 1, and a routine whose id starts with "memory-" needs its
// upkeep verified for the generation of the work too.
test.each<[string, boolean, Partial<RoutineOccurrence>]>([
  ['verified', true, {}],
  ['of a later turn', false, { dispatch: { ...makeRun().dispatch!, turn: 2 } }],
  ['still waiting', false, { state: 'queued' }],
  ['without a receipt', false, { stepReceipts: [] }],
  ['unverified', false, { stepReceipts: [{ ...tidied, verification: undefined }] }],
  [
    'with upkeep of an older generation',
    false,
    {
      stepReceipts: [
        tidied,
        makeStepReceipt('trash-retention', { verification: { ...verification, generation: 1 } }),
      ],
    },
  ],
])('local work of a run that is %s: %s', (_, expected, fields) => {
  expect(localWorkVerified(makeRun(fields), work)).toBe(expected)
})

test('a notice tells of verified work whose changes cannot be compared', () => {
  const at = '2030-05-01T09:00:00.000Z'
  const episode = makeEpisode({
    generation: work.generation,
    state: 'reconcile',
    failures: [{ at, shape: '', strategy: 'resume' }],
  })
  // The id has to be the workspace and the dependency key joined by a colon, or no notice appears.
  // The acknowledged escalation equals the current one, which is why the notice is expected to be
  // dismissed.
  const incident = makeIncident({
    id: `${work.workspaceId}:${episode.dependencyKey}`,
    dependencyKey: episode.dependencyKey,
    escalation: 'integrity',
    acknowledgedEscalation: 'integrity',
  })
  expect(localIntegrityIssue(makeRun(), work, episode, incident)).toMatchObject({
    id: 'completion-reconciliation:work-1',
    lastSeenAt: at,
    dismissed: true,
    problem: { supervision: { incidentIds: [incident.id], materialImpact: 'integrity' } },
  })
  // A resolved incident closes the notice even though work, run and episode still match.
  const resolved = { ...incident, state: 'resolved' as const }
  expect(localIntegrityIssue(makeRun(), work, episode, resolved)).toBe(null)
})
