/*
 * Turns a routine's occurrence into the status, label and summary shown to the user.
 * routineRunStatus first reduces the occurrence to one status, and routineRunStatusLabel words it,
 * drawing on the step receipts for problems. The other functions answer smaller questions about
 * due runs, progress phases and the last finished run. Nothing here keeps state or changes its
 * input.
 */
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineProgressEvent } from '../../../../shared/records/routineOverview.ts'
import type {
  ActiveRoutineStates,
  RoutineId,
  RoutineState,
} from '../../../../shared/records/routines.ts'
import { occurrenceTime } from '../../../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { normalizeDecisionOnlyPartial } from '../../../../shared/routines/stepReceipts.ts'
import { countLabel } from '../helpers/countLabel.ts'
import { titleCaseSlug } from '../helpers/titleCaseSlug.ts'
import { routineIssueTitle } from './routineIssueWords.ts'

type MaybeOccurrence = RoutineOccurrence | null | undefined

/** Whether a run is under way, or could be. */
export function isOccurrenceDue(occurrence: MaybeOccurrence, now = Date.now()) {
  if (!occurrence || !isActiveOccurrence(occurrence)) return false
  // A running occurrence counts whatever its scheduled time; another active one counts from that
  // time on, the exact moment included.
  return occurrence.state === 'running' || Date.parse(occurrence.scheduledFor) <= now
}

export function isProgressUnfinished(
  progress: Pick<RoutineProgressEvent, 'phase'> | null | undefined,
) {
  // Any phase but these three is unfinished, the waiting ones too; no progress at all is not.
  return progress ? !['completed', 'cancelled', 'failed'].includes(progress.phase) : false
}

export function isProgressWaiting({ phase }: Pick<RoutineProgressEvent, 'phase'>) {
  return phase === 'queued' || phase.startsWith('waiting-')
}

/** The latest run of a routine that has ended. */
export function lastFinishedOccurrence(occurrences: RoutineOccurrence[], routineId: RoutineId) {
  const finished = occurrences.filter(
    (occurrence) => occurrence.routineIds.includes(routineId) && !isActiveOccurrence(occurrence),
  )
  const time = (occurrence: RoutineOccurrence) => Date.parse(occurrenceTime(occurrence))
  // The filter has made a new array, so sorting leaves the caller's order alone. Without a
  // finished run the result is null.
  return finished.sort((a, b) => time(b) - time(a))[0] ?? null
}

export type RoutineRunStatus =
  Exclude<RoutineState, Exclude<(typeof ActiveRoutineStates)[number], 'running'>> | 'never-run'

/**
 * The flag outranks the occurrence: with it unset, an active occurrence still reads as never run.
 */
export function routineRunStatus(
  isRunning: boolean,
  occurrence: MaybeOccurrence,
): RoutineRunStatus {
  if (isRunning) return 'running'
  if (!occurrence || isActiveOccurrence(occurrence)) return 'never-run'
  return normalizeDecisionOnlyPartial(occurrence).state as RoutineRunStatus
}

export interface RunStatusLabel {
  label: string
  summary: string | null
  retryable: boolean
}

export function routineRunStatusLabel(
  given: RoutineRunStatus,
  occurrence: MaybeOccurrence,
): RunStatusLabel {
  // A caller may pass the raw state, so a partial run is normalized again here; one with nothing
  // but decisions then reads "Completed".
  const status = given === 'partial' && occurrence ? routineRunStatus(false, occurrence) : given
  if (status === 'never-run') return { label: 'Not run yet', summary: null, retryable: false }
  if (status === 'running') {
    return { label: 'Running', summary: 'In progress now', retryable: false }
  }
  if (status === 'completed') return { label: 'Completed', summary: null, retryable: false }
  const receipts = occurrence?.stepReceipts ?? []
  const retryable = receipts.some((receipt) => receipt.retryable)
  if (status === 'partial' && occurrence) {
    return { label: 'Completed with issues', summary: partialSummary(occurrence), retryable }
  }
  // The first step with an issue code gives the summary, whatever its outcome.
  const code = receipts.find(({ issueCode }) => issueCode)?.issueCode
  return { label: titleCaseSlug(status), summary: code ? routineIssueTitle(code) : null, retryable }
}

/**
 * Counts come first, then the issue code of the first partial step, then a general hint. One
 * repair and three failed mutations give "1 repair completed · 3 changes need review", even if
 * there is a code.
 */
function partialSummary(occurrence: RoutineOccurrence) {
  const sum = (name: string) => sumReceiptCount(occurrence, name)
  const counts = [
    [sum('repaired'), 'repair completed', 'repairs completed'],
    [sum('adjudicationFailed') + sum('reviewFailures'), 'review needs retry', 'reviews need retry'],
    [sum('mutationFailures'), 'change needs review', 'changes need review'],
  ] as const
  const phrases = counts
    .filter(([count]) => count > 0)
    .map(([count, one, many]) => countLabel(count, one, many))
  if (phrases.length) return phrases.join(' · ')
  const code = occurrence.stepReceipts.find(({ outcome }) => outcome === 'partial')?.issueCode
  return code ? routineIssueTitle(code) : 'Open run details'
}

/** A named count over all steps of a run. */
export function sumReceiptCount({ stepReceipts }: RoutineOccurrence, name: string) {
  // A step without this count adds 0.
  return stepReceipts.reduce((sum, { counts }) => sum + (counts[name] ?? 0), 0)
}
