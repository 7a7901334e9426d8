/*
 * Searches one mail account on demand and holds the hits in memory until one of them is wanted in
 * the triage store. A search asks for access, scans, asks for access again and files each usable
 * thread under a random id. Keeping takes such an id, checks its age and the account, and merges
 * the thread into the stored records. The map of found threads is the only link between the two
 * steps, so an id means nothing to another instance.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  adoptKnownThreadId,
  isListedMailbox,
  mailAccountIdentity,
} from '../../../shared/node/mail/mailThreadIdentity.ts'
import {
  type MailAccount,
  type MailThread,
  mailThreadSchema,
} from '../../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { SetupMessageSearchResult } from '../../../shared/records/setupSources.ts'
import type { SystemClock } from '../../../shared/SystemClock.ts'
import type { MailSourceRouter } from '../../MailSourceRouter.ts'
import { threadReadTarget } from '../../threads/readTargets.ts'
import { readOf } from '../state/consolidateTriageRecords.ts'
import type { EmailTriageStore } from '../state/EmailTriageStore.ts'
import { keepFoundThread } from '../state/keepFoundThread.ts'

export interface SearchOptions {
  signal: AbortSignal
  runProfile: RunProfile
}

export interface EvidenceNeeds {
  store: EmailTriageStore
  source: Pick<MailSourceRouter, 'access' | 'scan'>
  clock: Pick<SystemClock, 'now'>
}

/**
 * Everything that keeping needs later, so that the mailbox isn't scanned a second time.
 */
interface Found {
  thread: MailThread
  account: MailAccount
  readIds: Set<string>
  expiresAt: number
}

const mostThreads = 20
/**
 * Counted over all searches of this instance, not per search.
 */
const mostFound = 100
const lifetimeMs = 15 * 60_000

/** Looks for single mails in the whole mailbox; the user may keep what is found. */
export class MailSearch {
  #needs: EvidenceNeeds
  #found = new Map<string, Found>()

  constructor(needs: EvidenceNeeds) {
    this.#needs = needs
  }

  /**
   * Fewer results than there might be are marked with `limited`; a scan that found nothing and
   * didn't finish is an error instead.
   */
  async search(
    accountId: string,
    query: string,
    { signal, runProfile }: SearchOptions,
  ): Promise<SetupMessageSearchResult> {
    const { source } = this.#needs
    const { accounts } = await source.access(runProfile)
    const account = accounts.find((each) => each.accountId === accountId)
    if (!account) {
      const message = 'This account is not available. Review your source connections.'
      throw new ProductError('policy-blocked', message)
    }
    const result = await source.scan({
      account,
      query,
      signal,
      runProfile,
      since: '1970-01-01T00:00:00Z',
      cursor: null,
      maximumThreads: mostThreads,
    })
    // A scan may return although it was cancelled; nothing of it may be filed then.
    signal.throwIfAborted()
    // The scan takes time, and the account may have been disconnected or changed meanwhile.
    await this.check(account, runProfile)
    const read = new Set(result.readMessageIds)
    // The limit is applied again here, whatever number of threads the source returned. A thread
    // that doesn't fit the schema fails the search.
    const items = result.threads
      .slice(0, mostThreads)
      .flatMap((thread) => this.#keep(mailThreadSchema.parse(thread), account, read))
    // Runs after the new hits are filed: at most 20 come in, far below the cap of 100, so the
    // oldest make room and not the ones just answered.
    this.#forgetOld()
    const { complete, failures = [], unfinishedReads } = result
    const limited = !complete || failures.length > 0 || unfinishedReads.length > 0
    // Nothing found by a complete scan is a proper answer. Nothing found by a limited one would
    // look the same to the user, so it is thrown.
    if (items.length > 0 || !limited) return { items, limited }
    throw new ProductError(
      'runtime-unavailable',
      'The message search did not finish reading results. Try again or review the account connection.',
      failures[0] && { failure: failures[0] },
    )
  }

  /** Puts a found thread to the others; answers its id there. */
  async retain(id: string) {
    const found = this.#found.get(id)
    // The end is exclusive: a hit of 12:00 is refused at 12:15 sharp. Keeping doesn't remove the
    // hit, so the same id works again until then.
    if (!found || found.expiresAt <= this.#now()) {
      throw new ProductError('conflict', 'This search has expired. Find the message again.')
    }
    const { account, readIds } = found
    await this.check(account)
    const selection = {
      accountIdentity: mailAccountIdentity(account),
      targets: [threadReadTarget(found.thread)],
    }
    // Callers must go on with the id returned here: it is the one of the record as kept, not the
    // one of the search hit.
    return this.#needs.store.update(selection, ({ records }) => {
      const known = Object.values(records).map(({ thread }) => thread)
      return keepFoundThread(records, adoptKnownThreadId(found.thread, known), readIds).threadId
    })
  }

  /** Fails when the account may no longer be read. */
  async check(account: MailAccount, runProfile?: RunProfile) {
    const { accounts } = await this.#needs.source.access(runProfile)
    if (isListedMailbox(account, accounts)) return
    const message = 'Account access changed. Review your source connections.'
    throw new ProductError('policy-blocked', message)
  }

  /**
   * Answers a list of one or none, which `flatMap` in the search flattens; a thread of another
   * account stops the search.
   */
  #keep(thread: MailThread, account: MailAccount, read: Set<string>) {
    const isOfAccount =
      thread.accountIdentity === mailAccountIdentity(account) &&
      thread.accountId === account.accountId
    if (!isOfAccount) {
      throw new ProductError('policy-blocked', 'The search returned a different account.')
    }
    const readIds = new Set(readOf(thread, read))
    // The first message that was read and has text. It follows the same rule as `readMessages` in
    // mailEvidence.ts, so a thread without one would give no evidence after being kept.
    const shown = thread.messages.find(
      ({ messageId, text, bodyStatus }) =>
        readIds.has(messageId) && text.trim() !== '' && bodyStatus !== 'unavailable',
    )
    if (!shown) return []
    const id = randomUUID()
    this.#found.set(id, { thread, account, readIds, expiresAt: this.#now() + lifetimeMs })
    return [
      {
        id,
        title: thread.subject.slice(0, 500),
        sentAt: thread.latestAt,
        sender: (shown.from.name || shown.from.address).slice(0, 500),
        excerpt: shown.text.slice(0, 1000),
      },
    ]
  }

  #forgetOld() {
    const now = this.#now()
    // A map is walked in order of insertion, oldest first, and deleting during the walk is
    // allowed. The size is read anew each time: of 120 fresh hits the first 20 go.
    for (const [id, { expiresAt }] of this.#found) {
      if (expiresAt <= now || this.#found.size > mostFound) this.#found.delete(id)
    }
  }

  #now() {
    return this.#needs.clock.now().getTime()
  }
}
