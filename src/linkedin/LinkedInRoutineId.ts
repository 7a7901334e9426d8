import type { RoutineId } from '../shared/records/routines.ts'

/** Both work on the one account that the user has selected. */
export type LinkedInRoutineId = Extract<RoutineId, 'linkedin-messages' | 'linkedin-content-pulse'>

export const linkedInRoutineIds: LinkedInRoutineId[] = [
  'linkedin-messages',
  'linkedin-content-pulse',
]
