import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import type { SourceFailureStage } from '../../shared/errors/sourceFailure.ts'
import type { CalendarConnectorId, CalendarRange } from '../../shared/records/calendar.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SourceObservation } from '../../shared/records/sources.ts'

export interface CalendarRefreshRequest {
  /** Without it, the six weeks that show this month. */
  range?: CalendarRange
  runProfile: RunProfile
  signal: AbortSignal
  /** Without it, the refresh has 20 minutes and three retries. */
  execution?: RefreshExecution
  /** Only the accounts whose ids have these SHA-256 digests. */
  accountKeys?: string[]
  /** The work that collects: what it has read within the last hour isn't read again. */
  collectionOperation?: string
  onProgress?(completed: number, total: number): void
}

/** What a refresh uses of the turn of a routine. */
export type RefreshExecution = Pick<
  RoutineExecutionContext,
  'deadlineAt' | 'now' | 'retries' | 'recoveryStrategy'
> &
  Partial<Pick<RoutineExecutionContext, 'sourceOperation'>> & {
    commitGuard?: Pick<RoutineExecutionContext['commitGuard'], 'assertCurrent'>
    acquisitionScopes?: Pick<
      RoutineExecutionContext['acquisitionScopes'],
      'capture' | 'resolveCalendar'
    >
    dependencies?: Pick<RoutineExecutionContext['dependencies'], 'beforeRead'>
  }

/** Each account is completed, failed, remaining or deferred. */
export interface CalendarRefreshResult {
  range: CalendarRange
  /** `blocked`: there is no calendar to read. */
  outcome: 'completed' | 'partial' | 'failed' | 'blocked'
  /** How many accounts, and how many of their events were read. */
  accounts: number
  events: number
  completedAccounts: string[]
  failed: string[]
  /** Their scans go on in the next turn. */
  remainingAccounts: string[]
  /** Not asked, since another work already recovers their source. */
  deferredAccounts: { accountId: string; problem: RoutineProblem }[]
  failures: CalendarAccountFailure[]
  /** By account. */
  accountEventCounts: Record<string, number>
  accountObservedAt: Record<string, string>
  sourceObservations: SourceObservation[]
  /** The AI that has read, and why it isn't the chosen one. */
  effectiveProfile: RunProfile | null
  fallbackReason: string | null
}

export interface CalendarAccountFailure {
  accountId: string
  connectorId: CalendarConnectorId
  /** One that `routineProblemForFailure` knows. */
  code: string
  stage: Extract<SourceFailureStage, 'scan' | 'read' | 'storage'>
  retryNotBefore?: string
}
