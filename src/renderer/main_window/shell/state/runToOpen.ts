const storageKey = 'tav:routine-open'

/** Leaves the id of a run for the Work page, which may still have to be loaded. */
export const leaveRunToOpen = (occurrenceId: string) =>
  sessionStorage.setItem(storageKey, occurrenceId)

/** The run that Work was asked to show, once. */
export function takeRunToOpen() {
  const occurrenceId = sessionStorage.getItem(storageKey)
  sessionStorage.removeItem(storageKey)
  return occurrenceId
}
