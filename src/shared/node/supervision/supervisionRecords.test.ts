/*
 * Runs the records of supervised work through their rules: the counting of effects, the checks on
 * checkpoints, recovery episodes, the retention of completed works, and queued demands. The first
 * test is one sequence in which each step relies on what the earlier ones stored; the others stand
 * alone.
 */
import { expect, test } from 'vitest'
import { makeOccurrence } from '../../../../test/support/routineRuns.ts'
import { makeWork } from '../../../../test/support/supervisedWork.ts'
import { applyWriteIntent } from './applyWriteIntent.ts'
import { isQueuedDemandCurrent, queuedDemandFingerprint } from './queuedDemand.ts'
import { episodeMeasurement, recoveryEpisodeSchema } from './recoveryEpisode.ts'
import type { EffectIntent, RoutineEffect } from './workEffects.ts'
import { completionRetentionPin } from './workRecord.ts'

const now = new Date('2030-05-01T08:00:00.000Z')

const effect: RoutineEffect = {
  operation: 'write',
  beforePath: 'Notes/a.md',
  afterPath: 'Notes/a.md',
  phase: 'prepared',
  mutation: {
    schemaVersion: 1,
    mutationId: 'mutation-1',
    documentId: 'document-1',
    beforeRevision: null,
    afterRevision: 'a'.repeat(64),
    affectedPaths: ['Notes/a.md'],
    undoToken: 'undo-1',
    occurredAt: now.toISOString(),
  },
}

// The steps are ordered: `stored` and `work` carry the result of each call into the next. A call
// that throws leaves both as they were, since they are written only after `applyWriteIntent` has
// returned.
test('an effect is prepared, committed and settled, and its work counts it', () => {
  const stored = new Map<string, EffectIntent>()
  // Starts at 4 effects, so that the next one must get sequence 5 rather than 1.
  let work = makeWork({ effectSummary: { count: 4, unsettled: 0, undoable: 0 } })
  const apply = (action: Parameters<typeof applyWriteIntent>[1]) => {
    const { summary, records } = applyWriteIntent(work, action, (id) => stored.get(id) ?? null)
    for (const record of records) stored.set(record.effect.mutation.mutationId, record)
    work = { ...work, effectSummary: summary }
    return summary
  }
  expect(apply({ action: 'prepare', effect })).toEqual({ count: 5, unsettled: 1, undoable: 1 })
  expect(stored.get('mutation-1')).toMatchObject({ sequence: 5, generation: 2 })
  // The same mutation id is already stored, so a second prepare is refused instead of being
  // counted twice.
  expect(() => apply({ action: 'prepare', effect })).toThrow('is not new')

  // Has the id of the prepared mutation but another document: a commit must match what was
  // prepared, not just its id.
  const changed = { ...effect.mutation, documentId: 'document-2' }
  expect(() => apply({ action: 'commit', mutation: changed })).toThrow('inconsistent')
  apply({ action: 'commit', mutation: effect.mutation })

  // Names the same id twice on purpose: the effect must be counted as settled once, taking
  // `unsettled` from 1 to 0.
  const reconcile = {
    action: 'settle' as const,
    ids: ['mutation-1', 'mutation-1'],
    retainedIds: [],
    phase: 'reconciled' as const,
  }
  const settled = { count: 5, unsettled: 0, undoable: 0 }
  expect(apply(reconcile)).toEqual(settled)
  // Settling again in the same phase changes nothing, so it may be repeated; another phase for an
  // effect already settled is refused.
  expect(apply(reconcile)).toEqual(settled)
  expect(() => apply({ ...reconcile, phase: 'rolled-back' })).toThrow('inconsistent')

  // The effect was recorded under generation 2, so a work at generation 1 may not settle it.
  work = { ...work, generation: 1 }
  expect(() => apply(reconcile)).toThrow('inconsistent')
})

