import type { StageBudget } from '../runtime/stages/stageBudgets.ts'
import type { SourceFailure } from '../shared/errors/sourceFailure.ts'
import type {
  MailAccount,
  MailReadTarget,
  MailSourceState,
  MailThread,
  ReplyDraft,
} from '../shared/records/emailTriage.ts'
import type { RecoveryStrategy } from '../shared/records/routineOccurrence.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'

/** Reads and drafts mail through one AI provider. It never sends any. */
export interface MailSource {
  access(): Promise<MailSourceAccess>
  /** Lists what came in, or what was found, and reads what isn't known of it yet. */
  scan(request: MailScanRequest): Promise<MailScanResult>
  /** The thread as it is in the mailbox now, with new messages; fails when some can't be read. */
  readThread(request: MailThreadReadRequest): Promise<MailThread>
  /** Fails when the mailbox can't take this draft, as when an earlier one can't be replaced there. */
  checkDraftSave(request: MailDraftRequest): Promise<void>
  /** Tries it once: after an uncertain end the mailbox may hold the draft already. */
  saveDraft(request: MailDraftSaveRequest): Promise<MailboxDraftSaveResult>
}

export interface MailSourceAccess {
  accounts: MailAccount[]
  state: MailSourceState
}

/** What all work in a mailbox is given. */
export interface MailRequest {
  account: MailAccount
  /** The AI through which the mailbox is reached. */
  runProfile: RunProfile
  signal?: AbortSignal
  /** Of the routine at work; without it, a scan takes 20 minutes at most. */
  execution?: StageBudget & { recoveryStrategy?: RecoveryStrategy }
}

/** A thread as it is stored. */
export interface KnownThread {
  thread: MailThread
  /** The messages whose texts were read. */
  readMessageIds: readonly string[]
}

export interface MailScanRequest extends MailRequest {
  /** Mail from this moment on is listed… */
  since: string
  /** …and mail before this one. */
  through?: string
  /** Leaves out threads without mail since this moment: a mailbox that only knows days lists them, too. */
  notBefore?: string
  /** Searches the whole mailbox instead. */
  query?: string
  /** Where an earlier scan says that it goes on. */
  cursor?: string | null
  /** The most threads to list on a page, and to read. */
  maximumThreads?: number
  /**
   * The stored threads to which any of these targets belong: new messages join them, and what was read
   * of them isn't read again. `findKnownAmong` answers it from memory.
   */
  findKnown?(targets: readonly MailReadTarget[]): Promise<readonly KnownThread[]>
  /** Reads these, and lists nothing. */
  retryTargets?: readonly MailReadTarget[]
  /** What earlier scans have left unread. */
  pendingTargets?: readonly MailReadTarget[]
  /** What must not be read again by itself. */
  deferredReadTargets?: readonly MailReadTarget[]
  /** Messages that a whole read has given no text for, see `messagesWithoutText`. */
  readOnceMessageIds?: readonly string[]
  maximumReadBatches?: number
  /** Stops reading as soon as the time left may be too short for another batch. */
  yieldAfterBatch?: boolean
  /** Gets what there is after each step, to be saved; the scan waits for it. */
  onCheckpoint?(result: MailScanResult): void | Promise<void>
}

export interface MailScanResult {
  /** What was read now, and stored threads that are still there: whoever stores them joins the copies. */
  threads: MailThread[]
  /** The messages of which no more is to be had: read, empty or without a text. */
  readMessageIds: string[]
  /** No mail to care for any more: drafts, deleted messages and spam. */
  retiredTargets: MailReadTarget[]
  /** Where the next scan goes on; null at the end of the list. */
  cursor: string | null
  /** Everything was listed. */
  scanComplete: boolean
  /** Mail was listed without its threads: the rest of the list may have more of each. */
  threadsMayGrow?: boolean
  /** False when only targets were read. */
  discoveryPerformed?: boolean
  progress?: { completed: number; total: number; unit: 'messages' | 'threads' }
  /** Everything was listed and read. */
  complete: boolean
  unfinishedReads: UnfinishedMailRead[]
  failures?: SourceFailure[]
}

export interface UnfinishedMailRead {
  target: MailReadTarget
  failure: SourceFailure
}

export interface MailThreadReadRequest extends MailRequest, Partial<KnownThread> {
  thread: MailThread
}

export interface MailDraftRequest extends MailRequest {
  draft: ReplyDraft
}

export interface MailDraftSaveRequest extends MailDraftRequest {
  /** As it was read just now. */
  thread: MailThread
  /** New for each try: how it ended is recorded under this id. */
  operationId: string
}

export interface MailboxDraftSaveResult {
  /** `failed` only when the mailbox can't hold the draft. */
  state: 'saved' | 'uncertain' | 'failed'
  draftId: string | null
  revision: string | null
}
