/*
 * Does the reading part of a turn: it asks the source for new or unread mail and stores each
 * checkpoint and the final result in the same way. Cursor, search start and unread items go from
 * the stored account into the scan, and `saveScan` writes their new values back, so that a later
 * turn can go on from there. `turn.opened` carries unfinished work from one save to the next, and
 * `proveCollection` then records what was searched. `withoutIdleTurns` has to come before the last
 * save, because it changes what is stored as unfinished.
 */
import { liesTooFarAhead } from '../../../routines/schedule/liesTooFarAhead.ts'
import { hashAccountAddress } from '../../../runtime/connectors/connectorIds.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import type { EmailRecoveryItem } from '../../../shared/records/emailTriage.ts'
import type { MailScanResult } from '../../MailSource.ts'
import { messagesWithoutText } from '../../threads/messagesToRead.ts'
import { threadReadTarget } from '../../threads/readTargets.ts'
import { emailCollectionScope, historyKey } from '../state/mailCollection.ts'
import { accountStateOf } from '../state/recoveryItems.ts'
import type { AccountTurn } from './AccountTurn.ts'
import type { AccountWork } from './RefreshRequest.ts'
import { saveScannedThreads, searchIncomplete, unfinishedScan } from './saveScan.ts'

const hourMs = 60 * 60_000
/**
 * How far back the search goes when no usable time of an earlier completion is stored.
 */
const firstLookMs = 7 * 24 * hourMs
/** Mail comes late now and then. */
const overlapMs = 48 * hourMs
const readBatches = 2

/** Looks for new mail, or reads what was left unread; each step is saved at once. */
export async function collectMail(
  turn: AccountTurn,
  freshStart: string | null,
): Promise<undefined> {
  const { context, request, work, selected } = turn
  const { execution, historyRange, runProfile, signal, maximumThreads } = request
  const isSearch = mayLookForMail(turn)
  const reads = selected.filter(({ kind }) => kind === 'read')
  const pendingTargets = reads.flatMap(({ target }) => target ?? [])
  // Leaves before the dependencies are asked, so a turn with nothing to read can't be deferred
  // here.
  if (!isSearch && pendingTargets.length === 0) return
  const { account, identity: accountIdentity } = work
  const { accountId } = account
  turn.deferral =
    (await execution.dependencies?.beforeRead({ accountId, resource: 'mail' })) ?? null
  // This isn't a failure: the deferral stays on the turn, goes out with the account's result and
  // keeps the mailbox from counting as completed.
  if (turn.deferral) return

  const since = searchStart(turn, freshStart)
  // A history range has a cursor of its own, so looking back doesn't move the place of the
  // ordinary search.
  const cursor = (historyRange ? turn.range?.cursor : turn.account.cursor) ?? null
  // Unread items that weren't selected for this turn are included too; they go to the scan as
  // deferred targets, the selected ones as pending or retry targets.
  const unread = turn.account.recovery.flatMap(({ id, target, failure }) =>
    target ? { target, failure, isPending: reads.some((item) => item.id === id) } : [],
  )
  turn.readOnceMessageIds = messagesWithoutText(unread)
  // Compares thread objects by reference, so a thread handed over again in a later result isn't
  // written twice. Threads are added only after their save has succeeded; after a failed one they
  // still count as unsaved.
  const saved = new Set<object>()
  const save = async (result: MailScanResult) => {
    const threads = result.threads.filter((thread) => !saved.has(thread))
    await saveScan(turn, { ...result, threads }, { isSearch, since })
    for (const thread of threads) saved.add(thread)
  }
  const result = await context.source.scan({
    account,
    runProfile,
    signal,
    execution,
    since,
    // Also two days later, when the search begins at another moment of the same day.
    ...(freshStart && { notBefore: freshStart }),
    cursor,
    ...(historyRange && { through: historyRange.through }),
    ...(maximumThreads && { maximumThreads: shareOf(maximumThreads, work) }),
    findKnown: (targets) =>
      context.store.project({ accountIdentity, targets }, ({ records }) => Object.values(records)),
    ...(isSearch ? { pendingTargets } : { retryTargets: pendingTargets }),
    deferredReadTargets: unread.filter(({ isPending }) => !isPending).map(({ target }) => target),
    readOnceMessageIds: turn.readOnceMessageIds,
    maximumReadBatches: readBatches,
    yieldAfterBatch: true,
    onCheckpoint: save,
  })
  // Only an explicit `false` means that nothing was listed. Idleness is then judged by the reads,
  // since a cursor that nobody used would look stuck.
  const asked = { isSearch: isSearch && result.discoveryPerformed !== false, cursor }
  // One page is all that a check with a limit looks at.
  turn.threadsMayGrow = result.threadsMayGrow === true && maximumThreads === undefined
  await save(withoutIdleTurns(result, { ...asked, pending: pendingTargets.length }))
}

