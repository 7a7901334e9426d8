import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { CalendarEventReference } from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { CalendarToolParse } from '../events/parseCalendarToolOutput.ts'

/** What one run has read of a slice. */
export interface CalendarSliceRead extends CalendarToolParse {
  /** Nothing of the slice is left to read. */
  complete: boolean
  /** The model says that it has read everything. */
  confirmed: boolean
  /** Entries that nobody can make out, and that are no reason to read again. */
  skipped: CalendarEventReference[]
  failure?: SourceFailure
  effectiveProfile?: RunProfile
  fallbackReason?: string | null
}
