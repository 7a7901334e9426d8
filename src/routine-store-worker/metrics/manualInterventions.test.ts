/*
 * Checks which works and episodes are marked when the user retries a failed run or starts one that
 * settles an issue. A single failed run supplies the issue, and the works are either the root work
 * of that run or recoveries of one target. Table rows vary the work and the targets and give the
 * checkpoint fields that should be added, with null where nothing may change. The decisions are
 * called directly, without a database.
 */
import { expect, test } from 'vitest'
import { makeOccurrence, makeStepReceipt } from '../../../test/support/routineRuns.ts'
import { makeEpisode, makeWork } from '../../../test/support/supervisedWork.ts'
import {
  episodeMeasurement,
  type RecoveryEpisode,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { buildRoutineIssues } from '../../shared/routines/buildRoutineIssues.ts'
import { manualRetryIntervention, manualSettlementIntervention } from './manualInterventions.ts'

const seenAt = '2030-05-01T08:01:00.000Z'
const stepId = 'task-capture'
/**
 * Two targets fail together, so that choosing `a` alone can be told from taking the whole step.
 */
const source = makeOccurrence({
  routineIds: ['task-capture'],
  state: 'failed',
  completedAt: seenAt,
  generation: 2,
  stepReceipts: [makeStepReceipt(stepId, { outcome: 'failed', failedTargetIds: ['a', 'b'] })],
})
const issue = buildRoutineIssues([source], source.workspaceId)[0]!
const root = makeWork({ state: 'waiting', checkpoint: { occurrenceId: source.occurrenceId } })
/**
 * A `recoveryTarget` makes a work the recovery of that target. The root has none and is tied to
 * the source by its occurrence id.
 */
const recovery = (recoveryTarget: string, fields: WorkRecord['checkpoint'] = {}) =>
  makeWork({ checkpoint: { recoveryTarget, issueId: issue.id, stepId, ...fields } })

const episodeOf = (work: WorkRecord, state: RecoveryEpisode['state'] = 'recovering') =>
  makeEpisode({
    generation: work.generation,
    state,
    measurement: episodeMeasurement(work, new Date(seenAt)),
  })

const noted = { manualIntervention: true }
/**
 * The time noted for a target is when it was first seen, here the end of the only run that failed.
 */
const chosen = { ...noted, manualChoiceTargets: { a: seenAt } }

test.each<[string, WorkRecord, string[], object | null]>([
  ['chosen targets of the work itself', root, ['a'], chosen],
  ['the whole step', root, [], { ...noted, manualInterventionAll: true }],
  ['the recovery of the chosen target', recovery('a'), ['a'], noted],
  ['not the recovery of another one', recovery('b'), ['a'], null],
  ['not what the source did not complain of', root, ['c'], null],
  ['not a work that has ended', { ...root, state: 'complete' }, ['a'], null],
])('a manual retry counts for %s', (_, work, targetIds, expected) => {
  const retry = { sourceOccurrenceId: source.occurrenceId, stepId, targetIds, discovery: true }
  const run = makeOccurrence({ routineIds: ['task-capture'], trigger: 'manual', retry })
  const episode = episodeOf(work)
  const changed = manualRetryIntervention(run, work, episode, source)
  expect(changed?.work?.checkpoint).toEqual(
    expected ? { ...work.checkpoint, ...expected } : undefined,
  )
  expect(changed?.episode?.measurement?.manualIntervention).toBe(expected ? true : undefined)
  // Once the episode is resolved, the same retry must change nothing, even in the rows that expect
  // a mark above.
  expect(manualRetryIntervention(run, work, episodeOf(work, 'resolved'), source)).toBeNull()
})

test.each<[string, WorkRecord, object | null]>([
  ['the work itself', root, chosen],
  ['the recovery of the target', recovery('a'), {}],
  ['not its recovery after an earlier failure', recovery('a', { firstSeen: 'earlier' }), null],
  ['not the recovery of another target', recovery('b'), null],
])('what a manual run has settled counts for %s', (_, work, expected) => {
  // The generation must equal that of the works, or no row could yield an intervention.
  const run = makeOccurrence({ trigger: 'manual', generation: 2 })
  const { workspaceId, id: issueId } = issue
  const settlement = { workspaceId, issueId, targetId: 'a', completedAt: seenAt }
  const changed = manualSettlementIntervention(run, settlement, issue, work, episodeOf(work))
  expect(changed && { ...(changed.work ?? work).checkpoint }).toEqual(
    expected && { ...work.checkpoint, ...expected },
  )
  expect(changed?.episode?.revision).toBe(expected ? 1 : undefined)
})
