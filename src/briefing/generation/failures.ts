/*
 * Holds the errors with which briefing stages stop, and turns them into words for the user. Two of
 * them carry calendar work along, so that whoever catches them can pick it up. `endsGeneration`
 * separates what stops the whole date from what a caller may note and pass over.
 * `briefingStageProblem` starts from the general routine problem and rewrites it when the stage is
 * merely unfinished.
 */
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { isNonRetryableFailure } from '../../runtime/stages/failureCodes.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sourceFailureSchema } from '../../shared/errors/sourceFailure.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import { RoutineProviderRequired } from '../../shared/node/runProviderFree.ts'
import type { BriefingStage } from '../../shared/records/briefing.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { routineProblem } from '../../shared/routines/routineProblem.ts'
import type { BriefingCalendarCoverage } from '../calendar/calendarCoverage.ts'

/** The turn has no time for what comes next. What is done is saved. */
export class BriefingContinuation extends Error {
  override readonly name = 'BriefingContinuation'
  /**
   * Missing when the stop came from elsewhere, as in the mail check, which throws without it.
   */
  readonly calendarWork: BriefingCalendarCoverage | undefined

  constructor(calendarWork?: BriefingCalendarCoverage) {
    super('Briefing progress is ready for another dispatch.')
    this.calendarWork = calendarWork
  }
}

/** No calendar of the date could be read. */
export class CalendarWorkUnfinished extends Error {
  override readonly name = 'CalendarWorkUnfinished'
  readonly calendarWork: BriefingCalendarCoverage

  constructor(calendarWork: BriefingCalendarCoverage) {
    super('Calendar source work remains unfinished.')
    this.calendarWork = calendarWork
  }
}

/** Why a stage has failed, and which one. */
export class BriefingStageFailure extends RoutineStageError {
  readonly stage: BriefingStage

  constructor(cause: RoutineStageError, stage: BriefingStage) {
    const { failureCode, message, retryNotBefore, detail } = cause
    // Of the cause's details only `retryNotBefore` and a `failure` that fits the schema are taken
    // over. Anything else stays reachable through `cause` alone.
    const failure = sourceFailureSchema.safeParse(detail.failure).data
    super(
      failureCode,
      message,
      { ...(retryNotBefore && { retryNotBefore }), ...(failure && { failure }) },
      { cause },
    )
    this.stage = stage
  }
}

export function briefingCancelled() {
  return new ProductError('cancelled', 'Daily Briefing cancelled')
}

/** Whether a failure ends the whole date: it isn't about one meeting or mailbox. */
export function endsGeneration(failure: unknown) {
  // Callers rethrow on true. The mail check, for one, otherwise keeps the failure and goes on with
  // the next mailbox.
  return (
    failure instanceof RoutineProviderRequired ||
    failure instanceof WorkspaceSaveError ||
    isNonRetryableFailure(failure)
  )
}

interface About {
  localDate: string
  stage: BriefingStage
  providerId: string
  /** How many mailbox checks are done. */
  progress?: { completed: number; total: number }
}

/** What the user reads of a stage that has failed. */
export function briefingStageProblem(
  failure: unknown,
  { localDate, stage, providerId, progress }: About,
): RoutineProblem {
  const problem = routineProblem('daily-briefing', failure, { retryable: true, providerId })
  // The stage stored in the failure wins over the caller's, since it names where things went
  // wrong.
  const words = wordsOf(failure instanceof BriefingStageFailure ? failure.stage : stage)
  const isUnfinished = unfinishedCodes.has(problem.code)
  const checks = progress
    ? `${progress.completed} of ${progress.total} email checks completed. `
    : ''
  // With 3 of 8 checks done and a timeout in freshness, this gives "3 of 8 email checks completed.
  // Retry to continue the unfinished email freshness check.", followed by the sentence on what is
  // kept.
  const next = isUnfinished ? `Retry to continue the unfinished ${words}.` : problem.resolution
  return {
    ...problem,
    ...(isUnfinished && {
      summary: `Daily Briefing for ${shortDate(localDate)}: ${words} ${
        problem.code === 'timeout' ? 'ran out of time' : 'is unfinished'
      }`,
    }),
    resolution: `${checks}${next} Saved briefings and completed checks are kept.`,
  }
}

/**
 * For these codes trying again is the advice. Every other code keeps the summary and the
 * resolution that `routineProblem` gave it.
 */
const unfinishedCodes = new Set<RoutineProblem['code']>([
  'timeout',
  'run-limit',
  'incomplete-coverage',
  'interrupted',
  'invalid-output',
])

/**
 * Any stage not named here reads as the calendar check, so a new stage needs its own line.
 */
function wordsOf(stage: BriefingStage) {
  if (stage === 'repair') return 'brief writing'
  if (stage === 'freshness') return 'email freshness check'
  return stage === 'research' ? 'meeting research' : 'calendar check'
}

function shortDate(localDate: string) {
  // Read and printed in UTC, so the machine's own time zone can't move it to a neighbouring day.
  return new Intl.DateTimeFormat('en-US', {
    month: 'short',
    day: 'numeric',
    timeZone: 'UTC',
  }).format(new Date(`${localDate}T12:00:00Z`))
}
