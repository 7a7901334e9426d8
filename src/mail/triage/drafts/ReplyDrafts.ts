/*
 * Manages reply drafts from the first text to the copy in the mailbox. Operations look up the
 * stored record, do their slow work with the mailbox or the AI, and then write through
 * `store.update`, where the draft's revision is compared again because it may have changed
 * meanwhile. A save first claims the draft under a new operation id, then calls the source, then
 * notes the outcome under that same id. `#saving` holds the ids of running saves, so that a lookup
 * made in between does not settle them too early.
 */
import { randomUUID } from 'node:crypto'
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import {
  isLikelySameMailThread,
  isSameMailThread,
  matchKnownThread,
} from '../../../shared/node/mail/mailThreadIdentity.ts'
import {
  type DraftEditRequest,
  draftEditRequestSchema,
  type EmailThreadDetail,
  type EmailTriageRecord,
  type MailThread,
  mailThreadSchema,
  type ReplyDraft,
  type ReplyMode,
} from '../../../shared/records/emailTriage.ts'
import type { RunProfile } from '../../../shared/records/runProfiles.ts'
import type { MailboxDraftSaveResult } from '../../MailSource.ts'
import { mergeMailThread } from '../../threads/mergeMailThread.ts'
import { assertAccess } from '../assertAccess.ts'
import { findThread } from '../findThread.ts'
import { readOf } from '../state/consolidateTriageRecords.ts'
import type { TriageContext } from '../TriageContext.ts'
import { type DraftEdit, editedDraft, isUnsettled } from './editedDraft.ts'
import { type FindDraftSave, noteDraftSave } from './settleDraftSave.ts'

interface Needs extends TriageContext {
  findDraftSave: FindDraftSave
}

/** For whatever needs the mailbox or the AI. */
interface DraftWork {
  signal: AbortSignal
  runProfile: RunProfile
}

/**
 * Replies that the user prepares here. They can be put into the mailbox as drafts, and are never sent.
 * What the user has written is only ever replaced by the user.
 */
