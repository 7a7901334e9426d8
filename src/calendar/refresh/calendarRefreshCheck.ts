import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { dispatchScopeKey } from '../../shared/node/supervision/dispatchScopeKey.ts'
import type { CalendarAccountState, CalendarCoverage } from '../../shared/records/calendar.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { accountTargetRange } from '../../shared/routines/calendarTargets.ts'
import type { CompletionCheck } from '../../supervision/completion/CompletionVerifier.ts'
import type { CalendarStateStore } from '../state/CalendarStateStore.ts'
import { calendarCollectionCurrent } from '../state/calendarCollection.ts'
import { eventText } from '../state/keptEvents.ts'

/** A refresh is done when the copy holds what each account was asked for. */
export function calendarRefreshCheck(store: Pick<CalendarStateStore, 'read'>): CompletionCheck {
  return {
    async verify({ receipt, occurrence }) {
      const accounts = Object.values((await store.read()).accounts)
      const { completedTargetIds, startedAt } = receipt
      const proved = completedTargetIds.flatMap((targetId) => {
        const [from, to] = accountTargetRange(targetId) ?? []
        const account = accounts.find(
          ({ accountId }) => accountId && targetId.endsWith(`:${sha256Hex(accountId)}`),
        )
        if (!from || !account) return []
        const coverage = account.coverage.find((entry) => {
          const isAsked = entry.complete && entry.range.from === from && entry.range.to === to
          const isNew = Date.parse(entry.refreshedAt) >= Date.parse(startedAt)
          return isAsked && (isNew || isCollected(account, entry, occurrence))
        })
        return coverage ? [{ targetId, evidence: evidenceOf(account, coverage) }] : []
      })
      const isDone = proved.length > 0 && proved.length === completedTargetIds.length
      return {
        status: isDone ? 'verified' : 'needs-recovery',
        evidence: proved.map(({ evidence }) => evidence),
        targets: proved.map(({ targetId }) => targetId),
      }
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

function evidenceOf({ identityKey, events }: CalendarAccountState, coverage: CalendarCoverage) {
  return [identityKey, coverage, sha256Hex(`[${events.map(eventText).join(',')}]`)]
}
