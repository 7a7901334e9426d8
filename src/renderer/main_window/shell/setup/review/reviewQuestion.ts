import type { WorkingPicture } from '../../../../../shared/records/workingPicture.ts'

/** Asks for material, which has its own buttons beside the question. */
const asksForMaterial = /evidence|document|attach|share.*message|connect.*account/is

/** What the user is asked, so that the next priorities fit better. */
export function reviewQuestion({
  missingContext,
  responsibilities,
}: Pick<WorkingPicture, 'missingContext' | 'responsibilities'>) {
  if (missingContext && !asksForMaterial.test(missingContext)) return missingContext
  return responsibilities.trim()
    ? 'What would meaningful progress on your priority look like this week?'
    : 'What is one priority you want to move forward this week?'
}
