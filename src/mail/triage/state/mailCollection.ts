/*
 * Makes the hashes that tell whether mail collected for a run still fits what is asked now. The
 * check computes the scope anew from the request and compares it, together with the run and the
 * store's digest, with what the account's state holds. A mailbox without a collection is never
 * current.
 */
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { EmailTriageStore } from './EmailTriageStore.ts'

export interface Collection {
  /** The run that has collected it. */
  operation: string
  accountIdentity: string
  runProfile: RunProfile
  historyRange: RoutineHistoryRange | null
}

/** What a run was asked to collect from a mailbox. */
export function emailCollectionScope({
  operation,
  accountIdentity,
  runProfile,
  historyRange,
}: Collection) {
  const { providerId, connectionId = null, accountScope = null } = runProfile
  const { modelId, reasoningOptionId } = runProfile
  // The order of these entries is part of the hash: moving or adding one makes each stored scope
  // differ, and what was collected before no longer counts as current.
  return sha256Hex(
    JSON.stringify([
      operation,
      accountIdentity,
      historyRange?.from ?? null,
      historyRange?.through ?? null,
      providerId,
      connectionId,
      accountScope,
      modelId,
      reasoningOptionId,
    ]),
  )
}

/** Whether all that a run has collected is still as it left it. */
export async function emailCollectionCurrent(
  store: Pick<EmailTriageStore, 'overview' | 'readDigest'>,
  asked: Collection,
) {
  const { operation, accountIdentity } = asked
  const { collection } = (await store.overview()).accounts[accountIdentity] ?? {}
  // The digest is read only when run and scope already match.
  return (
    collection?.operation === operation &&
    collection.scope === emailCollectionScope(asked) &&
    collection.evidence === (await store.readDigest(accountIdentity))
  )
}

export function historyKey(
  accountIdentity: string,
  { from, through }: Pick<RoutineHistoryRange, 'from' | 'through'>,
) {
  return sha256Hex([accountIdentity, from, through].join('\n'))
}
