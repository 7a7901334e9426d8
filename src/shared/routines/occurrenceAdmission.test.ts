/*
 * Checks which runs count as started by the system, and which active runs must be admitted again
 * when a preference changes. Each case changes a default run or preference by a few fields. The
 * two questions belong together, since needsReadmission treats automatic runs more strictly than
 * those the user asked for.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makePreference } from '../../../test/support/routineRuns.ts'
import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { RoutinePreference } from '../records/routines.ts'
import { defaultRunProfile } from '../records/runProfiles.ts'
import { isAutomaticOccurrence, needsReadmission } from './occurrenceAdmission.ts'

const preference = makePreference()
const retry = {
  sourceOccurrenceId: 'run-0',
  stepId: 'calendar-refresh',
  targetIds: ['a'],
}

// A retry counts as automatic only if it says so: the one without the field is taken as the
// user's.
test.each<[string, Parameters<typeof makeOccurrence>[0], boolean]>([
  ['scheduled', {}, true],
  ['asked for', { trigger: 'manual' }, false],
  ['a retry by the user', { origin: 'retry', trigger: 'manual', retry }, false],
  [
    'a retry by itself',
    { origin: 'retry', trigger: 'manual', retry: { ...retry, automatic: true } },
    true,
  ],
])('whether a run is automatic that is %s', (_name, fields, expected) => {
  expect(isAutomaticOccurrence(makeOccurrence(fields))).toBe(expected)
})

const manual = { origin: 'manual', trigger: 'manual' } as const
const evidence = { sourceRevision: 'a'.repeat(64), sourceControls: { runProfile: null } }
const otherProfile = { runProfile: defaultRunProfile('openai'), profileRevision: 1 }

// A changed profile revision stops even a run that the user asked for, whereas switching the
// routine off stops only automatic ones. A new schedule alone stops nothing, nor is a run affected
// that has ended or belongs to another routine.
test.each<[string, Partial<RoutineOccurrence>, Partial<RoutinePreference>, boolean]>([
  ['another schedule', {}, { schedule: { frequency: 'hourly', minute: 9 } }, false],
  ['another AI profile', manual, otherProfile, true],
  ['another AI profile after the end', { state: 'completed' }, otherProfile, false],
  ['another AI profile of another routine', { routineIds: ['email-triage'] }, otherProfile, false],
  ['the routine switched off', {}, { enabled: false }, true],
  ['the routine switched off, but asked for', manual, { enabled: false }, false],
])('whether a run is admitted again after %s', (_name, fields, change, expected) => {
  const occurrence = makeOccurrence(fields)
  expect(needsReadmission(occurrence, preference, { ...preference, ...change })).toBe(expected)
})

test('a run for new evidence remembers the settings that it was admitted with', () => {
  const occurrence = makeOccurrence(evidence)
  // There is no previous preference to compare with, so the profile stored in sourceControls
  // decides: null still matches here, and the profile in the next case does not.
  expect(needsReadmission(occurrence, undefined, preference)).toBe(false)
  expect(needsReadmission(occurrence, undefined, { ...preference, ...otherProfile })).toBe(true)
})
