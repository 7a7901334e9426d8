import { latestTimestamp } from '../shared/errors/latestTimestamp.ts'
import { isRetryDeferred, type SourceFailure } from '../shared/errors/sourceFailure.ts'
import type { UnfinishedMailRead } from './MailSource.ts'

/** Reads that wait, too: whoever limits one read of a mailbox limits all of them. */
export function spreadRetryNotBefore(
  reads: readonly UnfinishedMailRead[],
  failures: readonly SourceFailure[],
): UnfinishedMailRead[] {
  const waits = failures.filter((failure) => isRetryDeferred(failure))
  const latest = latestTimestamp(...waits.map(({ retryNotBefore }) => retryNotBefore))
  if (!latest) return [...reads]
  return reads.map(({ target, failure }) => ({
    target,
    failure: { ...failure, retryNotBefore: latestTimestamp(failure.retryNotBefore, latest) },
  }))
}
