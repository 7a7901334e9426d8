import type { RoutineHandlerRequest } from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { BriefingMeeting } from '../../shared/records/briefing.ts'
import type { RoutineProblem, TargetOutcome } from '../../shared/records/routineProgress.ts'
import {
  type BriefingCalendarCoverage,
  parseCalendarAccountTarget,
} from '../calendar/calendarCoverage.ts'

/** What becomes of a date in this run. */
type DateState = 'completed' | 'failed' | 'blocked' | 'retry'

/** What all turns of a run have settled so far: dates, and the calendar accounts of each. */
export class BriefingProgress {
  readonly outcomes: Map<string, TargetOutcome>
  readonly dates = new Map<string, DateState>()
  /** What proves each completed target. */
  readonly revisions: Record<string, string>
  /** Identity of the calendars that were read, by date. */
  readonly scopes: Record<string, string>
  /** Without external meetings. */
  readonly empty = new Set<string>()
  readonly limited = new Set<string>()
  readonly total: number
  processed: number
  reused: number
  rebuilt: number
  /** The briefs that are new of the date under way, which may take several turns. */
  prepared: number
  /** What the AI has finished: the only progress of a turn that doesn't come to the end of its date. */
  stages: number

  constructor({ continuation }: RoutineHandlerRequest, dateCount: number) {
    const { targetOutcomes = [], outputRevisions, sourceScopes, counts = {} } = continuation ?? {}
    this.outcomes = new Map(targetOutcomes.map((outcome) => [outcome.targetId, outcome]))
    this.revisions = { ...outputRevisions }
    this.scopes = { ...sourceScopes }
    for (const { targetId, outcome, counts: found } of targetOutcomes) {
      if (found.limitedCoverage) this.limited.add(targetId)
      if (found.empty) this.empty.add(targetId)
      if (isCalendarTarget(targetId)) continue
      const failure = found.blocked ? 'blocked' : 'failed'
      this.dates.set(targetId, outcome === 'completed' ? 'completed' : failure)
    }
    this.total = counts.dates ?? dateCount
    this.processed = counts.processed ?? this.dates.size
    this.reused = counts.reused ?? 0
    this.rebuilt = counts.rebuilt ?? 0
    this.prepared = counts.prepared ?? 0
    this.stages = counts.stages ?? 0
  }

  datesIn(...states: DateState[]) {
    return [...this.dates].filter(([, state]) => states.includes(state)).map(([date]) => date)
  }

  datesWithBriefing() {
    const saved = Object.keys(this.revisions).filter((target) => !isCalendarTarget(target))
    return [...new Set([...this.datesIn('completed'), ...saved])]
  }

  calendarTargets(wanted: TargetOutcome['outcome']) {
    return [...this.outcomes.values()]
      .filter(({ targetId, outcome }) => outcome === wanted && isCalendarTarget(targetId))
      .map(({ targetId }) => targetId)
  }

  /** Those of one date. */
  calendarOutcomes(date: string) {
    return [...this.outcomes.values()].filter(
      ({ targetId }) => parseCalendarAccountTarget(targetId)?.from === date,
    )
  }

  problemOf(target: string) {
    return this.outcomes.get(target)?.problem ?? undefined
  }

  /** How far the calendars of a date have been read. */
  takeCalendarWork(date: string, work: BriefingCalendarCoverage) {
    this.scopes[date] = work.scope
    for (const outcome of work.outcomes) {
      if (parseCalendarAccountTarget(outcome.targetId)?.from !== date) {
        throw new ProductError('validation-failed', 'Briefing calendar outcome scope changed.')
      }
      this.outcomes.set(outcome.targetId, outcome)
    }
    Object.assign(this.revisions, work.outputRevisions)
  }

  countBriefs(meetings: readonly BriefingMeeting[]) {
    const ready = meetings.filter(({ preparation }) => preparation?.status === 'ready').length
    this.rebuilt += this.prepared
    this.reused += Math.max(0, ready - this.prepared)
    this.prepared = 0
  }

  settleDate(
    date: string,
    { state, problem, now }: { state: DateState; problem: RoutineProblem | null; now: Date },
  ) {
    this.dates.set(date, state)
    this.outcomes.set(date, {
      targetId: date,
      observedAt: now.toISOString(),
      ...(problem ? { outcome: 'failed', problem } : { outcome: 'completed', problem: null }),
      counts: {
        blocked: Number(state === 'blocked'),
        limitedCoverage: Number(this.limited.has(date)),
        empty: Number(this.empty.has(date)),
      },
    })
  }

  failCalendarTarget(targetId: string, problem: RoutineProblem, now: Date) {
    this.outcomes.set(targetId, {
      targetId,
      problem,
      outcome: 'failed',
      observedAt: now.toISOString(),
      counts: { sourceAccounts: 1 },
    })
  }
}

function isCalendarTarget(targetId: string) {
  return parseCalendarAccountTarget(targetId) !== null
}
