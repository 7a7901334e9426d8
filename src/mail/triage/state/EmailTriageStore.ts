import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { deepFreeze } from '../../../shared/deepFreeze.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { ifPresent } from '../../../shared/errors/ifPresent.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { systemErrorCode, WorkspaceSaveError } from '../../../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../../../shared/KeyedSerialQueue.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { LongWork } from '../../../shared/node/LongWork.ts'
import { resolveThreadAlias } from '../../../shared/node/mail/mailThreadIdentity.ts'
import { isDamage, setAside } from '../../../shared/node/storage/openDatabase.ts'
import { removeUnfinishedWrites } from '../../../shared/node/storage/unfinishedWrites.ts'
import type { WriteCheck } from '../../../shared/node/storage/writeCheck.ts'
import { writeFileAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'
import {
  type EmailTriageFile,
  type EmailTriageRecord,
  emailTriageRecordSchema,
  type MailReadTarget,
} from '../../../shared/records/emailTriage.ts'
import { targetLookupKeys, threadLookupKeys } from '../../threads/lookupKeys.ts'
import { consolidateTriageRecords } from './consolidateTriageRecords.ts'
import {
  emptyFrame,
  readTriageFile,
  type TriageFrame,
  takeDrafts,
  triageFrameSchema,
} from './readTriageFile.ts'
import type { ThreadHead } from './ThreadHead.ts'
import { ThreadTable, type TimeWindow } from './ThreadTable.ts'

/** Which of the stored threads somebody needs: years of mail don't fit into memory. */
export type ThreadSelection =
  /** Also by the ids of threads that were merged into others. */
  | { threadIds: readonly string[] }
  /** Those of a mailbox to which any of the targets belong. */
  | { accountIdentity: string; targets: readonly MailReadTarget[] }

/** Everything but the threads; nobody may change it. */
export type TriageOverview = Omit<EmailTriageFile, 'records'>

interface Opened {
  threads: ThreadTable
  frame: TriageFrame
  /** That of the file, which may still be an older one. */
  text: string
  aliases: Record<string, string>
}

/** More than a run has targets: what is older than that, nobody asks for. */
const keptRecoveries = 2000

/**
 * The triage of one workspace: its threads in `threads.sqlite`, how far each mailbox was read, and
 * the user's drafts in `state.json`. Everything happens in the order in which it was asked for.
 */
export class EmailTriageStore {
  #folder: string
  #queue = new KeyedSerialQueue()
  #opened: Opened | undefined
  #isClosed = false

  constructor(workspacePath: string) {
    this.#folder = join(workspacePath, productFolder, 'email-triage', 'v1')
  }

  close() {
    return this.#queue.run('state', () => {
      this.#isClosed = true
      this.#opened?.threads.close()
      this.#opened = undefined
    })
  }

  /** Another one after each change of a thread; null without any. */
  revision() {
    return this.#inOrder(({ threads }) => threads.revision())
  }

  overview(): Promise<TriageOverview> {
    return this.#inOrder(({ frame, aliases }) => ({ ...frame, aliases }))
  }

  /** The records of the projection are the selected threads alone, and its own to change. */
  project<Result>(
    selection: ThreadSelection,
    projection: (state: EmailTriageFile) => Result,
  ): Promise<Result> {
    return this.#inOrder(async (opened) => {
      const { drafts, ...frame } = opened.frame
      const records = await readRecords(opened, selectedIds(opened, selection))
      return projection({ ...frame, records, aliases: opened.aliases })
    })
  }

  async record(threadId: string): Promise<EmailTriageRecord | undefined> {
    return this.project({ threadIds: [threadId] }, ({ records }) => Object.values(records)[0])
  }

  /** What is known of threads without their texts, by the ids that were asked for. */
  heads(threadIds: readonly string[]): Promise<Map<string, ThreadHead>> {
    return this.#inOrder((opened) => {
      const surviving = new Map(threadIds.map((id) => [id, resolveThreadAlias(opened, id)]))
      const found = byThread(opened.threads.heads([...new Set(surviving.values())]))
      return pick(surviving, found)
    })
  }

  /** The same by the ids of their reviews. */
  headsOfReviews(reviewIds: readonly string[]): Promise<Map<string, ThreadHead>> {
    return this.#inOrder((opened) => {
      const threadOf = opened.threads.threadsOfReviews(reviewIds)
      for (const [review, id] of threadOf) threadOf.set(review, resolveThreadAlias(opened, id))
      return pick(threadOf, byThread(opened.threads.heads([...new Set(threadOf.values())])))
    })
  }

  /**
   * Those that may need another judgment: not judged as they are, or on the user's list, or with a
   * draft. The others are looked at again only when new mail comes.
   */
  reviewable(accountIdentity: string): Promise<ThreadHead[]> {
    return this.#inOrder(({ threads, frame }) =>
      threads.reviewableHeads(accountIdentity, Object.keys(frame.drafts)),
    )
  }

  /** Whatever is listed, dismissed or has a draft, without the texts; and how many wait for a judgment. */
  listed(accountIdentities: readonly string[]) {
    return this.#inOrder(async ({ threads, frame }) => {
      const records: EmailTriageRecord[] = []
      const work = new LongWork()
      for (const text of threads.listed(accountIdentities, Object.keys(frame.drafts))) {
        if (work.isPauseDue) await work.pause()
        const record: EmailTriageRecord = JSON.parse(text)
        record.draft = frame.drafts[record.thread.threadId] ?? null
        records.push(record)
      }
      return { records, pending: threads.countPending(accountIdentities) }
    })
  }

  /** How people with these addresses, in small letters, call themselves; the latest comes last. */
  senders(accountIdentities: readonly string[], addresses: readonly string[]) {
    return this.#inOrder(({ threads }) => threads.senders(accountIdentities, addresses))
  }

  /** Whether any thread of a mailbox was found to matter. */
  hasListed(accountIdentity: string) {
    return this.#inOrder(({ threads }) => threads.hasListed(accountIdentity))
  }

  /** How many threads of a mailbox have no judgment of what they are now. */
  countWaiting(accountIdentity: string) {
    return this.#inOrder(({ threads }) => threads.countWaiting([accountIdentity]))
  }

  /** The ids of the threads with a message in this time, in order. */
  threadsWithMail(accountIdentities: readonly string[], window: TimeWindow) {
    return this.#inOrder(({ threads }) => threads.withMessagesIn(accountIdentities, window))
  }

  /** Another one after each message that came or was read in this mailbox. */
  readDigest(accountIdentity: string) {
    return this.#inOrder(({ threads }) => threads.readDigest(accountIdentity))
  }

  /**
   * Changes the selected threads, adds others, and whatever else the state holds. The check is asked
   * before, and again before anything is written.
   */
  update<Result>(
    selection: ThreadSelection,
    change: (state: EmailTriageFile) => Result,
    check?: WriteCheck,
  ): Promise<Result> {
    return this.#inOrder(async (opened) => {
      await check?.()
      const before = await readRecords(opened, selectedIds(opened, selection))
      const { drafts, ...frame } = structuredClone(opened.frame)
      const state = { ...frame, records: structuredClone(before), aliases: { ...opened.aliases } }
      const result = change(state)
      const { records, ...rest } = state
      await this.#save(opened, { ...rest, drafts }, { before, after: records }, check)
      return result
    })
  }

  async #save(
    opened: Opened,
    frame: Omit<TriageFrame, 'records'>,
    { before, after }: Record<'before' | 'after', EmailTriageFile['records']>,
    check?: WriteCheck,
  ) {
    const { threads } = opened
    for (const [threadId, record] of Object.entries(after)) {
      // Its thread may have been lost, and comes back from the mailbox.
      if (!before[threadId]) record.draft ??= frame.drafts[threadId] ?? null
    }
    const added = Object.entries(frame.aliases).filter(([id]) => !opened.aliases[id])
    const merged = { ...Object.fromEntries(added), ...(await joinCopies(opened, before, after)) }
    const removed = Object.keys(before).filter((threadId) => !after[threadId])
    for (const threadId of removed) delete frame.drafts[threadId]
    takeDrafts(after, frame.drafts)
    const next = triageFrameSchema.parse({
      ...frame,
      records: {},
      aliases: {},
      completedRecovery: latestRecoveries(frame.completedRecovery),
    })
    const work = new LongWork()
    const changed: [EmailTriageRecord, isRenewed: boolean][] = []
    for (const [threadId, record] of Object.entries(after)) {
      if (work.isPauseDue) await work.pause()
      const known = before[threadId]
      const plain = { ...record, draft: null }
      if (known && JSON.stringify({ ...known, draft: null }) === JSON.stringify(plain)) continue
      changed.push([emailTriageRecordSchema.parse(plain), !known || isRenewed(known, record)])
    }
    await check?.()
    if (changed.length > 0 || removed.length > 0) {
      threads.begin()
      try {
        for (const threadId of removed) threads.remove(threadId)
        for (const [record, isRenewed] of changed) {
          if (work.isPauseDue) await work.pause()
          threads.save(record, isRenewed)
        }
        for (const [threadId, survivor] of Object.entries(merged)) {
          const record = after[resolveThreadAlias({ aliases: merged }, survivor)]
          if (record) threads.saveAlias(record.thread.accountIdentity, threadId, survivor)
        }
        threads.commit()
      } catch (failure) {
        threads.rollback()
        throw isDamage(failure) ? failure : saveError(failure)
      }
      opened.aliases = { ...opened.aliases, ...merged }
      for (const [{ thread }] of changed) delete opened.aliases[thread.threadId]
    }
    await this.#write(opened, next, check)
  }

  async #write(opened: Opened, frame: TriageFrame, check?: WriteCheck) {
    const text = JSON.stringify(frame)
    if (text === opened.text) return
    await writeFileAtomically(this.#file, text, check)
    Object.assign(opened, { text, frame: deepFreeze(frame) })
    opened.threads.noteMailboxes()
  }

  get #threadsFile() {
    return join(this.#folder, 'threads.sqlite')
  }

  get #file() {
    return join(this.#folder, 'state.json')
  }

  #inOrder<Result>(work: (opened: Opened) => Result | Promise<Result>) {
    return this.#queue.run('state', async () => {
      if (this.#isClosed) throw new ProductError('cancelled', 'This workspace has closed.')
      try {
        return await this.#use(work)
      } catch (failure) {
        if (!isDamage(failure)) throw failure
        diagnostics.capture('storage.failed', failure, { stage: 'read', resource: 'mail' })
        this.#opened?.threads.close()
        this.#opened = undefined
        setAside(this.#threadsFile)
        return this.#use(work)
      }
    })
  }

  async #use<Result>(work: (opened: Opened) => Result | Promise<Result>) {
    this.#opened ??= await this.#open()
    return work(this.#opened)
  }

  async #open(): Promise<Opened> {
    await removeUnfinishedWrites(this.#folder, 'state.json')
    const text = (await ifPresent(readFile(this.#file, 'utf8'))) ?? ''
    const found = text ? await readTriageFile(text) : emptyFrame()
    if (!found) {
      diagnostics.emit('storage.failed', { stage: 'read', outcome: 'failed', resource: 'mail' })
      await rename(this.#file, `${this.#file}.corrupt-${Date.now()}`)
    }
    const threads = new ThreadTable(this.#threadsFile)
    try {
      return await this.#connect(threads, found ?? emptyFrame(), text)
    } catch (failure) {
      threads.close()
      throw failure
    }
  }

  async #connect(threads: ThreadTable, found: TriageFrame, text: string): Promise<Opened> {
    const { records, aliases, ...frame } = found
    const isEarlierForm = Object.keys(records).length > 0
    // Without its threads, what was read of a mailbox is unknown.
    const isLost = threads.isNew && !isEarlierForm
    const kept = isLost ? { ...emptyFrame(), drafts: frame.drafts } : found
    const opened: Opened = {
      threads,
      text,
      frame: deepFreeze({ ...kept, records: {}, aliases: {} }),
      aliases: threads.aliases(),
    }
    if (isEarlierForm) {
      // A take-over that was cut off has brought some already.
      const before = await readRecords(opened, Object.keys(records))
      await this.#save(opened, structuredClone({ ...frame, aliases }), { before, after: records })
    }
    return opened
  }
}

/** A full disk is told of alike, whatever was written. */
function saveError(failure: unknown) {
  const code = systemErrorCode(failure)
  const known = Object.entries({ SQLITE_FULL: 'ENOSPC', SQLITE_BUSY: 'EBUSY' })
  const [, meant = code] = known.find(([name]) => code?.startsWith(name)) ?? []
  return new WorkspaceSaveError(Object.assign(new Error(String(failure)), { code: meant }))
}

/** Merges changed threads with those that turn out to be the same; answers who went into whom. */
async function joinCopies(
  opened: Opened,
  before: EmailTriageFile['records'],
  after: EmailTriageFile['records'],
) {
  const aliases: Record<string, string> = {}
  let open = Object.values(after).filter((record) => {
    const known = before[record.thread.threadId]
    return !known || isRenewed(known, record)
  })
  if (open.length === 0) return aliases
  while (open.length > 0) {
    const found = open.flatMap(({ thread }) =>
      opened.threads.withKeys(thread.accountIdentity, [...threadLookupKeys(thread)]),
    )
    const others = [...new Set(found)].filter((id) => !after[id] && !before[id])
    const records = await readRecords(opened, others)
    Object.assign(before, records)
    Object.assign(after, structuredClone(records))
    open = Object.values(records)
  }
  consolidateTriageRecords({ records: after, aliases })
  return aliases
}

/** Whether it is found by other ids or at other times than before. */
function isRenewed({ thread: known }: EmailTriageRecord, { thread }: EmailTriageRecord) {
  const signs = ({ sourceRevision }: typeof thread, keys: Iterable<string>) =>
    JSON.stringify([sourceRevision, ...keys])
  return signs(known, threadLookupKeys(known)) !== signs(thread, threadLookupKeys(thread))
}

function selectedIds({ threads, aliases }: Opened, selection: ThreadSelection) {
  if ('threadIds' in selection) {
    return selection.threadIds.map((id) => resolveThreadAlias({ aliases }, id))
  }
  const { accountIdentity, targets } = selection
  return threads.withKeys(accountIdentity, targets.flatMap(targetLookupKeys))
}

async function readRecords({ threads, frame }: Opened, threadIds: readonly string[]) {
  const records: EmailTriageFile['records'] = {}
  const work = new LongWork()
  for (const threadId of new Set(threadIds)) {
    if (work.isPauseDue) await work.pause()
    const [text] = threads.records([threadId])
    const { data } = emailTriageRecordSchema.safeParse(text && JSON.parse(text))
    if (data) records[threadId] = { ...data, draft: frame.drafts[threadId] ?? null }
  }
  return records
}

function latestRecoveries(completed: EmailTriageFile['completedRecovery']) {
  const entries = Object.entries(completed)
  if (entries.length <= keptRecoveries) return completed
  const time = ([, { completedAt }]: (typeof entries)[number]) => Date.parse(completedAt)
  return Object.fromEntries(entries.sort((a, b) => time(b) - time(a)).slice(0, keptRecoveries))
}

function byThread(heads: readonly ThreadHead[]) {
  return new Map(heads.map((head) => [head.threadId, head]))
}

function pick(threadOf: Map<string, string>, heads: Map<string, ThreadHead>) {
  return new Map(
    [...threadOf].flatMap(([asked, id]) => {
      const head = heads.get(id)
      return head ? [[asked, head] as const] : []
    }),
  )
}
