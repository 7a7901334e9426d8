import type { SourceObservation } from '../../../shared/records/sources.ts'
import type { TriageContext } from '../TriageContext.ts'
import { AccountTurn } from './AccountTurn.ts'
import { admitAccounts } from './admitAccounts.ts'
import { assertCurrent } from './assertCurrent.ts'
import type { RefreshRequest, RefreshResult } from './RefreshRequest.ts'
import { refreshAccount } from './refreshAccount.ts'

export interface RefreshContext extends TriageContext {
  /** From when on a user who began without history wants mail to be read. */
  freshStart(): Promise<string | null>
}

/** One turn of a check: some work in the first mailbox that has any. The rest comes in the next turns. */
export async function refreshMail(
  context: RefreshContext,
  request: RefreshRequest,
): Promise<RefreshResult> {
  await assertCurrent(request)
  const { works, completed, failed, state } = await admitAccounts(context, request)
  const [work, ...later] = works
  const result: RefreshResult = {
    remainingTargetIds: later.flatMap(({ account, isWhole, targetIds }) =>
      isWhole ? [account.accountId] : targetIds,
    ),
    completedTargetIds: completed,
    failed,
    accounts: works.length,
    classified: 0,
    sourceState: state,
    sourceObservations: [],
  }
  if (!work) return result
  const freshStart = request.historyRange ? null : await context.freshStart()
  const done = await refreshAccount(new AccountTurn(context, request, work), freshStart)
  for (const [id, failure] of done.failures) failed.set(id, { failure })
  if (done.deferral) failed.set(work.account.accountId, { problem: done.deferral })
  const observations: SourceObservation[] = done.observation ? [done.observation] : []
  return {
    ...result,
    // The mailboxes take turns: a large one would keep the others off the list for long.
    remainingTargetIds: [...result.remainingTargetIds, ...done.remainingTargetIds],
    completedTargetIds: [...completed, ...done.completedTargetIds],
    classified: done.classified,
    sourceObservations: observations,
  }
}
