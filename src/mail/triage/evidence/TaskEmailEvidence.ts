/*
 * Gives out stored mail as evidence: single threads, the newest ones, what was written in a time
 * window, and pages for task capture. Reads start from the accounts available at that moment, and
 * their identities decide which threads count; the rendering is left to mailEvidence.ts. Mail that
 * isn't stored yet comes in through `MailSearch`, whose hits are read back from the store once
 * kept. The last revision is remembered here, so that asking again is cheap.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { CaptureEvidence } from '../../../shared/records/captureEvidence.ts'
import type {
  EmailTriageRecord,
  MailAccount,
  MailMessage,
} from '../../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { PictureEvidence } from '../../../shared/records/workingPicture.ts'
import { type EvidenceNeeds, MailSearch, type SearchOptions } from './MailSearch.ts'
import { captureEvidence, evidenceText } from './mailEvidence.ts'

/** From the first moment until just before the second one. */
interface EvidenceWindow {
  from: string
  through: string
}

interface PageRequest extends EvidenceWindow {
  /** The last thread of the page before. */
  cursor?: string | null
  /**
   * Brought into the range of 1 to 100; 100 when left out.
   */
  limit?: number
}

interface Page<Item> {
  items: Item[]
  /**
   * Null after the last page. A page may hold few items or none and still have a next one, so
   * callers go by this and not by the number of items.
   */
  nextCursor: string | null
}

const mostRecent = 20
const longestPage = 100

/**
 * What the triage has read, for those who look for tasks and priorities: only of the mailboxes that
 * may be read now.
 */
export class TaskEmailEvidence {
  #needs: EvidenceNeeds
  #search: MailSearch
  /** The last answer of `taskEvidenceRevision`. */
  #known: { key: string; revision: string } | undefined

  constructor(needs: EvidenceNeeds) {
    this.#needs = needs
    this.#search = new MailSearch(needs)
  }

