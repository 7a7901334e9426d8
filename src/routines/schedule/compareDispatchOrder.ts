import { compareTexts } from '../../shared/compareTexts.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { freshnessTargets } from '../../shared/records/routineProgress.ts'
import { waitingSince } from '../../shared/routines/dispatchTurns.ts'
import { isAskedFor } from '../../shared/routines/occurrenceAdmission.ts'

/** Kinds of waiting runs, the most urgent first. */
const Urgency = {
  askedFor: 0,
  /** A meeting starts soon. */
  meeting: 1,
  /** What the user looks at should have been fresh by now. */
  overdue: 2,
  waitedLong: 3,
  setup: 4,
  other: 5,
} as const

const longWaitMs = 30 * 60_000
const lateMailWaitMs = 2 * 60_000

/**
 * Which of two waiting runs goes first. Each run is measured by itself and the measures are compared
 * one after the other: a rule that only held for some pairs could send three runs round in a circle.
 */
export function compareDispatchOrder(
  one: RoutineOccurrence,
  other: RoutineOccurrence,
  now: Date,
): number {
  const measures = measuresOf(other, now.getTime())
  const difference = measuresOf(one, now.getTime())
    .map((measure, i) => measure - measures[i]!)
    .find((difference) => difference !== 0)
  return difference ?? compareTexts(one.occurrenceId, other.occurrenceId)
}

function measuresOf(occurrence: RoutineOccurrence, now: number) {
  const { dispatch, setup } = occurrence
  const dueAt = Date.parse(occurrence.scheduledFor)
  const urgency = urgencyOf(occurrence, now)
  return [
    dueAt > now ? 1 : 0,
    urgency,
    urgency === Urgency.meeting ? Date.parse(liveDemand(occurrence, now)!.deadlineAt) : 0,
    urgency === Urgency.setup ? setupRank(occurrence) : 0,
    waitingSince(occurrence),
    dispatch?.turn ?? 0,
    setup?.sequence ?? 0,
    dueAt,
  ]
}

function urgencyOf(occurrence: RoutineOccurrence, now: number) {
  if (isAskedFor(occurrence)) {
    return hasBegun(occurrence) ? Urgency.waitedLong : Urgency.askedFor
  }
  const demand = liveDemand(occurrence, now)
  if (demand?.kind === 'deliverable') return Urgency.meeting
  if (demand && Date.parse(demand.deadlineAt) <= now) return Urgency.overdue

  const waitedMs = occurrence.dispatch ? now - waitingSince(occurrence) : 0
  if (waitedMs >= longWaitMs) return Urgency.waitedLong
  if (occurrence.setup) return Urgency.setup
  const isLateMail = waitedMs >= lateMailWaitMs && isLateMailCheck(occurrence, now)
  return isLateMail ? Urgency.waitedLong : Urgency.other
}

function liveDemand({ dispatch, demand }: RoutineOccurrence, now: number) {
  return [dispatch?.demand, demand].find((one) => one && Date.parse(one.expiresAt) > now)
}

/** Whether the rest of an e-mail check is so late that the user may miss something. */
function isLateMailCheck(occurrence: RoutineOccurrence, now: number) {
  return (
    occurrence.routineIds.includes('email-triage') &&
    (hasBegun(occurrence) || occurrence.retry?.automatic === true) &&
    now - Date.parse(occurrence.scheduledFor) >= freshnessTargets['email-triage'].soft
  )
}

/** Whether a run had a turn already, and waits for the next one. */
function hasBegun({ dispatch, continuation }: RoutineOccurrence) {
  return dispatch ? dispatch.turn > 0 : continuation !== undefined
}

/** Tasks first, then from the latest history to the oldest. */
function setupRank({ routineIds, setup }: RoutineOccurrence) {
  if (routineIds.includes('task-capture')) return 0
  return { current: 1, recent: 2, extended: 3 }[setup!.phase]
}
