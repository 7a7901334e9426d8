/*
 * Turns the progress of a run into its final result. Unfinished targets are first split by whether
 * their day can still be prepared: current ones are reported as failed, the others as expired. The
 * numbers of these decide the outcome, and the outcome then decides which summary is written and
 * whether a problem is reported.
 */
import type { RoutineHandlerResult } from '../../routines/handlers/RoutineHandler.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { allowsAutomaticRetry } from '../../shared/routines/allowsAutomaticRetry.ts'
import { dateOfTarget } from '../calendar/calendarCoverage.ts'
import type { BriefingProgress } from './BriefingProgress.ts'
import { plural, shortDayName } from './briefingDayNames.ts'

interface Days {
  /** Of the unfinished dates, those that can still be prepared. */
  current: readonly string[]
  /** Targets whose days were over before. */
  expired: readonly string[]
  /**
   * Reported when no unfinished target has a problem of its own.
   */
  fallbackProblem: RoutineProblem
}

/** What a run has done, once no date is left for another turn. */
export function concludeBriefings(
  progress: BriefingProgress,
  { current, expired: expiredBefore, fallbackProblem }: Days,
): RoutineHandlerResult {
  // Targets are dates or calendar accounts; both are judged by the day they belong to.
  const isCurrent = (target: string) => current.includes(dateOfTarget(target))
  const failed = progress.datesIn('failed')
  const blocked = progress.datesIn('blocked')
  const retried = progress.datesIn('retry')
  const calendars = progress.calendarTargets('failed')
  const unfinished = [...failed, ...blocked, ...retried, ...calendars]
  const failedTargetIds = unfinished.filter(isCurrent)
  const expired = [
    ...new Set([...expiredBefore, ...unfinished.filter((target) => !isCurrent(target))]),
  ]
  const completed = progress.datesIn('completed')
  // Expired targets count as limited coverage, so a summary can't pass over them. The set counts a
  // date once even if it is in both.
  const limited = new Set([...progress.limited, ...expired])
  const [stillFailed, stillBlocked] = [failed.filter(isCurrent), blocked.filter(isCurrent)]
  const outcome = outcomeOf({
    completed: completed.length,
    failed: stillFailed.length,
    blocked: stillBlocked.length,
    unfinished: failedTargetIds.length,
  })
  const { revisions, outcomes } = progress
  const problems = [...outcomes.values()].flatMap(({ targetId, problem }) =>
    problem ? [[targetId, problem] as const] : [],
  )
  // Expired targets are also listed as completed. If one date is completed and another has
  // expired, nothing is left unfinished, and the outcome is "completed" with limited coverage.
  return {
    outcome,
    summary:
      outcome === 'completed'
        ? summaryOfCompleted(progress, { completed, isLimited: limited.size > 0 })
        : summaryOfUnfinished(completed.length, failedTargetIds),
    problem: outcome === 'completed' ? null : problemOf(progress, failedTargetIds, fallbackProblem),
    counts: {
      dates: progress.total,
      completed: completed.length,
      blocked: stillBlocked.length,
      failed: stillFailed.length,
      limitedCoverage: limited.size,
      expired: expired.length,
      reused: progress.reused,
      rebuilt: progress.rebuilt,
    },
    failedTargetIds,
    completedTargetIds: [
      ...new Set([...completed, ...expired, ...progress.calendarTargets('completed')]),
    ],
    outputReferences: progress.datesWithBriefing(),
    outputRevisions: revisions,
    targetProblems: Object.fromEntries(problems),
    targetObservedAt: Object.fromEntries(
      [...outcomes.values()].map(({ targetId, observedAt }) => [targetId, observedAt]),
    ),
  }
}

/**
 * `unfinished` also covers dates to be retried and failed calendars, so it can exceed `failed` and
 * `blocked` together.
 */
interface Found {
  completed: number
  failed: number
  blocked: number
  unfinished: number
}

function outcomeOf({ completed, failed, blocked, unfinished }: Found) {
  if (!unfinished) return 'completed'
  // With nothing but retries or calendars open, the outcome is "partial" even when no date is
  // completed.
  if (!failed && !blocked) return 'partial'
  if (completed) return 'partial'
  // No date is completed here. One failed and one blocked date give "failed"; "blocked" needs all
  // of the hard cases to be blocked.
  return failed ? 'failed' : 'blocked'
}

function summaryOfCompleted(
  { empty, reused, rebuilt }: BriefingProgress,
  { completed, isLimited }: { completed: string[]; isLimited: boolean },
) {
  // `every` holds for an empty list, hence the check of the length. With limited coverage, nobody
  // can say that there were no meetings.
  if (completed.length && !isLimited && completed.every((date) => empty.has(date))) {
    const days = completed.map(shortDayName).join(', ')
    return `Calendars checked for ${days}. No external meetings need briefing.`
  }
  const limits = isLimited ? ' with limited coverage' : ''
  const briefings = plural(completed.length, 'daily briefing')
  return `${briefings} checked${limits}; ${reused} meeting briefs reused, ${rebuilt} prepared.`
}

function summaryOfUnfinished(completed: number, targets: readonly string[]) {
  // A date and a calendar account of the same day are named once.
  const days = [...new Set(targets.map(dateOfTarget))].map(shortDayName).join(', ')
  return `${plural(completed, 'date')} complete; unfinished: ${days}. Saved briefings are kept.`
}

/** The one that needs the user, if there is one. */
function problemOf(
  progress: BriefingProgress,
  targets: readonly string[],
  fallback: RoutineProblem,
): RoutineProblem {
  const known = targets.flatMap((target) => {
    const problem = progress.problemOf(target)
    return problem ? [{ target, problem }] : []
  })
  const retried = known
    .filter(({ problem }) => allowsAutomaticRetry(problem))
    .map(({ target }) => target)
  // A problem that won't be retried by itself goes first, then the first known one. The retry
  // fields still list the other targets that can be retried.
  const first = known.find(({ target }) => !retried.includes(target)) ?? known[0]
  return {
    ...(first?.problem ?? fallback),
    ...(first && { automaticRetry: retried.length > 0, automaticRetryTargetIds: retried }),
  }
}
