/*
 * Marks the works and episodes that the user has helped along. There are two occasions, a manual
 * retry and a settlement earned by a manual run, and each hands `record` a function that decides
 * on one work. `record` finds the works linked to the source runs, reads the episode of each
 * work's present generation and saves what was decided. Work and episode are saved one after the
 * other, so the surrounding write is what holds them together.
 */
import type { IssueSettlement } from '../../shared/node/routineStore/issueSettlement.ts'
import {
  choiceOf,
  type Intervention,
  withChoice,
  withFlag,
} from '../../shared/node/supervision/manualChoices.ts'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { hasEnded, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { buildRoutineIssues } from '../../shared/routines/buildRoutineIssues.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { linkedWorks } from '../work/linkedWorks.ts'

// Where the user has stepped in, a recovery that ends well doesn't count as one without help.

/** Notes, inside a write, that the user has a failed run tried again. */
export function recordManualRetry(database: RoutineDatabase, run: RoutineOccurrence) {
  if (run.trigger !== 'manual' || !run.retry) return
  // If the source can't be read, a retry of chosen targets marks no root work, as there is nothing
  // to check the targets against. A retry of the whole step still does.
  const [source] = database.readRuns([run.retry.sourceOccurrenceId])
  record(database, run.workspaceId, [run.retry.sourceOccurrenceId], (work, episode) =>
    manualRetryIntervention(run, work, episode, source?.run ?? null),
  )
}

/** Notes, inside a write, that a run which the user started has done what a notice complains of. */
export function recordManualSettlement(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  settlement: IssueSettlement,
  issue: RoutineIssue,
) {
  record(database, issue.workspaceId, sourceRuns(issue, settlement.targetId), (work, episode) =>
    manualSettlementIntervention(run, settlement, issue, work, episode),
  )
}

/**
 * `recoveryTarget` tells the works apart: a string is the recovery of one target, null a recovery
 * without a target, and undefined the root work. Just the root needs the choice written out,
 * because it may answer for several targets.
 */
export function manualRetryIntervention(
  { trigger, workspaceId, routineIds, retry }: RoutineOccurrence,
  work: WorkRecord,
  episode: RecoveryEpisode | null,
  source: RoutineOccurrence | null,
): Intervention | null {
  if (trigger !== 'manual' || !retry || hasEnded(work)) return null
  if (work.workspaceId !== workspaceId || work.routineId !== routineIds[0]) return null
  const { stepId, recoveryTarget } = work.checkpoint
  if (stepId !== undefined && stepId !== retry.stepId) return null
  if (typeof recoveryTarget === 'string' && !retry.targetIds.includes(recoveryTarget)) return null
  // A recovery without a target is meant if the retry discovers or names no targets, which stands
  // for the whole step.
  if (recoveryTarget === null && !retry.discovery && retry.targetIds.length) return null

  let choice: Record<string, unknown> = {}
  if (recoveryTarget === undefined) {
    const chosen = retry.targetIds.length ? chosenTargets(work, retry, source) : 'all'
    if (!chosen) return null
    choice = choiceOf(work, chosen)
  }
  const changed = withChoice(work, choice)
  // Without a measured episode of this generation, the mark goes on the work alone.
  if (episode?.generation !== work.generation || !episode.measurement) return changed
  // An episode that is over keeps its outcome, and the mark on the work is dropped with it.
  if (episode.state === 'resolved' || episode.state === 'cancelled') return null
  return withFlag(changed, episode)
}

/**
 * Unlike a retry, a settlement counts just for works of the run's own generation, where a run
 * without one is taken as 0.
 */
export function manualSettlementIntervention(
  { trigger, generation = 0 }: RoutineOccurrence,
  { workspaceId, issueId, targetId }: IssueSettlement,
  issue: RoutineIssue,
  work: WorkRecord,
  episode: RecoveryEpisode | null,
): Intervention | null {
  if (trigger !== 'manual' || hasEnded(work) || work.generation !== generation) return null
  if (work.workspaceId !== workspaceId || work.routineId !== issue.routineId) return null
  const isOver = episode?.state === 'resolved' || episode?.state === 'cancelled'
  if (episode && (isOver || episode.generation !== work.generation)) return null

  const { recoveryTarget, firstSeen, occurrenceId, ...checkpoint } = work.checkpoint
  const firstSeenAt = firstSeenOf(issue, targetId)
  const isRoot = recoveryTarget === undefined
  // The root is meant if it belongs to a run the issue was last seen in. A recovery must match in
  // target, issue and first sighting, so one begun for an earlier failure of the same target isn't
  // credited with this one.
  const isMeant = isRoot
    ? sourceRuns(issue, targetId).some((id) => id === occurrenceId)
    : recoveryTarget === targetId &&
      checkpoint.issueId === issueId &&
      (firstSeen === undefined || firstSeen === firstSeenAt)
  if (!isMeant) return null

  const isWhole = targetId === null || !isRoot
  const chosen = isWhole ? 'all' : { [targetId]: firstSeenAt }
  // A recovery with a measured episode is marked there and its work stays unchanged; without a
  // measurement, the work has to carry the note.
  const isNoted = isRoot || !episode?.measurement
  return withFlag(isNoted ? withChoice(work, choiceOf(work, chosen)) : null, episode)
}

/** The targets of a retry that its source complains of, with when each was first seen. */
function chosenTargets(
  work: WorkRecord,
  { sourceOccurrenceId, stepId, targetIds }: NonNullable<RoutineOccurrence['retry']>,
  source: RoutineOccurrence | null,
) {
  if (source?.occurrenceId !== sourceOccurrenceId) return null
  // The issue is rebuilt from the source alone, so later runs can't add targets. If the source
  // failed on a and b and the retry names a and c, just a is chosen.
  const issue = buildRoutineIssues([source], work.workspaceId).find(
    (issue) => issue.routineId === work.routineId && issue.stepId === stepId,
  )
  const chosen = issue?.targetIds.filter((id) => targetIds.includes(id))
  if (!issue || !chosen?.length) return null
  return Object.fromEntries(chosen.map((id) => [id, firstSeenOf(issue, id)]))
}

/**
 * The time of the whole issue stands in where the target has none of its own.
 */
function firstSeenOf({ firstSeenAt, targetFirstSeenAt }: RoutineIssue, targetId: string | null) {
  return (targetId !== null && targetFirstSeenAt?.[targetId]) || firstSeenAt
}

/** The runs in which an issue, or one target of it, was seen last. */
function sourceRuns({ occurrenceId, targetRecovery }: RoutineIssue, targetId: string | null) {
  // A target may have been seen last in another run than its issue; then both are searched,
  // otherwise the one run is named once.
  const source = targetId !== null && targetRecovery?.[targetId]?.sourceOccurrenceId
  return source && source !== occurrenceId ? [occurrenceId, source] : [occurrenceId]
}

function record(
  database: RoutineDatabase,
  workspaceId: string,
  occurrenceIds: string[],
  decide: (work: WorkRecord, episode: RecoveryEpisode | null) => Intervention | null,
) {
  const { supervision } = database
  const works = occurrenceIds.flatMap((id) => linkedWorks(database, workspaceId, id))
  // A work linked to both runs would come up twice. The map leaves one of each id, so no decision
  // is made on a record that this loop has already replaced.
  for (const work of new Map(works.map((work) => [work.id, work])).values()) {
    const [episode = null] = supervision.readMany('episode', [`${work.id}:${work.generation}`])
    const intervention = decide(work, episode)
    if (intervention?.work) supervision.save('work', intervention.work)
    if (intervention?.episode) supervision.save('episode', intervention.episode)
  }
}
