import type { RoutineOccurrence } from '../records/routineOccurrence.ts'
import type { StepReceipt } from '../records/routineProgress.ts'
import { accountTargetRange, calendarRangeOf, isCalendarDate } from './calendarTargets.ts'
import { settledTargets } from './stepReceipts.ts'

/** When the source of a target was read. */
export function targetObservedAt(receipt: StepReceipt, targetId: string) {
  const { targetObservedAt: observed = {}, completedTargetIds, completedAt } = receipt
  if (observed[targetId]) return observed[targetId]
  if (!isCalendarDate(targetId)) return completedAt
  // A date is as fresh as the calendar account that was read first.
  const times = completedTargetIds
    .filter(accountTargetRange)
    .map((id) => observed[id] ?? completedAt)
    .sort((a, b) => Date.parse(a) - Date.parse(b))
  return times[0] ?? completedAt
}

/** Whether a calendar refresh read every account, and so completed its dates as well. */
export function coversAllCalendarAccounts(occurrence: RoutineOccurrence, receipt: StepReceipt) {
  if (receipt.outcome !== 'completed' || receipt.failedTargetIds.length) return false
  if (occurrence.targetIds.some(accountTargetRange)) return false
  const accounts = [...new Set(receipt.completedTargetIds.filter(accountTargetRange))]
  const ranges = new Set(accounts.map((id) => accountTargetRange(id)?.join()))
  return accounts.length > 0 && accounts.length === receipt.counts.accounts && ranges.size === 1
}

/** What a step completed, with the dates of a calendar refresh that read every account. */
export function completedTargets(occurrence: RoutineOccurrence, receipt: StepReceipt) {
  const targets = settledTargets(receipt)
  const isWhole =
    receipt.stepId === 'calendar-refresh' && coversAllCalendarAccounts(occurrence, receipt)
  return isWhole ? [...targets, ...calendarRangeOf(targets)] : targets
}