export class ReplyDrafts {
  #needs: Needs
  /** Saves under way: their records can't tell yet how they end. */
  #saving = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reads the thread as it is in the mailbox now, and keeps what is new. */
  async readFullThread(threadId: string, work: DraftWork): Promise<EmailThreadDetail> {
    const { account, record } = await this.#find(threadId, work.runProfile)
    const read = await this.#readThread({ account, record }, work)
    // Checked between reading and storing, as access may have ended during the read.
    await assertAccess(this.#needs, account, work.runProfile)
    return { account, record: await this.#keep(record, read, work) }
  }

  async edit(given: DraftEditRequest, runProfile?: RunProfile): Promise<ReplyDraft> {
    const request = draftEditRequestSchema.parse(given)
    const { account, record } = await this.#find(request.threadId, runProfile)
    return this.#edit(record, { ...request, ownAddress: account.address })
  }

  async generate(threadId: string, mode: ReplyMode, work: DraftWork): Promise<ReplyDraft> {
    const { memories, reasoner } = this.#needs
    const { account, record } = await this.#find(threadId, work.runProfile)
    // A draft with nothing but white space counts as cleared and may be replaced.
    if (record.draft?.body.trim()) {
      throw new ProductError(
        'conflict',
        'Your existing draft is preserved. Edit it or clear it before generating another.',
      )
    }
    const fresh = await this.#readThread({ account, record }, work)
    const context = await memories.context([fresh])
    const body = await reasoner.draft({ ...work, thread: fresh, mode, context })
    await assertAccess(this.#needs, account, work.runProfile)
    // This revision dates from before the AI was asked. If the user writes something in the
    // meantime, `#edit` finds another revision and throws, and the generated text is dropped. Null
    // stands for no draft yet.
    const expectedRevision = record.draft?.revision ?? null
    const reply = { threadId, mode, expectedRevision, body: body.slice(0, longestBody) }
    // With `fresh`, the thread that the AI has seen is stored in the same update, and the draft
    // takes over its source revision.
    return this.#edit(record, { ...reply, fresh, ownAddress: account.address })
  }

  /** Puts the draft into the mailbox, once. */
  async save(threadId: string, expectedRevision: string, work: DraftWork): Promise<ReplyDraft> {
    const { source, store, changed } = this.#needs
    const { runProfile } = work
    const { account, record } = await this.#find(threadId, runProfile)
    const { draft } = record
    if (!account.canSaveDraft) {
      throw new ProductError(
        'policy-blocked',
        'Mailbox draft saving is unavailable. Copy the draft and open your email instead.',
      )
    }
    // A missing draft fails here, too, since undefined never equals the expected text.
    if (draft?.revision !== expectedRevision) throw draftChanged()
    if (isUnsettled(draft)) {
      throw new ProductError(
        'conflict',
        'The previous save needs reconciliation. Check your mailbox before creating another draft.',
      )
    }
    await source.checkDraftSave({ ...work, account, draft })
    const thread = await this.#readThread({ account, record }, work)
    // The draft was written for an older state of the thread. The new messages are stored, but the
    // draft keeps its source revision, so saving goes on failing until an edit names the new
    // revision as reviewed or a new text is generated.
    if (thread.sourceRevision !== draft.sourceRevision) {
      await this.#keep(record, thread, work)
      throw new ProductError(
        'conflict',
        'New messages arrived. Your draft is preserved; review the updated thread before saving.',
      )
    }
    await assertAccess(this.#needs, account, runProfile)
    const operationId = randomUUID()
    // Added before the claim, because from the claim on the record says 'saving', and a reader
    // could otherwise look for an outcome that does not exist yet. The claim stands inside the
    // `try`, so that a failed one also frees the id.
    this.#saving.add(operationId)
    try {
      await this.#claim(record, { operationId, expectedRevision })
      changed()
      const outcome = await this.#saveDraft({ ...work, account, thread, draft, operationId })
      // Changes the draft if it still carries this operation id. If its text was edited during the
      // save, a successful outcome leaves it 'local', as the mailbox holds the earlier text.
      const { draft: saved } = await noteDraftSave(store, record, { operationId, outcome })
      if (!saved) throw new ProductError('conflict', 'Draft is unavailable.')
      return saved
    } finally {
      this.#saving.delete(operationId)
      changed()
    }
  }

  /** How a save has ended, from its records alone. */
  findDraftSave(operationId: string) {
    // For a running save, null makes `settleDraftSave` leave the record as it is.
    return this.#saving.has(operationId) ? null : this.#needs.findDraftSave(operationId)
  }

  async #saveDraft(
    request: Parameters<TriageContext['source']['saveDraft']>[0],
  ): Promise<MailboxDraftSaveResult> {
    const { source, findDraftSave } = this.#needs
    try {
      // A failure does not leave this method as an exception unless the lookup below fails as
      // well: the draft is already claimed and needs an outcome, or it would stay at 'saving'.
      return await source.saveDraft(request)
    } catch (failure) {
      // A save that was cancelled is not reported as a problem, but its outcome is looked up all
      // the same.
      if (!request.signal?.aborted) {
        const provider = request.account.provider === 'gmail' ? 'google' : 'microsoft'
        const fields = { stage: 'runtime', outcome: 'partial', resource: 'mail', provider } as const
        diagnostics.capture('email.draft-issue', failure, fields)
      }
      // Asks the given lookup directly. The method of this class would answer null, as the id is
      // still in `#saving`.
      const recorded = await findDraftSave(request.operationId)
      // With no record the mailbox may or may not hold the draft. 'uncertain' blocks a further
      // save, which could create a second one.
      return recorded ?? { state: 'uncertain', draftId: null, revision: null }
    }
  }

  /** From here on nobody else saves this draft. */
  #claim(
    { thread }: EmailTriageRecord,
    { operationId, expectedRevision }: { operationId: string; expectedRevision: string },
  ) {
    return this.#needs.store.update({ threadIds: [thread.threadId] }, ({ records }) => {
      const [stored] = Object.values(records)
      const draft = stored?.draft
      // Repeats the checks of `save` on the record as stored now, since reading the mailbox took
      // time. Of two saves that both passed the earlier checks, the later one finds 'saving' here
      // and fails.
      const isSame =
        draft?.revision === expectedRevision &&
        !isUnsettled(draft) &&
        draft.sourceRevision === stored!.thread.sourceRevision
      if (!isSame) {
        const message = 'This draft changed or already has a pending save.'
        throw new ProductError('conflict', message)
      }
      // Remembers which text goes to the mailbox; a later difference from `revision` shows that
      // the user has edited it since.
      const operationRevision = expectedRevision
      stored!.draft = { ...draft, saveState: 'saving', operationId, operationRevision }
    })
  }