/**
 * A failed scan blocks another search in the same check, while a failed read of single messages
 * doesn't.
 */
function mayLookForMail({ account, failedIds, isWhole, wasSearched, work }: AccountTurn) {
  const hasFailed =
    failedIds.has(work.account.accountId) ||
    account.recovery.some(({ id, kind }) => kind === 'scan' && failedIds.has(id))
  return isWhole && !wasSearched && !hasFailed
}

function searchStart({ account, request, context }: AccountTurn, freshStart: string | null) {
  if (request.historyRange) return request.historyRange.from
  const now = context.clock.now()
  // After a clock that was ahead, mail would be missed for as long.
  const isKnown = (time: string | null) => time !== null && !liesTooFarAhead(time, now)
  // An unfinished search keeps its old start, because the stored cursor belongs to it. Otherwise
  // the start is two days before the last completion: a search completed on Friday at noon leads
  // to one from Wednesday at noon. A later `freshStart` wins over both.
  const { scanSince, lastCompletedAt } = account
  const start = isKnown(lastCompletedAt)
    ? Date.parse(lastCompletedAt!) - overlapMs
    : now.getTime() - firstLookMs
  const since = isKnown(scanSince) ? scanSince! : new Date(start).toISOString()
  return freshStart && Date.parse(freshStart) > Date.parse(since) ? freshStart : since
}

/** Of a limit for all accounts. */
function shareOf(maximum: number, { position, count }: AccountWork) {
  // The remainder goes to the first positions: 10 threads for 3 accounts make 4, 3 and 3. Each
  // account gets at least one, so 2 threads for 3 accounts make 1, 1 and 1.
  return Math.max(1, Math.floor(maximum / count) + Number(position < maximum % count))
}

async function saveScan(
  turn: AccountTurn,
  result: MailScanResult,
  { isSearch, since }: { isSearch: boolean; since: string },
) {
  const { request, work, selected, startedAt } = turn
  const { historyRange, maximumThreads } = request
  const { identity: accountIdentity } = work
  const { threads, retiredTargets, cursor, progress } = result
  const isListed = isSearch && result.discoveryPerformed !== false
  const isComplete = isListed && result.scanComplete
  const targets = [...threads.map(threadReadTarget), ...retiredTargets]
  // Takes off what this turn set out to do and what its last save left open; whatever is still
  // unfinished comes back through `open`. Each save thus replaces the state of the checkpoint
  // before it. Scan items are closed only by a search.
  const closed = new Set(
    [...selected, ...turn.opened.values()]
      .filter(({ kind }) => kind === 'read' || (kind === 'scan' && isSearch))
      .map(({ id }) => id),
  )
  await turn.save({ accountIdentity, targets }, (state, account) => {
    saveScannedThreads(state.records, accountIdentity, result)
    // Has to follow `saveScannedThreads`, so that the unfinished work is worked out with the new
    // threads in place.
    const known = Object.values(state.records).map(({ thread }) => thread)
    const open = unfinishedScan(result, { accountIdentity, threads: known, isSearch, isComplete })
    const ids = new Set([...closed, ...open.map(({ id }) => id)])
    const isRead = isReadBy(result)
    const others = account.recovery.filter((item) => !ids.has(item.id) && !isRead(item))
    Object.assign(account, accountStateOf([...others, ...open]))
    turn.opened = new Map(open.map((item) => [item.id, item]))
    // Reading leftovers says nothing about new mail, so cursor and completion stay as they are.
    if (!isSearch) return
    if (historyRange) {
      const { from, through } = historyRange
      const completedAt = isComplete ? startedAt : null
      const key = historyKey(accountIdentity, historyRange)
      state.historyRanges[key] = { from, through, cursor, completedAt }
      return
    }
    Object.assign(account, { cursor, scanSince: isComplete ? null : since })
    // The start of the turn, not its end: mail that comes in while the scan runs falls into the
    // next search.
    if (isComplete) account.lastCompletedAt = startedAt
  })
  // One page is all that a check with a limit looks at.
  await proveCollection(turn, { isComplete, isOver: isListed && maximumThreads !== undefined })
  if (isComplete) turn.observation = observationOf(turn)
  const { completed, total, unit } = progress ?? {
    completed: threads.length,
    total: null,
    unit: 'threads',
  }
  const message = progress
    ? 'Reading discovered email'
    : `Finding email · ${threads.length} threads retrieved`
  turn.report('collecting', message, { completed, total, unit })
}

