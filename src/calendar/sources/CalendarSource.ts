import type { StageBudget } from '../../runtime/stages/stageBudgets.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type {
  CalendarAccount,
  CalendarEventReference,
  CalendarRange,
  CalendarScanProgress,
} from '../../shared/records/calendar.ts'
import type { RecoveryStrategy } from '../../shared/records/routineOccurrence.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'

/** A way to the user's calendars. */
export interface CalendarSource {
  /** The calendars that may be read now. */
  accounts(profile?: RunProfile): Promise<CalendarAccount[]>
  /** Reads one of them as far as time allows. */
  scan(request: CalendarScanRequest): Promise<CalendarScanResult>
}

export interface CalendarScanRequest {
  /** As this source lists it. */
  account: CalendarAccount
  range: CalendarRange
  /** That of the workspace. */
  timezone: string
  runProfile: RunProfile
  signal: AbortSignal
  execution?: ScanBudget
  /** What an earlier scan of the same range has saved. */
  checkpoint?: CalendarScanProgress
  /** Entries that earlier scans could not make out: these need no second look. */
  unreadable?: CalendarEventReference[]
  /** Saves how far the scan has come. Its failure ends the scan. */
  onCheckpoint?(progress: CalendarScanProgress): Promise<void>
}

export interface ScanBudget extends StageBudget {
  recoveryStrategy?: RecoveryStrategy
}

/** Complete, or with a `continuation`, or with the `failure` that has ended it early. */
export interface CalendarScanResult extends CalendarScanProgress {
  failure?: SourceFailure
  /** The next scan goes on from the checkpoint. */
  continuation?: { reason: 'page-limit' | 'time-budget'; checkpoint: CalendarScanProgress }
  /** The AI that has read, and why it isn't the chosen one. */
  effectiveProfile?: RunProfile
  fallbackReason?: string | null
}
