/*
 * Indexes known threads by their lookup keys, then gives for a list of targets the threads that
 * share a key. The `Set` keeps a thread found by several keys from appearing twice.
 */
import type { MailReadTarget } from '../../shared/records/emailTriage.ts'
import type { KnownThread } from '../MailSource.ts'
import { targetLookupKeys, threadLookupKeys } from './lookupKeys.ts'

/** `findKnown` of a scan, for threads that lie in memory. */
export function findKnownAmong(known: readonly KnownThread[]) {
  const byKey = new Map<string, KnownThread>()
  for (const each of known) {
    for (const key of threadLookupKeys(each.thread)) byKey.set(key, each)
  }
  return async (targets: readonly MailReadTarget[]) => [
    ...new Set(targets.flatMap(targetLookupKeys).flatMap((key) => byKey.get(key) ?? [])),
  ]
}