/** Work of earlier checks that this one has done on its way. */
function isReadBy({ readMessageIds }: MailScanResult) {
  const read = new Set(readMessageIds)
  return ({ kind, target }: EmailRecoveryItem) => {
    const ids = (kind === 'read' && target?.messageIds) || []
    // `every` holds for an empty list, so without the length test an item with no message ids
    // would count as read.
    return ids.length > 0 && ids.every((id) => read.has(id))
  }
}

/** Lets later turns of the same check know that the mailbox was searched, and proves at its end what it has read. */
async function proveCollection(
  turn: AccountTurn,
  { isComplete, isOver }: { isComplete: boolean; isOver: boolean },
) {
  const { request, work, context, wasSearched, account } = turn
  const { historyRange, runProfile } = request
  const { sourceOperation: operation } = request.execution
  // A mailbox searched in an earlier turn comes through here as well, since reading its leftovers
  // can change the evidence.
  if (!operation || !(isComplete || isOver || wasSearched)) return
  const { identity: accountIdentity } = work
  const whole = emailCollectionScope({ operation, accountIdentity, runProfile, historyRange })
  // What was listed only in part proves nothing to others.
  const found = isComplete ? whole : emailCollectionScope({ ...partOf, operation, runProfile })
  // A later turn keeps the scope that was recorded with the search, so reading leftovers can't
  // turn a part into the whole.
  const scope = wasSearched ? account.collection!.scope : found
  const evidence = await context.store.readDigest(accountIdentity)
  if (account.collection?.evidence === evidence && wasSearched) return
  await turn.save({ threadIds: [] }, (_state, account) => {
    account.collection = { operation, scope, evidence }
  })
}

/**
 * Takes the place of the real identity and range in the scope of a partial listing.
 */
const partOf = { accountIdentity: 'part', historyRange: null }

function observationOf({ request, work, startedAt }: AccountTurn) {
  const { accountId, address, provider: connectorId } = work.account
  const { providerId } = request.runProfile
  const identityRevision = hashAccountAddress(address)
  return {
    access: { providerId, connectorId, resource: 'mail' as const, accountId, identityRevision },
    observedAt: startedAt,
  }
}

/** Work that doesn't get on has failed: otherwise the check would go round in circles. */
function withoutIdleTurns(
  result: MailScanResult,
  asked: { isSearch: boolean; cursor: string | null; pending: number },
): MailScanResult {
  const { unfinishedReads, cursor, scanComplete, readMessageIds, retiredTargets } = result
  // A search is idle if it ends on the cursor it began with; reading is idle if nothing was read
  // or retired and no fewer reads are open than were asked for. With 3 asked and 3 open it is
  // idle, but a single message read is enough to go on.
  const isIdle = asked.isSearch
    ? !scanComplete && cursor !== null && cursor === asked.cursor
    : [...readMessageIds, ...retiredTargets].length === 0 && unfinishedReads.length >= asked.pending
  if (!isIdle) return result
  // Pages that lead in a circle, without any failure: the next check begins anew.
  if (asked.isSearch && !result.failures?.length) {
    return { ...result, cursor: null, failures: [searchIncomplete] }
  }
  // Takes off only 'batch-incomplete', which would pass the failure off as a batch still under
  // way; other issues stay.
  const settle = ({ issue, ...failure }: SourceFailure): SourceFailure =>
    issue && issue !== 'batch-incomplete' ? { ...failure, issue } : failure
  return {
    ...result,
    failures: result.failures?.map(settle),
    unfinishedReads: unfinishedReads.map(({ target, failure }) => ({
      target,
      failure: settle(failure),
    })),
  }
}
