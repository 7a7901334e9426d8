/*
 * Runs canMergeOccurrence over a table of pairs of runs, each with the verdict expected of it. A
 * row names only the fields in which its pair departs from two runs over the targets a and b; the
 * function at the end builds both runs and compares them. Existing is the run that is there
 * already and added the one newly asked for. Swapping them can change the verdict, as the wider
 * and the narrower check show.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../test/support/routineRuns.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import { canMergeOccurrence } from './canMergeOccurrence.ts'

type Fields = Parameters<typeof makeOccurrence>[0]

const decision = { decisionId: 'decision-1', revision: 'a'.repeat(64), targetIds: ['a', 'b'] }
/**
 * The targets stand both on the run and in its one decision, because a refresh merges only if both
 * lists include what is asked for. With a and b existing and a added, both do; the other way
 * round, b is missing from both.
 */
const refresh = (targetIds: string[]): Fields => ({
  routineIds: ['memory-reconcile-weekly'],
  targetIds,
  maintenanceRefresh: { decisions: [{ ...decision, targetIds }] },
})
const profile = { ...defaultRunProfile('anthropic'), connectionId: 'connection-1' }
/**
 * In the row that uses this, the existing run asks with the account but its selection keeps the
 * profile without one, which hasSameProfile turns to when the requested profiles differ.
 */
const bound = { ...profile, accountScope: 'account-1' }

// The rows made from turns 0 and 1 use a routine outside MergeableRoutines, so the two runs merge
// only as long as the existing one has had no turn.
test.each<{ name: string; existing?: Fields; added?: Fields; merges: boolean }>([
  { name: 'the same targets', existing: { targetIds: ['b', 'a'] }, merges: true },
  { name: 'other targets', existing: { targetIds: ['a'] }, merges: false },
  { name: 'a run that has ended', existing: { state: 'completed' }, merges: false },
  { name: 'a run before a new policy', existing: { policyVersion: 'policy-0' }, merges: false },
  { name: 'a rebuild', existing: { rebuild: true }, merges: false },
  {
    name: 'a retry',
    existing: {
      origin: 'retry',
      retry: { sourceOccurrenceId: 'run-0', stepId: 'calendar-refresh', targetIds: ['a', 'b'] },
    },
    merges: false,
  },
  {
    name: 'a run that has meanwhile been bound to the account',
    existing: {
      requestedProfile: bound,
      runtimeBinding: { selection: profile, profile: bound, observedAt: '2030-05-01T08:00Z' },
    },
    added: { requestedProfile: profile },
    merges: true,
  },
  {
    name: 'a run with another AI',
    existing: { requestedProfile: profile },
    added: { requestedProfile: defaultRunProfile('openai') },
    merges: false,
  },
  { name: 'a wider check', existing: refresh(['a', 'b']), added: refresh(['a']), merges: true },
  { name: 'a narrower check', existing: refresh(['a']), added: refresh(['a', 'b']), merges: false },
  ...[0, 1].map((turn) => ({
    name: `a review after ${turn} turns`,
    existing: {
      routineIds: ['memory-reconcile-weekly' as const],
      dispatch: { queuedAt: '2030-05-01T08:00:00.000Z', startedAt: null, turn },
    },
    added: { routineIds: ['memory-reconcile-weekly' as const] },
    merges: turn === 0,
  })),
  {
    name: 'a whole memory review',
    existing: { routineIds: ['memory-reconcile-weekly'], targetIds: ['a'] },
    added: refresh(['a']),
    merges: false,
  },
])('whether $name does what is asked for: $merges', ({ existing, added, merges }) => {
  const targets = { targetIds: ['a', 'b'] }
  // The fields of a row come last, so that its own targetIds replace the shared ones.
  const one = makeOccurrence({ ...targets, ...existing })
  const other = makeOccurrence({ occurrenceId: 'run-2', ...targets, ...added })
  expect(canMergeOccurrence(one, other)).toBe(merges)
})
