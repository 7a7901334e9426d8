/*
 * Turns the target ids of a refresh request into the range to read and the account keys to read it
 * for. The ids of a continuation replace those of the request, and ids or earlier outcomes that
 * disagree on the range are refused with `validation-failed`.
 */
import type { RoutineHandlerRequest } from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { CalendarRange } from '../../shared/records/calendar.ts'
import type { TargetOutcome } from '../../shared/records/routineProgress.ts'
import { isAccountTarget, parseAccountTarget, parseRange } from './calendarTarget.ts'

export interface RefreshTargets {
  range: CalendarRange
  targetIds: string[]
  /** Those that name an account. Without any, all are read. */
  accountTargets: string[]
  accountKeys: string[]
  /** What earlier turns have done. */
  settled: TargetOutcome[]
}

/** What one turn is to refresh: a range, or only some accounts of it. */
export function refreshTargets(
  { targetIds: given, continuation }: Pick<RoutineHandlerRequest, 'targetIds' | 'continuation'>,
  defaultRange: CalendarRange,
): RefreshTargets {
  const targetIds = continuation?.targetIds ?? given
  const accountTargets = targetIds.filter(isAccountTarget)
  const parsed = accountTargets.map(parseAccountTarget)
  const [from, to] = targetIds
  // The range of the first account target wins, so two account targets aren't taken for a from and
  // to pair. Without account targets, exactly two ids are such a pair, and any other number gives
  // the default range.
  const range =
    parsed[0]?.range ?? (targetIds.length === 2 ? parseRange({ from, to }) : defaultRange)
  const isSame = (other: CalendarRange) => other.from === range.from && other.to === range.to
  if (!parsed.every((target) => isSame(target.range))) {
    throw new ProductError('validation-failed', 'Calendar retry ranges must match.')
  }
  const settled = continuation?.targetOutcomes ?? []
  // A settled account must share the range and must no longer be among the targets, or it would be
  // both done and still to do.
  const isOfScope = ({ targetId }: TargetOutcome) =>
    isAccountTarget(targetId) &&
    !targetIds.includes(targetId) &&
    isSame(parseAccountTarget(targetId).range)
  if (!settled.every(isOfScope)) {
    throw new ProductError('validation-failed', 'Calendar continuation scope changed.')
  }
  const accountKeys = parsed.map(({ key }) => key)
  return { range, targetIds, accountTargets, accountKeys, settled }
}
