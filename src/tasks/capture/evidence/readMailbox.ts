/*
 * Reads a mailbox one batch at a time and turns what was read into evidence and a list of gaps.
 * The scan gets the saved cursor, the reads still open and a lookup of threads that are already
 * known. Each checkpoint and the final result pass through joinScan, which makes the next progress
 * from the last, and this is stored at once. What the lookup finds in the triage is collected on
 * the side and merged in at each join. One failure at most goes back to the caller, chosen by
 * whether the next turn may simply go on.
 */
import type { KnownThread, MailScanResult } from '../../../mail/MailSource.ts'
import { findKnownAmong } from '../../../mail/threads/findKnownAmong.ts'
import { mergeMailThread } from '../../../mail/threads/mergeMailThread.ts'
import { threadReadTarget } from '../../../mail/threads/readTargets.ts'
import { ThreadIndex } from '../../../mail/threads/ThreadIndex.ts'
import { captureEvidence } from '../../../mail/triage/evidence/mailEvidence.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import { isBatchIncomplete } from '../../../shared/mail/mailFailures.ts'
import { adoptKnownThreadId } from '../../../shared/node/mail/mailThreadIdentity.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type { MailReadTarget, MailThread } from '../../../shared/records/emailTriage.ts'
import type { SourceGap } from '../../../shared/records/sources.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import type { MailCaptureProgress } from '../staging/sourceInventory.ts'
import type { Collection } from './Collection.ts'
import type { DiscoveredAccount } from './discoverSources.ts'
import { uncertain } from './SavedProgress.ts'

const threadsOfTurn = 16

interface MailRead {
  progress: MailCaptureProgress
  failure?: SourceFailure
}

type Mailbox = Extract<DiscoveredAccount, { resource: 'mail' }>

/** Reads on in a mailbox, as far as one turn gets. Every step is saved. */
export async function readMailbox(
  collection: Collection,
  { account, identityKey, sourceAccess: access }: Mailbox,
  saved: MailCaptureProgress | undefined,
  earlier: SourceFailure | undefined,
): Promise<MailRead> {
  const { needs, request, range, saved: store } = collection
  let progress: MailCaptureProgress = saved ?? {
    access,
    ...range,
    threads: [],
    readMessageIds: [],
    cursor: null,
    scanComplete: false,
    complete: false,
    pending: [],
    observedAt: null,
  }
  // Its lookup is built from the progress before the scan; threads that arrive during the scan are
  // not added to it.
  const known = new KnownMail(collection, progress, identityKey)
  // Each call builds on the progress of the one before, so the joins must not overlap. known.found
  // is passed whole each time, as it grows while the scan runs.
  const take = async (result: MailScanResult) => {
    progress = joinScan(progress, result, known.found, identityKey)
    progress.observedAt = collection.now
    await store.saveInventory(progress)
  }
  // Taken before the scan, because checkpoints replace progress while it runs. Until the listing
  // is complete, the open reads go along with it as pendingTargets; after that they are passed as
  // retryTargets.
  const { pending, scanComplete } = progress
  const result = await collection.ask('read', (signal) =>
    needs.mail.scan({
      account,
      runProfile: request.profile,
      signal,
      execution: request.execution,
      since: range.from,
      through: range.through,
      cursor: progress.cursor,
      findKnown: (targets) => known.find(targets),
      ...(scanComplete ? { retryTargets: pending } : { pendingTargets: pending }),
      // A message that was read without a text is tried once more, and then has none.
      ...(earlier?.issue === 'missing-item' && {
        readOnceMessageIds: pending.flatMap(({ messageIds }) => messageIds),
      }),
      maximumThreads: threadsOfTurn,
      maximumReadBatches: 1,
      yieldAfterBatch: true,
      onCheckpoint: take,
    }),
  )
  // Goes through the same join as the checkpoints, so whatever came after the last of them is
  // saved as well.
  await take(result)
  const failures = [
    ...(result.failures ?? []),
    ...result.unfinishedReads.map(({ failure }) => failure),
  ]
  // A failure that holds up the next turn comes first. Otherwise a missing item is still returned,
  // although the next turn may go on: it comes back as the earlier failure, and only then are the
  // messages marked to be read once. Other failures are dropped, as the next turn just reads on.
  const failure =
    failures.find((one) => !mayGoOnAfter(one, earlier)) ??
    failures.find(({ issue }) => issue === 'missing-item')
  return failure ? { progress, failure } : { progress }
}

/** Whether the next turn need not wait for anything. */
export function mayGoOnAfter(failure: SourceFailure, earlier?: SourceFailure) {
  // A time to wait for overrules everything below, even for an incomplete batch.
  if (failure.retryNotBefore) return false
  // The first missing item lets the next turn go on; a second one in a row does not.
  const isFirstMiss = failure.issue === 'missing-item' && earlier?.issue !== 'missing-item'
  return isBatchIncomplete(failure) || isFirstMiss
}

/** What need not be read again: from this work, and from the triage. */
class KnownMail {
  /** Threads of the triage that are in the mailbox now. */
  readonly found: KnownThread[] = []
  #collection: Collection
  #identityKey: string
  #own: (targets: readonly MailReadTarget[]) => Promise<KnownThread[]>

  constructor(collection: Collection, progress: MailCaptureProgress, identityKey: string) {
    this.#collection = collection
    this.#identityKey = identityKey
    const { threads, readMessageIds } = progress
    this.#own = findKnownAmong(threads.map((thread) => ({ thread, readMessageIds })))
  }

