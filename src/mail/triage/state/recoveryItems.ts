import {
  isRetryableSourceFailure,
  isRunLimitFailure,
  mergeSourceFailures,
  type SourceFailure,
} from '../../../shared/errors/sourceFailure.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type {
  EmailRecoveryItem,
  EmailTriageAccountState,
  MailReadTarget,
} from '../../../shared/records/emailTriage.ts'

interface Concerned {
  threadId?: string | null
  target?: MailReadTarget | null
}

/** Unfinished work. The same work always has the same id, whatever its failure is at the time. */
export function emailRecoveryItem(
  accountIdentity: string,
  kind: EmailRecoveryItem['kind'],
  failure: SourceFailure,
  { threadId = null, target = null }: Concerned = {},
): EmailRecoveryItem {
  const { stage, code, issue = null, httpStatus = null, providerCode = null } = failure
  const detail =
    kind === 'scan' ? [stage, code, issue, httpStatus, providerCode] : (threadId ?? target)
  return {
    id: sha256Hex(JSON.stringify([accountIdentity, kind, detail])),
    kind,
    threadId,
    target,
    failure,
    retryMode:
      isRetryableSourceFailure(failure) || isRunLimitFailure(failure) ? 'automatic' : 'manual',
  }
}

/** The id under which the review of a thread is open work. */
export function reviewItemId(accountIdentity: string, threadId: string) {
  return sha256Hex(JSON.stringify([accountIdentity, 'classification', threadId]))
}

/** Nothing is wrong with the thread: it only had no turn yet. */
export const waitsForReview: SourceFailure = {
  stage: 'classification',
  code: 'incomplete',
  count: 1,
  issue: 'batch-incomplete',
}

export function retriesAutomatically({ failure, retryMode }: EmailRecoveryItem) {
  if (isRunLimitFailure(failure)) return true
  return retryMode ? retryMode === 'automatic' : isRetryableSourceFailure(failure)
}

/** What an account's open work says of it. Single mails that can't be read leave it ready. */
export function accountStateOf(
  recovery: EmailRecoveryItem[],
): Pick<EmailTriageAccountState, 'recovery' | 'failures' | 'state'> {
  const isPartial = recovery.some((item) => item.kind !== 'read' || retriesAutomatically(item))
  const failures = mergeSourceFailures(recovery.map(({ failure }) => failure))
  return { recovery, failures: failures.slice(0, 64), state: isPartial ? 'partial' : 'ready' }
}
