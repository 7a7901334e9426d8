import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { allowsAutomaticRetry } from '../../shared/routines/allowsAutomaticRetry.ts'
import { routineProblemForFailure } from '../../shared/routines/routineProblem.ts'
import { sourceUnavailableProblem } from '../../shared/routines/sourceUnavailableProblem.ts'
import type { CalendarAccountFailure, CalendarRefreshResult } from './CalendarRefresh.ts'

const routineId = 'calendar-refresh'
const title = 'Calendar Refresh '

export const connectorNames = {
  'google-calendar': 'Google Calendar',
  'microsoft-calendar': 'Microsoft Calendar',
}

/** What the user reads of one failed account. */
function problemOfFailure(
  { code, retryNotBefore }: CalendarAccountFailure,
  providerId: string,
): RoutineProblem {
  if (code === 'source-unavailable') return sourceUnavailableProblem(routineId)
  return {
    ...routineProblemForFailure(routineId, code, true, providerId),
    // A calendar that refuses its reader counts as blocked; this is the AI itself.
    ...(code === 'authentication' && { cause: { stage: 'runtime', code, count: 1 } }),
    ...(retryNotBefore && { retryNotBefore }),
  }
}

/** The problem of each account that has one, by the account's id. */
export function accountProblems(
  { failed, failures, deferredAccounts }: CalendarRefreshResult,
  providerId: string,
) {
  const problems = new Map<string, RoutineProblem>()
  for (const accountId of failed) {
    const own = failures.filter((failure) => failure.accountId === accountId)
    const failure =
      own.find(({ stage }) => stage === 'storage') ??
      own.find(({ code }) => accessCodes.includes(code)) ??
      own[0]
    if (failure) problems.set(accountId, problemOfFailure(failure, providerId))
  }
  for (const { accountId, problem } of deferredAccounts) problems.set(accountId, problem)
  return problems
}

const accessCodes = ['authentication', 'policy-blocked', 'connector-unavailable']

/** The problem that stands for the whole turn, in words that name each connector. */
export function runProblem(
  { accounts, failures, deferredAccounts, completedAccounts }: CalendarRefreshResult,
  providerId: string,
): RoutineProblem | undefined {
  if (accounts === 0) return routineProblemForFailure(routineId, 'source-unavailable')
  const worst =
    failures.find(({ stage }) => stage === 'storage') ??
    failures.find(({ code }) => code === 'policy-blocked') ??
    failures.find(({ code }) => code !== 'incomplete-coverage') ??
    failures[0]
  if (!worst) return deferredAccounts[0]?.problem
  // A read and the note of its failure may fail alike.
  const parts = new Set(failures.map((failure) => describeFailure(failure, providerId)))
  const summary = `${[...parts].join(' ')} ${completedAccounts.length} of ${accounts} accounts completed.`
  return { ...problemOfFailure(worst, providerId), summary: summary.slice(0, 500) }
}

function describeFailure({ code, connectorId }: CalendarAccountFailure, providerId: string) {
  const { summary } = routineProblemForFailure(routineId, code, true, providerId)
  const words = code === 'timeout' ? 'calendar read timed out' : summary
  return `${connectorNames[connectorId]}: ${words.replace(title, '')}.`
}

/** Also names the targets that may be tried again without the user. */
export function withRetryTargets(
  problem: RoutineProblem,
  problems: Iterable<readonly [targetId: string, RoutineProblem]>,
): RoutineProblem {
  const automaticRetryTargetIds = [...problems]
    .filter(([, own]) => allowsAutomaticRetry(own))
    .map(([targetId]) => targetId)
  return {
    ...problem,
    automaticRetryTargetIds,
    automaticRetry: automaticRetryTargetIds.length > 0,
  }
}

/** The one that the user must know of first: nothing was saved, or nothing goes on without them. */
export function mainProblem(problems: RoutineProblem[]) {
  return (
    problems.find(isOfStorage) ??
    problems.find((problem) => !allowsAutomaticRetry(problem)) ??
    problems[0]
  )
}

export function isOfStorage({ code }: RoutineProblem) {
  return (
    code === 'integrity' ||
    code === 'storage-full' ||
    code === 'storage-unavailable' ||
    code === 'storage-busy'
  )
}
