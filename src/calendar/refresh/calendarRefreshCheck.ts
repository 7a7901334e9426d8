/*
 * Decides whether the stored calendar bears out a receipt. For each completed target it finds the
 * copies of that account, keeps their complete coverage of the target's range, and takes the first
 * entry that was read since the run began or that the same run had collected before. One target
 * without such an entry makes the whole receipt `needs-recovery`.
 */
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { dispatchScopeKey } from '../../shared/node/supervision/dispatchScopeKey.ts'
import type { CalendarAccountState, CalendarCoverage } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { accountTargetRange } from '../../shared/routines/calendarTargets.ts'
import type { CompletionCheck } from '../../supervision/completion/CompletionVerifier.ts'
import type { CalendarStateStore } from '../state/CalendarStateStore.ts'
import { calendarCollectionCurrent, digestEvents } from '../state/calendarCollection.ts'

/** A refresh is done when the copy holds what each account was asked for. */
export function calendarRefreshCheck(store: Pick<CalendarStateStore, 'read'>): CompletionCheck {
  return {
    async verify({ receipt, occurrence }) {
      // Read once, so that all targets are judged by the same state.
      const accounts = Object.values((await store.read()).accounts)
      const { completedTargetIds, startedAt } = receipt
      const targets: string[] = []
      const evidence: unknown[] = []
      for (const targetId of completedTargetIds) {
        const [from, to] = accountTargetRange(targetId) ?? []
        // An account whose address became known between two reads has a second copy.
        const copies = accounts.filter(
          ({ accountId }) => accountId && targetId.endsWith(`:${sha256Hex(accountId)}`),
        )
        // The range must match exactly: coverage from 2026-03-08 to 2026-03-15 does not prove a
        // target from 2026-03-11 to 2026-03-12, though it contains it.
        const asked = copies.flatMap((account) =>
          account.coverage
            .filter(({ complete, range }) => complete && range.from === from && range.to === to)
            .map((coverage) => ({ account, coverage })),
        )
        for (const { account, coverage } of asked) {
          const isNew = Date.parse(coverage.refreshedAt) >= Date.parse(startedAt)
          if (!isNew && !(await isCollected(account, coverage, occurrence))) continue
          targets.push(targetId)
          evidence.push([account.identityKey, coverage, await digestEvents(account.events)])
          // One proof is enough. A second copy that also qualifies would add the target twice and
          // upset the count compared below.
          break
        }
      }
      // A receipt without targets would match by count, zero of zero, yet it proves nothing.
      const isDone = targets.length > 0 && targets.length === completedTargetIds.length
      return { status: isDone ? 'verified' : 'needs-recovery', evidence, targets }
    },
  }
}

/** The same run had read it in an earlier turn. */
function isCollected(
  account: CalendarAccountState,
  coverage: CalendarCoverage,
  occurrence: RoutineOccurrence,
) {
  const { accountId, identityKey } = account
  const { range, timezone } = coverage
  const { requestedProfile: profile } = occurrence
  if (!accountId || !timezone || !profile) return false
  const operation = dispatchScopeKey(occurrence)
  const collection = { operation, account: { accountId, identityKey }, range, timezone, profile }
  return calendarCollectionCurrent(account, coverage, collection)
}
