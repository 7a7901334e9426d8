/*
 * Joins the mailboxes that the source opens to a run profile with the store's records and the
 * tasks linked to their threads. For the list, access comes first, since it decides which
 * identities the store is asked for; the records are then sorted once and split into items,
 * dismissed threads and drafts. A single thread is looked up through findThread, both to show it
 * and to find the record that a dismissal changes. No finished view is kept, only the promises of
 * those still being made.
 */
import type { SourceInspection } from '../../../routines/demand/Demand.ts'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { sortEmailTriageItems } from '../../../shared/mail/sortEmailTriageItems.ts'
import { mailAccountIdentity } from '../../../shared/node/mail/mailThreadIdentity.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import {
  defaultEmailTriageAccountState,
  type EmailThreadDetail,
  type EmailTriageRecord,
  type EmailTriageView,
  isTriageRecordDismissed,
} from '../../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { EmailTaskLink } from '../../../shared/records/tasks.ts'
import type { FindDraftSave } from '../drafts/settleDraftSave.ts'
import { findThread } from '../findThread.ts'
import type { TriageContext } from '../TriageContext.ts'
import { trimThreadForView } from './trimThreadForView.ts'

interface Needs extends Pick<TriageContext, 'store' | 'source' | 'changed'> {
  /** The tasks that come from these threads. */
  taskLinks(threadIds: string[]): Promise<Record<string, EmailTaskLink[]>>
  findDraftSave: FindDraftSave
}

/** Shows what was read and judged, always only of the mailboxes that may be read now. */
export class TriageViews {
  #needs: Needs
  #views = new Map<string, Promise<EmailTriageView>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Whoever asks while it is being made gets the same one. */
  view(runProfile?: RunProfile): Promise<EmailTriageView> {
    const key = runProfile?.providerId ?? ''
    const known = this.#views.get(key)
    if (known) return known
    // The entry goes once the view has settled, even when it failed, so the next call reads anew.
    // The callback of finally never runs at once, so the entry is set before it can be deleted.
    const view = this.#view(runProfile).finally(() => this.#views.delete(key))
    this.#views.set(key, view)
    return view
  }

  async #view(runProfile?: RunProfile): Promise<EmailTriageView> {
    const { store, source } = this.#needs
    const access = await source.access(runProfile)
    // Keeps the order of access.accounts, because the status of each account is found below by the
    // same index.
    const identities = access.accounts.map(mailAccountIdentity)
    const [{ accounts }, { records, pending }] = await Promise.all([
      store.overview(),
      store.listed(identities),
    ])
    // Undefined when the links could not be read; the view then has no taskLinks at all, while an
    // empty object means that they were read and there are none.
    const taskLinks = await this.#taskLinks(records)
    const sorted = sortEmailTriageItems(records)
    // Applies to items only. A thread that is not judged yet or 'not-surfaced' still appears among
    // the drafts when its draft has more than blanks in it, and a dismissed one can be there too.
    const isListed = ({ classification }: EmailTriageRecord) =>
      classification !== null && classification.disposition !== 'not-surfaced'
    return {
      ...(taskLinks && { taskLinks }),
      sourceState: access.state,
      accounts: access.accounts.map((account, index) => ({
        ...account,
        status: accounts[identities[index]!] ?? defaultEmailTriageAccountState(),
      })),
      items: sorted.filter((record) => !isTriageRecordDismissed(record) && isListed(record)),
      dismissed: sorted.filter(isTriageRecordDismissed),
      drafts: sorted.filter(({ draft }) => draft?.body.trim()),
      pending,
    }
  }

  /** One thread, with the beginnings of its texts. */
  async detail(threadId: string, runProfile?: RunProfile): Promise<EmailThreadDetail> {
    const { account, record } = await this.whole(threadId, runProfile)
    return { account, record: { ...record, thread: trimThreadForView(record.thread) } }
  }

  /** The same with all that is stored of it. */
  whole(threadId: string, runProfile?: RunProfile): Promise<EmailThreadDetail> {
    return findThread(this.#needs, this.#needs.findDraftSave, { threadId, runProfile })
  }

  /** Keeps the thread off the list until somebody writes again; or puts it back. */
  async dismiss(threadId: string, dismissed: boolean, runProfile?: RunProfile) {
    const { record } = await this.whole(threadId, runProfile)
    const { threadId: id } = record.thread
    // The version is taken from the stored record inside the update, not from the one read above.
    // Nothing is written when the store no longer has the record.
    await this.#needs.store.update({ threadIds: [id] }, ({ records }) => {
      const stored = records[id]
      if (stored) stored.dismissedThrough = dismissed ? stored.thread.incomingVersion : null
    })
    this.#needs.changed()
  }

  /** How people call themselves in their mail, by their addresses in small letters. */
  async senders(addresses: readonly string[], runProfile?: RunProfile) {
    const { store, source } = this.#needs
    const { accounts } = await source.access(runProfile)
    return store.senders(accounts.map(mailAccountIdentity), addresses)
  }

  /** How old what is known of each mailbox is. */
  async refreshEvidence(runProfile: RunProfile): Promise<SourceInspection> {
    const { store, source } = this.#needs
    const [access, { accounts }] = await Promise.all([source.access(runProfile), store.overview()])
    return {
      accounts: access.accounts.map((account) => {
        const identity = mailAccountIdentity(account)
        // A mailbox of which the store has no state yet is still reported, with null for
        // observedAt and no open work.
        const { lastCompletedAt: observedAt = null, recovery = [] } = accounts[identity] ?? {}
        return {
          key: sha256Hex(account.accountId),
          identityRevision: sha256Hex(identity),
          targetId: account.accountId,
          observedAt,
          recoveryTargetIds: recovery.map(({ id }) => id),
        }
      }),
    }
  }

  async #taskLinks(records: readonly EmailTriageRecord[]) {
    try {
      return await this.#needs.taskLinks(records.map(({ thread }) => thread.threadId))
    } catch (failure) {
      // The links only add to the view, so a failure to read them is noted and the mail is shown
      // without them.
      diagnostics.capture('email.triage-issue', failure, { stage: 'storage', outcome: 'partial' })
      return undefined
    }
  }
}
