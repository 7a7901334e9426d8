import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineQueueView } from '../../../../shared/records/routineOverview.ts'
import { isActiveOccurrence } from '../../../../shared/routines/occurrenceAdmission.ts'
import { isOccurrenceDue } from '../../shell/routines/runStatus.ts'

/** The review of mail to tell the user about, and whether another one has to wait for its end. */
export function pickEmailTriageOccurrence({ running, queued, checkedAt }: RoutineQueueView) {
  const now = Date.parse(checkedAt)
  const due = queued
    .map(({ occurrence }) => occurrence)
    .filter((occurrence) => isOccurrenceDue(occurrence, now))
  const candidates = [...running, ...due].filter(({ routineIds }) =>
    routineIds.includes('email-triage'),
  )
  const isRunning = ({ state }: RoutineOccurrence) => state === 'running'
  const active = candidates.filter(isActiveOccurrence)
  return {
    occurrence: candidates.find(isRunning) ?? active.sort(compareWaiting)[0] ?? null,
    isBlocking: active.some((occurrence) => !isLongCollection(occurrence)),
  }
}

/** The older history is read for days, and new mail shouldn't wait for it. */
const isLongCollection = ({ setup }: RoutineOccurrence) => setup?.phase === 'extended'

function compareWaiting(a: RoutineOccurrence, b: RoutineOccurrence) {
  const sequence = ({ setup }: RoutineOccurrence) => setup?.sequence ?? -1
  return (
    Number(!a.progress) - Number(!b.progress) ||
    sequence(a) - sequence(b) ||
    Date.parse(a.scheduledFor) - Date.parse(b.scheduledFor)
  )
}
