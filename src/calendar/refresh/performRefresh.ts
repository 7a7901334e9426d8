/*
 * Lists the accounts, narrows them to those asked for, admits them, refreshes the admitted ones
 * concurrently and folds the outcomes into one result. Accounts found unavailable are not read but
 * enter the result as scan failures. The run is checked before discovery and again after
 * admission, so that a cancelled or overtaken run starts no reads. Outcomes keep the order of the
 * account list, whichever read ends first.
 */
import { runRoutineStage } from '../../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, remainingTime } from '../../runtime/stages/stageBudgets.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { admitAccounts } from './admitAccounts.ts'
import { assertCurrent } from './assertCurrent.ts'
import type { CalendarAccountFailure, CalendarRefreshResult } from './CalendarRefresh.ts'
import type { RefreshContext } from './RefreshContext.ts'
import { type AccountOutcome, refreshAccount } from './refreshAccount.ts'

/** Refreshes all accounts side by side; what one of them lacks keeps no other from its end. */
export async function performRefresh(context: RefreshContext): Promise<CalendarRefreshResult> {
  const { request, source, clock } = context
  const { signal, execution, runProfile, accountKeys, onProgress } = request
  await assertCurrent(request)
  // An error in this stage ends the whole refresh, as there is no account yet that could carry it.
  const listed = await runRoutineStage({
    stage: 'discovery',
    signal,
    timeoutMs: remainingTime(AgentRunBudgets.discovery.timeoutMs, execution),
    work: () => source.accounts(runProfile),
  })
  // `accountKeys` holds digests of account ids, not the ids. Undefined asks for all accounts,
  // while an empty list selects none.
  const asked = accountKeys
    ? listed.filter(({ accountId }) => accountKeys.includes(sha256Hex(accountId)))
    : listed
  const { accounts, unavailable } = await admitAccounts(context, asked)
  await assertCurrent(request)
  const observedAt = clock.now().toISOString()
  const failures = unavailable.map(
    ({ accountId, connectorId, isBlocked }): CalendarAccountFailure => ({
      accountId,
      connectorId,
      stage: 'scan',
      code: isBlocked ? 'policy-blocked' : 'source-unavailable',
    }),
  )

  // Unavailable accounts count in the total but not in `done`: with three admitted and one
  // unavailable, progress ends at 3 of 4.
  const total = accounts.length + unavailable.length
  let done = 0
  onProgress?.(done, total)
  // The failure of one account arrives here as an outcome. A rejection therefore means that the
  // refresh is over, and it passes on without waiting for the other reads.
  const outcomes = await Promise.all(
    accounts.map(async (account) => {
      // Of two calendars, the log would else not tell which one has failed.
      const outcome = await diagnostics.withAccount(account.accountId, () =>
        refreshAccount(context, account),
      )
      onProgress?.(++done, total)
      return outcome
    }),
  )
  return summarize(context, outcomes, { failures, observedAt })
}

/**
 * The accounts that were never read, and when that was established.
 */
interface Missing {
  failures: CalendarAccountFailure[]
  observedAt: string
}

function summarize(
  { range, request: { runProfile } }: RefreshContext,
  outcomes: AccountOutcome[],
  missing: Missing,
): CalendarRefreshResult {
  const idsOf = (status: AccountOutcome['status']) =>
    outcomes.filter((outcome) => outcome.status === status).map(({ account }) => account.accountId)
  const completedAccounts = idsOf('completed')
  const remainingAccounts = idsOf('remaining')
  const failed = [...missing.failures.map(({ accountId }) => accountId), ...idsOf('failed')]
  const accounts = outcomes.length + missing.failures.length
  // Compared with undefined because a calendar with 0 events has answered too. A failed account
  // also counts as answered if its unfinished scan was saved.
  const answered = outcomes.filter(({ events }) => events !== undefined)
  const counts = answered.map(({ account, events = 0 }) => [account.accountId, events] as const)
  const times = outcomes.flatMap(({ account, observedAt }) =>
    observedAt ? [[account.accountId, observedAt] as const] : [],
  )
  // The last in account order, not the last to finish. Profile and fallback reason come from the
  // same outcome, so they belong together.
  const read = outcomes.findLast(({ effectiveProfile }) => effectiveProfile)
  return {
    range,
    outcome: outcomeOf({
      accounts,
      failed: failed.length,
      answered: answered.length,
      completed: completedAccounts.length,
    }),
    accounts,
    events: counts.reduce((sum, [, count]) => sum + count, 0),
    completedAccounts,
    failed,
    remainingAccounts,
    deferredAccounts: outcomes.flatMap(({ account: { accountId }, problem }) =>
      problem ? [{ accountId, problem }] : [],
    ),
    failures: [...missing.failures, ...outcomes.flatMap(({ failures = [] }) => failures)],
    accountEventCounts: Object.fromEntries(counts),
    accountObservedAt: Object.fromEntries([
      ...missing.failures.map(({ accountId }) => [accountId, missing.observedAt]),
      ...times,
    ]),
    sourceObservations: outcomes
      .filter(({ status }) => status === 'completed')
      .map(({ account, observedAt = missing.observedAt }) => ({
        observedAt,
        access: {
          providerId: runProfile.providerId,
          connectorId: account.connectorId,
          resource: 'calendar',
          accountId: account.accountId,
          identityRevision: account.identityRevisionHash ?? null,
        },
      })),
    effectiveProfile: read?.effectiveProfile ?? null,
    fallbackReason: read?.fallbackReason ?? null,
  }
}

/**
 * Two failed accounts give `failed` if neither has answered, but `partial` if one of them brought
 * events from an unfinished scan. One failed and one deferred account give `partial` as well.
 */
function outcomeOf(count: Record<'accounts' | 'failed' | 'answered' | 'completed', number>) {
  if (count.accounts === 0) return 'blocked'
  if (count.failed === count.accounts && count.answered === 0) return 'failed'
  return count.completed < count.accounts ? 'partial' : 'completed'
}
