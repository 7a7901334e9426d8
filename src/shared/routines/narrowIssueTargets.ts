/*
 * Reduces an issue to the targets that still matter and brings its words, counts and retry details
 * into line with them. narrowIssueTargets does this for a given list of remaining targets;
 * expireBriefingTargets works out that list from the date and calls it. Problems pass first
 * through renewEmailWords and then through retryRemaining. New objects are returned, and the given
 * issues stay unchanged.
 */
import { emailTriageProblem } from '../mail/emailTriageProblem.ts'
import type { RoutineIssue } from '../records/routineOverview.ts'
import type { RoutineProblem } from '../records/routineProgress.ts'
import { routineTitle } from './BuiltInRoutines.ts'
import { accountTargetRange, isCalendarDate } from './calendarTargets.ts'

/** An issue as it stands once only some of its targets are left. */
export function narrowIssueTargets(issue: RoutineIssue, remaining: string[]): RoutineIssue {
  const problem =
    issue.problem && retryRemaining(renewEmailWords(issue, issue.problem), issue, remaining)
  // Only the lengths are compared, so remaining must be a part of the issue's targets. Even if
  // none has gone, the problem may have new words or retry targets.
  if (remaining.length === issue.targetIds.length) return problem ? { ...issue, problem } : issue

  const summary = `${routineTitle(issue.routineId)}: ${describeRemaining(issue, remaining.length)}`
  const isCutOff = problem?.code === 'run-limit' || problem?.code === 'timeout'
  const keepsWords = issue.routineId === 'email-triage' && isCutOff
  const { targetFirstSeenAt, targetLastSeenAt, targetRecovery } = issue
  // A run that failed several targets counts once: with run-1 and run-2 for one target and run-2
  // for another, the count is 2. It is at least 1, even if no runs are recorded.
  const occurrenceIds = remaining.flatMap((id) => targetRecovery?.[id]?.occurrenceIds ?? [])
  return {
    ...issue,
    summary,
    targetIds: remaining,
    ...(problem && { problem: keepsWords ? problem : { ...problem, summary } }),
    ...(targetFirstSeenAt && { targetFirstSeenAt: pick(targetFirstSeenAt, remaining) }),
    ...(targetLastSeenAt && { targetLastSeenAt: pick(targetLastSeenAt, remaining) }),
    ...(targetRecovery && {
      targetRecovery: pick(targetRecovery, remaining),
      automaticRetryAttempts: attemptsOfTargets(issue, remaining),
      occurrenceCount: Math.max(1, new Set(occurrenceIds).size),
    }),
  }
}

/** The fewest automatic attempts that any of the targets has had which may still be retried. */
export function attemptsOfTargets({ targetRecovery }: RoutineIssue, targetIds: string[]) {
  // Math.min of no values is Infinity, which must not get into the issue.
  if (!targetIds.length) return 0
  // Only an explicit false rules a target out; one without a decision stays open. If a had 1
  // attempt and is ruled out while b had 2, the result is 2. If all are ruled out, all are
  // counted.
  const open = targetIds.filter((id) => targetRecovery?.[id]?.automaticRetry !== false)
  const counted = open.length ? open : targetIds
  return Math.min(...counted.map((id) => targetRecovery?.[id]?.attempts ?? 0))
}

/** Briefings of past days are of no use any more: their targets leave the issues. */
export function expireBriefingTargets(issues: RoutineIssue[], today: string | undefined) {
  if (!today) return issues
  return issues.map((issue): RoutineIssue => {
    if (issue.routineId !== 'daily-briefing') return issue
    const isPast = (targetId: string) => {
      // A target is either a date itself or an account with a range, of which the first day
      // counts. Dates written as 2030-05-01 sort as text in the order of time, so < is enough;
      // other ids fail isCalendarDate and never expire.
      const date = accountTargetRange(targetId)?.[0] ?? targetId
      return isCalendarDate(date) && date < today
    }
    const expiredTargetIds = issue.targetIds.filter(isPast)
    if (!expiredTargetIds.length) return issue
    const remaining = issue.targetIds.filter((targetId) => !isPast(targetId))
    if (remaining.length) return { ...narrowIssueTargets(issue, remaining), expiredTargetIds }
    // With every target past, the issue keeps them for display and is closed to further retries.
    return {
      ...issue,
      expiredTargetIds,
      recoveryState: 'expired',
      recovering: false,
      automaticRetryAt: null,
    }
  })
}

function renewEmailWords({ routineId }: RoutineIssue, problem: RoutineProblem): RoutineProblem {
  const { code, diagnostics } = problem
  const mayBeCutOff = code === 'run-limit' || code === 'timeout' || code === 'incomplete-coverage'
  if (routineId !== 'email-triage' || !diagnostics || !mayBeCutOff) return problem
  // Problems of work that was cut off don't name the AI provider.
  const renewed = emailTriageProblem(diagnostics, 'ready', 'AI')
  // Another finding from the diagnostics is not taken over: only a run limit or a timeout may
  // replace the problem's code and words. Its other fields, such as supervision, are kept either
  // way.
  if (renewed.code !== 'run-limit' && renewed.code !== 'timeout') return problem
  const { summary, resolution, action } = renewed
  return { ...problem, code: renewed.code, summary, resolution, action }
}

function retryRemaining(
  problem: RoutineProblem,
  { targetRecovery = {} }: RoutineIssue,
  remaining: string[],
): RoutineProblem {
  // If no target has a decision of its own, the problem's own retry fields must stand; they would
  // otherwise be overwritten with an empty list and false. With a true and b false, [a, b] gives
  // [a] and true, while [b] alone gives an empty list and false.
  const isDecided = Object.values(targetRecovery).some(
    ({ automaticRetry }) => automaticRetry !== undefined,
  )
  if (!remaining.length || !isDecided) return problem
  const automatic = remaining.filter((id) => targetRecovery[id]?.automaticRetry)
  return {
    ...problem,
    automaticRetryTargetIds: automatic,
    automaticRetry: automatic.length > 0,
  }
}

function describeRemaining({ routineId }: RoutineIssue, count: number) {
  const item = routineId === 'email-triage' ? 'email recovery item' : 'item'
  return count === 1 ? `1 ${item} remains unfinished.` : `${count} ${item}s remain unfinished.`
}

function pick<Value>(values: Record<string, Value>, keys: string[]) {
  const kept = new Set(keys)
  return Object.fromEntries(Object.entries(values).filter(([key]) => kept.has(key)))
}
