import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { RoutineProblem, StepReceipt } from '../records/routineProgress.ts'
import type { RoutineId } from '../records/routines.ts'
import type { RunProfile } from '../records/runProfiles.ts'
import { type SourceAccess, sourceAccessScopeKey } from '../records/sources.ts'
import { calendarRangeOf } from './calendarTargets.ts'

// The routine store keeps these texts with dismissals and settlements: in another form, notices
// that are dismissed or settled would come back.

type AccessScope = Pick<
  RoutineOccurrence,
  'requestedProfile' | 'effectiveProfile' | 'setup' | 'historyRange'
>

/** Equal for runs that had the same AI account, setup job and range of history. */
export function accessScopeKey(occurrence: AccessScope) {
  const { requestedProfile, effectiveProfile, setup, historyRange } = occurrence
  const requested = requestedProfile ?? effectiveProfile
  const effective = effectiveProfile ?? requested
  const sameProvider = requested?.providerId === effective?.providerId
  const scope = [
    'access-1',
    accountOf(requested),
    accountOf(effective, sameProvider ? requested : null),
    setup && [setup.journeyId, setup.phase, setup.jobId],
    historyRange && [Date.parse(historyRange.from), Date.parse(historyRange.through)],
  ]
  return `${JSON.stringify(scope)}:`
}

function accountOf(profile: RunProfile | null, fallback: RunProfile | null = null) {
  if (!profile) return null
  const { providerId, connectionId, accountScope } = profile
  return [
    providerId,
    connectionId ?? fallback?.connectionId ?? null,
    accountScope ?? fallback?.accountScope ?? null,
  ]
}

/** What a retirement covers: the failures of one access scope with one source. */
export function retirementScopeKey(accessScope: string, sourceAccess: SourceAccess | undefined) {
  return accessScope + sourceAccessScopeKey(sourceAccess)
}

/** Failures of one step share its key; the calendar refresh has one for each range of dates. */
export function issueStepKey(
  routineId: RoutineId,
  accessScope: string,
  { stepId, failedTargetIds, completedTargetIds }: StepReceipt,
) {
  const range =
    routineId === 'calendar-refresh'
      ? calendarRangeOf([...failedTargetIds, ...completedTargetIds])
      : []
  const dates = range.length ? `${JSON.stringify(range)}:` : ''
  return `${routineId}:${accessScope}${stepId}:${dates}`
}

/** The failure of a whole run that no step explains. */
export function runIssueKey(routineId: RoutineId, accessScope: string) {
  return `${routineId}:${accessScope}run:*`
}

/** Failures with one id are shown as one notice. */
export function issueIdOf(
  stepKey: string,
  receipt: StepReceipt,
  problem: RoutineProblem | null | undefined,
  targetId: string | null,
) {
  const source = sourceAccessScopeKey(problem?.sourceAccess)
  const discovery = problem?.sourceDiscovery ? `discovery:${problem.sourceDiscovery}:` : ''
  const kind = gathersTargets(receipt, targetId)
    ? 'target-failures'
    : (receipt.issueCode ?? 'unknown')
  return `${stepKey}${source}${discovery}${kind}`
}

/** What the ids of notices have in common that tell of one target, however it has failed. */
export function withoutKind(issueId: string) {
  return issueId.replace(/(?:discovery:[^:]*:)?[^:]*$/, '')
}

/** Targets that may fail for several reasons at once, and are still one notice. */
function gathersTargets({ stepId }: StepReceipt, targetId: string | null) {
  if (targetId === null) return false
  return (
    stepId === 'calendar-refresh' ||
    (stepId === 'task-capture' && /^capture-(?:source|analysis):[a-f0-9]{64}$/.test(targetId))
  )
}