  async #edit({ thread }: EmailTriageRecord, edit: DraftEdit) {
    const { store, clock, changed } = this.#needs
    const updatedAt = clock.now().toISOString()
    const draft = await store.update({ threadIds: [thread.threadId] }, ({ records }) => {
      const [stored] = Object.values(records)
      // A missing draft counts as null, so a first draft is accepted just when the caller expected
      // none.
      if (!stored || (stored.draft?.revision ?? null) !== edit.expectedRevision) {
        throw draftChanged()
      }
      if (edit.fresh) keepThread(stored, edit.fresh)
      stored.draft = editedDraft(stored, edit, updatedAt)
      return structuredClone(stored.draft)
    })
    changed()
    return draft
  }

  /** The stored thread with what is new in the mailbox. */
  async #readThread({ account, record }: EmailThreadDetail, work: DraftWork) {
    const { thread, readMessageIds } = record
    const answer = await this.#needs.source.readThread({ ...work, account, thread, readMessageIds })
    // The source may still answer after the work was cancelled; such an answer is dropped.
    work.signal.throwIfAborted()
    const read = matchKnownThread(mailThreadSchema.parse(answer), [thread])
    // Either kind of match is enough. Without one, messages of a foreign thread would be merged
    // into this record.
    if (!isSameMailThread(thread, read) && !isLikelySameMailThread(thread, read)) {
      throw new ProductError('policy-blocked', 'Mail source returned another thread.')
    }
    // The stored thread id is put back, so the record keeps its key whatever id the answer
    // carries.
    return mergeMailThread(thread, { ...read, threadId: thread.threadId })
  }

  async #keep({ thread }: EmailTriageRecord, read: MailThread, { signal }: DraftWork) {
    const { store, changed } = this.#needs
    const record = await store.update(
      { threadIds: [thread.threadId] },
      ({ records }) => {
        const [stored] = Object.values(records)
        if (!stored) throw draftChanged()
        keepThread(stored, read)
        return structuredClone(stored)
      },
      () => signal.throwIfAborted(),
    )
    changed()
    return record
  }

  async #find(threadId: string, runProfile?: RunProfile): Promise<EmailThreadDetail> {
    return findThread(this.#needs, (id) => this.findDraftSave(id), { threadId, runProfile })
  }
}

const longestBody = 60_000

function keepThread(stored: EmailTriageRecord, read: MailThread) {
  // Merges into the thread as stored now, which may have gained messages since `read` was made.
  // Changes the record in place, so it belongs inside an update.
  stored.thread = mergeMailThread(stored.thread, read)
  const ids = [...stored.readMessageIds, ...read.messages.map(({ messageId }) => messageId)]
  stored.readMessageIds = readOf(stored.thread, new Set(ids))
}

function draftChanged() {
  return new ProductError('conflict', 'This draft changed. Reload it before saving.')
}
