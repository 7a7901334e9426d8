/*
 * Picks ids, problems, times and event counts out of the outcomes of refreshed targets.
 */
import type { RoutineProblem, TargetOutcome } from '../../shared/records/routineProgress.ts'

export function idsOf(outcomes: TargetOutcome[], wanted: TargetOutcome['outcome']) {
  return outcomes.filter(({ outcome }) => outcome === wanted).map(({ targetId }) => targetId)
}

/**
 * To be called only for outcomes that have a problem: the assertion checks nothing at run time.
 */
export function problemEntry({
  targetId,
  problem,
}: TargetOutcome): readonly [string, RoutineProblem] {
  return [targetId, problem!]
}

export function observationTimes(outcomes: TargetOutcome[]) {
  return Object.fromEntries(outcomes.map(({ targetId, observedAt }) => [targetId, observedAt]))
}

export function eventsOf(outcomes: TargetOutcome[]) {
  // An outcome without an event count adds 0.
  return outcomes.reduce((sum, { counts }) => sum + (counts.events ?? 0), 0)
}