  /**
   * For a thread known to both, this work's own copy wins and the triage copy is left out. Only
   * the triage threads go into found, since the own ones are in the progress already. A thread
   * found by two calls is listed twice, which joinScan resolves by its id.
   */
  async find(targets: readonly MailReadTarget[]) {
    const own = await this.#own(targets)
    const triaged = await this.#collection.needs.knownMail(this.#identityKey, targets)
    const ids = new Set(own.map(({ thread }) => thread.threadId))
    const others = triaged.filter(({ thread }) => !ids.has(thread.threadId))
    this.found.push(...others)
    return [...own, ...others]
  }
}

function joinScan(
  progress: MailCaptureProgress,
  result: MailScanResult,
  known: readonly KnownThread[],
  accountIdentity: string,
): MailCaptureProgress {
  const threads = new Map(progress.threads.map((thread) => [thread.threadId, thread]))
  const index = new ThreadIndex(progress.threads)
  for (const found of [...known.map(({ thread }) => thread), ...result.threads]) {
    // A thread of another account stops the join before anything is stored.
    if (found.accountIdentity !== accountIdentity)
      throw uncertain('Mail evidence has a different source identity.')
    // The thread takes on a known id before it is merged, or a copy under another id would become
    // a second thread. Adding it to the index lets later threads of the same result match it.
    const thread = adoptKnownThreadId(found, index.copiesOf(found))
    const merged = mergeMailThread(threads.get(thread.threadId), thread)
    threads.set(merged.threadId, merged)
    index.add(merged)
  }
  const read = new Set([
    ...progress.readMessageIds,
    ...known.flatMap(({ readMessageIds }) => readMessageIds),
    ...result.readMessageIds,
  ])
  const retired = new Set(result.retiredTargets.flatMap(({ messageIds }) => messageIds))
  // A thread goes only when all its messages are retired. If two of three are, it stays with all
  // three.
  const kept = [...threads.values()].filter(
    ({ messages }) => !messages.every(({ messageId }) => retired.has(messageId)),
  )
  // Retired messages count as settled, so they are not asked for again in the threads that stay.
  const pending = unreadTargets(result, kept, (id) => read.has(id) || retired.has(id))
  // A scan that only read targets says nothing about the listing, so this flag and the cursor keep
  // their earlier values. Only an explicit false counts; a missing flag means that the listing was
  // done.
  const scanComplete =
    result.discoveryPerformed === false ? progress.scanComplete : result.scanComplete
  return {
    ...progress,
    threads: kept,
    readMessageIds: [...read],
    pending,
    scanComplete,
    cursor: result.discoveryPerformed === false ? progress.cursor : result.cursor,
    complete: scanComplete && pending.length === 0 && !result.failures?.length,
  }
}

/** What is listed but not read, by the message: a thread counts as known as soon as it is listed. */
function unreadTargets(
  { unfinishedReads }: MailScanResult,
  threads: readonly MailThread[],
  isSettled: (messageId: string) => boolean,
): MailReadTarget[] {
  // Each thread is narrowed to its unread messages, and a thread with none left gives no target.
  const unread = threads.flatMap((thread) => {
    const messages = thread.messages.filter(({ messageId }) => !isSettled(messageId))
    return messages.length > 0 ? threadReadTarget({ ...thread, messages }) : []
  })
  const named = new Set(unread.flatMap(({ messageIds }) => messageIds))
  // Drops an unfinished read only if each of its messages is named above or settled: with m1 named
  // and m2 unknown, the whole target stays. A target without message ids is kept by its own check,
  // because every is true for an empty list.
  const others = unfinishedReads
    .map(({ target }) => target)
    .filter(
      ({ messageIds }) =>
        messageIds.length === 0 || !messageIds.every((id) => named.has(id) || isSettled(id)),
    )
  return [...unread, ...others]
}

/** The threads of which something was read, as tasks are looked for in them. */
export async function mailThreadEvidence(
  { access, observedAt, threads, readMessageIds }: MailCaptureProgress,
  { serializer }: Pick<Collection, 'serializer'>,
) {
  const evidence: CaptureEvidence[] = []
  // Without a time of reading there is no evidence yet; the second check also narrows access to
  // mail.
  if (!observedAt || access.resource !== 'mail') return evidence
  const provider = access.connectorId === 'gmail' ? 'gmail' : 'microsoft-mail'
  for (const thread of threads) {
    const own = new Set(thread.messages.map(({ messageId }) => messageId))
    // readMessageIds covers the whole mailbox, so it is cut down to the messages of this thread.
    const read = readMessageIds.filter((id) => own.has(id))
    const item = captureEvidence({ thread, readMessageIds: read }, { provider })
    if (!item) continue
    await serializer.checkpoint(Buffer.byteLength(item.content))
    // A new source revision gives a new fingerprint, while reading the same revision again gives
    // the same one.
    const fingerprint = jsonDigest([access, thread.threadId, thread.sourceRevision])
    evidence.push({ ...item, access, observedAt, evidence: { ...item.evidence, fingerprint } })
  }
  return evidence
}

/** The messages whose texts nobody could get. */
export function bodyGapOf({ access, observedAt, threads }: MailCaptureProgress): SourceGap[] {
  const messageIds = threads
    .flatMap(({ messages }) => messages)
    .filter(({ bodyStatus }) => bodyStatus === 'unavailable')
    .map(({ messageId }) => messageId)
  // One gap stands for the whole mailbox and names all such messages; without any, or before the
  // first save, the list is empty.
  if (!observedAt || messageIds.length === 0) return []
  return [{ access, observedAt, reason: 'body-unavailable', messageIds }]
}
