import type { EmailTriageRecord, ReplyDraft } from '../../../shared/records/emailTriage.ts'
import type { MailboxDraftSaveResult } from '../../MailSource.ts'
import type { EmailTriageStore } from '../state/EmailTriageStore.ts'

/** How a save into the mailbox has ended; nothing while it is under way. */
export type FindDraftSave = (
  operationId: string,
) => Promise<MailboxDraftSaveResult | null> | MailboxDraftSaveResult | null

/** After a crash or a lost answer, the records of the save may tell how it has ended. */
export async function settleDraftSave(
  store: Pick<EmailTriageStore, 'update'>,
  record: EmailTriageRecord,
  findDraftSave: FindDraftSave,
): Promise<EmailTriageRecord> {
  const { operationId, saveState } = record.draft ?? {}
  if (!operationId || (saveState !== 'saving' && saveState !== 'uncertain')) return record
  const outcome = await findDraftSave(operationId)
  if (!outcome || outcome.state === saveState) return record
  return noteDraftSave(store, record, { operationId, outcome })
}

/** Puts the end of a save into the draft that it belongs to, if that is still the same. */
export async function noteDraftSave(
  store: Pick<EmailTriageStore, 'update'>,
  record: EmailTriageRecord,
  { operationId, outcome }: { operationId: string; outcome: MailboxDraftSaveResult },
) {
  const { threadId } = record.thread
  return store.update({ threadIds: [threadId] }, ({ records }) => {
    const stored = Object.values(records)[0] ?? record
    if (stored.draft?.operationId === operationId) {
      stored.draft = withOutcome(stored.draft, outcome)
    }
    return structuredClone(stored)
  })
}

function withOutcome(
  draft: ReplyDraft,
  { state, draftId, revision }: MailboxDraftSaveResult,
): ReplyDraft {
  const isEdited = draft.revision !== draft.operationRevision
  // The user may have sent or deleted what was to be replaced: the next save begins anew. Without a
  // record, the mailbox was never asked.
  if (state === 'failed' && revision !== null) {
    return { ...draft, saveState: state, mailboxDraftId: null, mailboxRevision: null }
  }
  return {
    ...draft,
    saveState: state === 'saved' && isEdited ? 'local' : state,
    mailboxDraftId: draftId ?? draft.mailboxDraftId,
    mailboxRevision: revision ?? draft.mailboxRevision,
  }
}
