import { calendarDateSchema } from '../records/scalars.ts'

const accountTargetPattern = /^calendar-account:(\d{4}-\d\d-\d\d):(\d{4}-\d\d-\d\d):([a-f0-9]{64})$/

/** The dates that a target covers which stands for one calendar account; of any other, nothing. */
export function accountTargetRange(targetId: string) {
  const [, from, through] = accountTargetPattern.exec(targetId) ?? []
  return from && through ? [from, through] : undefined
}

/** The digest of the id of that account; of any other target, null. */
export function accountTargetKey(targetId: string) {
  return accountTargetPattern.exec(targetId)?.[3] ?? null
}

/** The dates that a calendar step was about: those of its first account, or its own two targets. */
export function calendarRangeOf(targetIds: string[]) {
  for (const targetId of targetIds) {
    const range = accountTargetRange(targetId)
    if (range) return range
  }
  return targetIds.filter(isCalendarDate).slice(0, 2)
}

export function isCalendarDate(targetId: string) {
  // The length first: most targets are no dates, and a refused parse is slow.
  return targetId.length === 10 && calendarDateSchema.safeParse(targetId).success
}