// Each row breaks one refinement of the checkpoint and expects its message. In the last, the key
// is a well-formed digest, so it is the count of 3, above the limit of 2, that is refused.
test.each([
  ['Admitted acquisition scope is invalid.', { acquisitionScopes: { a: 1 } }],
  ['Admitted runtime identity is invalid.', { runtimeBinding: {} }],
  ['Inherited AI plan reservations are invalid.', { inheritedAIPlans: { ['a'.repeat(64)]: 3 } }],
])('a work is refused: %s', (message, checkpoint) => {
  expect(() => makeWork({ checkpoint })).toThrow(message)
})

test('an episode knows the one that it continues, and cannot forgive more than was tried', () => {
  // The origin becomes the parent only if the checkpoint also has a `recoveryTarget`, for which
  // null is enough. Without that key, the same origin gives a root episode with no parent.
  const stageOrigin = { workId: 'work-0', generation: 3 }
  const measurement = episodeMeasurement(
    makeWork({ checkpoint: { recoveryTarget: null, stageOrigin } }),
    now,
  )
  expect(measurement).toMatchObject({ identity: 'work-1:2', parentEpisodeId: 'work-0:3' })
  const root = episodeMeasurement(makeWork({ checkpoint: { stageOrigin } }), now)
  expect(root.parentEpisodeId).toBeNull()

  // The numbers sit on the edge: 3 attempts and 1 local attempt make the 4 of `baseAttempts`. With
  // 2 attempts the sum is 3, and parsing throws.
  const episode = {
    id: 'work-1:2',
    workspaceId: 'workspace-1',
    workId: 'work-1',
    dependencyKey: 'admitted:work-1',
    generation: 2,
    revision: 0,
    policyVersion: 1,
    evidenceRevision: '',
    implementationRevision: 'supervised-dispatch-1',
    attempts: 3,
    localAttempts: 1,
    aiPlans: 0,
    retryWindow: { dependencyKey: 'mail', probeCount: 0, baseAttempts: 4 },
    strategy: 'resume',
    measurement,
    failures: [],
    verifiedProgress: 0,
    nextEligibleAt: now.toISOString(),
    state: 'recovering',
    completedAt: null,
  }
  expect(recoveryEpisodeSchema.parse(episode)).toMatchObject(episode)
  expect(() => recoveryEpisodeSchema.parse({ ...episode, attempts: 2 })).toThrow(
    'Recovery allowance exceeds its recorded attempts.',
  )
})

test('a completed work is kept while something of it can be undone', () => {
  const expectedRevisions = { retentionOwner: 'local-effects-1' }
  const work = makeWork({ expectedRevisions, retentionPinned: true })
  // Under this retention owner the stored `retentionPinned: true` is ignored and the answer is
  // worked out from what can be undone. Without that owner, the stored flag is returned as it
  // stands.
  expect(completionRetentionPin(work)).toBe(false)
  expect(
    completionRetentionPin({ ...work, effectSummary: { count: 1, unsettled: 0, undoable: 1 } }),
  ).toBe(true)
  expect(completionRetentionPin({ ...work, expectedRevisions: {} })).toBe(true)
})

test('a demand lapses with any change of its run, and its fingerprint is stored', () => {
  const occurrence = makeOccurrence()
  const fingerprint = queuedDemandFingerprint(occurrence)
  // Written out in full because fingerprints outlive the code that made them: computed in another
  // way, those already stored would no longer match their runs.
  expect(fingerprint).toBe('3ef3a96b475fde676e482cb7c1bd6c21e65f493624ea8922e671f7e4e3e0fb56')
  const entry = {
    occurrenceId: 'run-1',
    routineId: 'calendar-refresh' as const,
    generation: 0,
    fingerprint,
    identity: 'a'.repeat(64),
    kind: 'freshness' as const,
    deadlineAt: now.toISOString(),
    evidenceRevision: 'a'.repeat(64),
    targetIds: [],
  }
  expect(isQueuedDemandCurrent(occurrence, entry, 'workspace-1')).toBe(true)
  // Only the state differs from the run that was fingerprinted, and that is enough for the demand
  // to lapse.
  expect(isQueuedDemandCurrent({ ...occurrence, state: 'running' }, entry, 'workspace-1')).toBe(
    false,
  )
})
