import { randomUUID } from 'node:crypto'
import type {
  DraftEditRequest,
  EmailTriageRecord,
  MailThread,
  ReplyDraft,
} from '../../../shared/records/emailTriage.ts'
import { replyRecipients } from './replyRecipients.ts'

export interface DraftEdit extends DraftEditRequest {
  ownAddress: string
  /** The thread as it was read for this text. */
  fresh?: MailThread
}

/** The draft after an edit; nothing in the mailbox changes with it. */
export function editedDraft(
  { thread, draft }: EmailTriageRecord,
  { body, mode, fresh, ownAddress, reviewedSourceRevision }: DraftEdit,
  updatedAt: string,
): ReplyDraft {
  const { sourceRevision: current } = thread
  const isReviewed = reviewedSourceRevision === current
  const known = isReviewed ? current : (draft?.sourceRevision ?? current)
  // Whoever clears a draft begins anew, whatever has become of it in the mailbox.
  const saved = draft && body.trim() ? draft : neverSaved
  return {
    revision: randomUUID(),
    body,
    mode,
    updatedAt,
    ...replyRecipients(fresh ?? thread, ownAddress, mode),
    sourceRevision: fresh?.sourceRevision ?? known,
    mailboxDraftId: saved.mailboxDraftId,
    mailboxRevision: saved.mailboxRevision,
    operationId: saved.operationId,
    operationRevision: saved.operationRevision,
    saveState: isUnsettled(saved) ? saved.saveState : 'local',
  }
}

const neverSaved = {
  mailboxDraftId: null,
  mailboxRevision: null,
  operationId: null,
  operationRevision: null,
  saveState: 'local' as const,
}

/** Whether the mailbox may hold it, or not: another save could make two of it. */
export function isUnsettled({ saveState }: Pick<ReplyDraft, 'saveState'>) {
  return saveState === 'saving' || saveState === 'uncertain'
}