  async accounts(runProfile?: RunProfile) {
    return (await this.#needs.source.access(runProfile)).accounts
  }

  /** Up to 20 mails from anywhere in the mailbox, each with an id that `retain` takes for 15 minutes. */
  search(accountId: string, query: string, options: SearchOptions) {
    return this.#search.search(accountId, query, options)
  }

  /** Keeps a found mail. */
  async retain(id: string): Promise<PictureEvidence> {
    // Read back from the store and not taken from the hit: the text then covers messages of the
    // thread that were known before, too.
    const kept = await this.read(await this.#search.retain(id))
    if (kept) return kept
    throw new ProductError('policy-blocked', 'This message is no longer available to Tavrin.')
  }

  /** Fails when the account may no longer be read. */
  check(account: MailAccount, runProfile?: RunProfile) {
    return this.#search.check(account, runProfile)
  }

  /**
   * Null alike for an unknown thread, an account that can't be read now and a thread without
   * readable text.
   */
  async read(threadId: string): Promise<PictureEvidence | null> {
    const [accounts, record] = await Promise.all([
      this.#accountsByIdentity(),
      this.#needs.store.record(threadId),
    ])
    return record && accounts.has(record.thread.accountIdentity) ? evidenceText(record) : null
  }

  /** The newest threads whose last mail is of this time. */
  async recent(since: string, through?: string): Promise<PictureEvidence[]> {
    const { store } = this.#needs
    const accounts = await this.#accountsByIdentity()
    const [from, end] = [Date.parse(since), through ? Date.parse(through) : Number.MAX_SAFE_INTEGER]
    // The store finds threads with some mail in the window, but the last one may be later. For
    // May, a thread with mails of 2 May and 3 June is found here and dropped by the filter below.
    const threadIds = await store.threadsWithMail([...accounts.keys()], { from, through: end })
    const latest = [...(await store.heads(threadIds)).values()]
      .map(({ threadId, latestAt }) => ({ threadId, at: Date.parse(latestAt) }))
      .filter(({ at }) => at >= from && at < end)
      .sort((a, b) => b.at - a.at)
    const items: PictureEvidence[] = []
    // Loaded one by one, newest first, so that no more records are read than needed. Threads
    // without readable text don't count towards the 20.
    for (const { threadId } of latest) {
      const record = await store.record(threadId)
      const item = record && evidenceText(record)
      if (item) items.push(item)
      if (items.length === mostRecent) break
    }
    return items
  }

  /** What was written in this time, a page of threads at a time. */
  async committed(request: PageRequest): Promise<Page<PictureEvidence>> {
    const isOfTime = isSentIn(request)
    const size = pageSize(request)
    const items: PictureEvidence[] = []
    let cursor = request.cursor ?? null
    // Threads without text of this time drop out, so one inner page may not fill the request. With
    // a limit of 20 and 15 items from the first 100 threads, the next 100 are read. The loop wants
    // one item more than asked for, which proves that another page exists.
    do {
      const page = await this.#page({ ...request, cursor, limit: longestPage }, (record) =>
        evidenceText(record, isOfTime),
      )
      items.push(...page.items)
      cursor = page.nextCursor
    } while (cursor && items.length <= size)
    // The id of an item is its thread id and therefore serves as cursor. Items beyond the limit
    // are thrown away and read again for the next page.
    return {
      items: items.slice(0, size),
      nextCursor: items.length > size ? items[size - 1]!.id : null,
    }
  }

  /** The threads with mail of this time, whole. */
  async taskEvidence(request: PageRequest): Promise<Page<CaptureEvidence>> {
    return this.#page(request, captureEvidence)
  }

  /** Another one whenever `taskEvidence` may give something else; null while that can't be said. */
  async taskEvidenceRevision(window: EvidenceWindow): Promise<string | null> {
    const { store } = this.#needs
    const revision = await store.revision()
    if (revision === null) return null
    // Sorted, so that accounts listed in another order don't make another revision.
    const identities = [...(await this.#accountsByIdentity()).keys()].sort()
    const key = JSON.stringify([revision, identities, window])
    // Same store, accounts and window as last time: the search for threads can be spared.
    if (this.#known?.key === key) return this.#known.revision
    const threadIds = await this.#threadsIn(identities, window)
    // The store changed during the search, and the list may not belong to the revision read first.
    // Nothing is remembered then.
    if ((await store.revision()) !== revision) return null
    // The window isn't hashed itself: two windows that cover the same threads give the same whole
    // threads.
    this.#known = { key, revision: sha256Hex(JSON.stringify([revision, identities, threadIds])) }
    return this.#known.revision
  }

  async #page<Item>(
    { cursor, limit, ...window }: PageRequest,
    show: (record: EmailTriageRecord, account: MailAccount) => Item | null,
  ): Promise<Page<Item>> {
    const { store } = this.#needs
    const accounts = await this.#accountsByIdentity()
    const all = await this.#threadsIn([...accounts.keys()], window)
    // Relies on the store listing thread ids in ascending order. Comparing instead of looking up
    // the cursor works even when that thread has left the window.
    const remaining = cursor ? all.filter((threadId) => threadId > cursor) : all
    const size = pageSize({ limit })
    const threadIds = remaining.slice(0, size)
    const records = await store.project({ threadIds }, ({ records }) => records)
    // The cursor goes by threads, not by items: a page whose records all showed nothing still
    // leads on to the next.
    return {
      items: threadIds.flatMap((threadId) => {
        const record = records[threadId]
        return (record && show(record, accounts.get(record.thread.accountIdentity)!)) ?? []
      }),
      nextCursor: remaining.length > size ? threadIds.at(-1)! : null,
    }
  }

  async #threadsIn(identities: string[], { from, through }: EvidenceWindow) {
    const window = { from: Date.parse(from), through: Date.parse(through) }
    // An empty or reversed window gives no threads, and neither does a date that can't be parsed,
    // since comparing with NaN is false.
    return window.from < window.through ? this.#needs.store.threadsWithMail(identities, window) : []
  }

  async #accountsByIdentity() {
    const accounts = await this.accounts()
    return new Map(accounts.map((account) => [mailAccountIdentity(account), account]))
  }
}

/**
 * 0 becomes 1, 20 stays, 250 becomes 100. At least one thread per page is what keeps the cursor
 * moving.
 */
function pageSize({ limit = longestPage }: Pick<PageRequest, 'limit'>) {
  return Math.min(Math.max(limit, 1), longestPage)
}

/**
 * The end is excluded, so a mail of 1 June, 00:00, belongs to June and not to May as well. The
 * bounds are parsed once for all messages.
 */
function isSentIn({ from, through }: EvidenceWindow) {
  const [start, end] = [Date.parse(from), Date.parse(through)]
  return ({ sentAt }: MailMessage) => Date.parse(sentAt) >= start && Date.parse(sentAt) < end
}
