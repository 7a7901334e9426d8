import type { PictureEvidence, WorkingPicture } from '../shared/records/workingPicture.ts'

/** The user's priorities, as the set-up needs them. */
export interface SetupPicture {
  /** Null while there are none. */
  read(): Promise<WorkingPicture | null>
  /** Whether what was found still stands in its sources, for this day. */
  validateProof(revision: string, localDate: string): Promise<boolean>
  /** They must be prepared again; with `resetSourceReview`, from the first of the chosen sources on. */
  invalidate(options?: { resetSourceReview?: boolean }): Promise<unknown>
  /** While they are held, only the user prepares them again. */
  holdAutomaticRefresh(isHeld: boolean): void
}

/** What priorities may rest on. */
export interface PrioritiesEvidence {
  /** For preparing them: of the calendar, only what was read a moment ago. */
  collect(): Promise<{ evidence: PictureEvidence[] }>
  /** For proving them: the saved record, however old it is; null when there is none any more. */
  read(id: string): Promise<PictureEvidence | null>
}
