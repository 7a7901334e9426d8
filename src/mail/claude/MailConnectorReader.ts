/*
 * Offers Claude's mail connectors as a mail source: it lists accounts, scans, reads single threads
 * and saves reply drafts. Scans go to a new `ClaudeMailScan`, while thread reads use the Gmail or
 * Outlook reader directly; they share one `ConnectorRuns`. A draft save looks up its tool first,
 * then makes one run with that single change, and takes its outcome from the records and not from
 * the run.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { attemptSave, type RecordedSave } from '../attemptSave.ts'
import type {
  MailDraftRequest,
  MailDraftSaveRequest,
  MailRequest,
  MailScanRequest,
  MailSource,
  MailThreadReadRequest,
} from '../MailSource.ts'
import { replySubject } from '../replySubject.ts'
import { type ConvertMail, MailBodies } from '../threads/MailBodies.ts'
import { mergeMailThread } from '../threads/mergeMailThread.ts'
import { messagesToRead } from '../threads/messagesToRead.ts'
import { narrowToMessages } from '../threads/planReadTargets.ts'
import { makeReadTarget, threadReadTarget } from '../threads/readTargets.ts'
import { ClaudeMailScan } from './ClaudeMailScan.ts'
import { type ClaudeMailAccess, ConnectorRuns } from './ConnectorRuns.ts'
import { readGmailMessages } from './readGmailMessages.ts'
import { readOutlookMessages } from './readOutlookMessages.ts'

interface Needs extends Omit<ConstructorParameters<typeof ConnectorRuns>[0], 'getAccess'> {
  getAccess(): Promise<ClaudeMailAccess>
  recordedSave: RecordedSave
  convertMail?: ConvertMail
}

/** The mailboxes as Claude's agent reaches them. */
export class MailConnectorReader implements MailSource {
  #needs: Needs
  #runs: ConnectorRuns

  constructor(needs: Needs) {
    this.#needs = needs
    this.#runs = new ConnectorRuns(needs)
  }

  async access() {
    const { accounts, sourceState } = await this.#needs.getAccess()
    return { accounts, state: sourceState }
  }

  async scan(request: MailScanRequest) {
    assertClaude(request)
    return new ClaudeMailScan(request, this.#runs, this.#newBodies()).run()
  }

  /** Asks Gmail which messages there are; of Outlook, new ones come with the next scan. */
  async readThread(request: MailThreadReadRequest) {
    assertClaude(request)
    const { account, thread } = request
    const storedIds = thread.messages
      .filter(({ bodyStatus }) => bodyStatus === 'available' || bodyStatus === 'empty')
      .map(({ messageId }) => messageId)
    // The caller's list of read messages wins. Without it, a message counts as read if its stored
    // text is there or known to be empty.
    const known = { thread, readMessageIds: request.readMessageIds ?? storedIds }
    const unread = messagesToRead(known).map(({ messageId }) => messageId)
    const isGmail = account.provider === 'gmail'
    // With nothing left to read in Outlook, the thread goes back as it is and no run is spent.
    // Gmail is asked even then, since it may have new messages.
    if (!isGmail && unread.length === 0) return thread

    // The Gmail target names no messages, so that the listing isn't tied to the stored ones. The
    // Outlook target is narrowed to those still unread.
    const target = isGmail
      ? makeReadTarget(thread.providerThreadId, [])
      : narrowToMessages(threadReadTarget(thread), unread)
    const readMessages = isGmail ? readGmailMessages : readOutlookMessages
    const { threads, failure, unfinishedReads, retiredTargets } = await readMessages(this.#runs, {
      ...request,
      targets: [target],
      known: [known],
      // It was asked for by the user, who sees that there is no text.
      readOnceMessageIds: unread,
      bodies: this.#newBodies(),
    })
    // One unfinished or retired target is enough for the error, so a partly read thread is not
    // returned as current.
    if (!failure && unfinishedReads.length === 0 && retiredTargets.length === 0) {
      const read = threads.find(({ threadId }) => threadId === thread.threadId)
      // Merging keeps the stored messages together with the new ones. If the reader returned
      // nothing for this thread, the stored one stands.
      return read ? mergeMailThread(thread, read) : thread
    }
    throw new ProductError(
      'runtime-unavailable',
      'The current email thread could not be read. Your draft is preserved.',
      failure && { failure },
    )
  }

  async checkDraftSave(request: MailDraftRequest) {
    // Just looks for a usable tool; no agent run is started.
    await this.#draftTool(request)
  }

  async saveDraft(request: MailDraftSaveRequest) {
    assertClaude(request)
    const { draft, thread, operationId } = request
    const { to, cc, body, mailboxDraftId } = draft
    // Looked up before `attemptSave`, so a refusal reaches the caller as an error and not as a
    // save outcome.
    const toolName = await this.#draftTool(request)
    const input = {
      to: to.map(({ address }) => address),
      cc: cc.map(({ address }) => address),
      subject: replySubject(thread.subject),
      body,
      threadId: thread.providerThreadId,
      ...(mailboxDraftId && { draftId: mailboxDraftId }),
    }
    const prompt =
      'Save the supplied reply draft once using the available draft tool. Do not send it. The application supplies the exact authorized arguments.'
    return attemptSave(request, this.#needs.recordedSave, async () => {
      const { failure } = await this.#runs.run({
        ...request,
        prompt,
        operationId,
        mutation: { toolName, input },
      })
      // `run` hands back most failures as a value. Throwing here lets `attemptSave` report them;
      // it catches the error and still asks the records.
      if (failure) {
        const message = 'Claude did not save the draft.'
        throw new ProductError('runtime-unavailable', message, { failure })
      }
    })
  }

  async #draftTool({ account, draft }: MailDraftRequest) {
    const { draftTools } = await this.#needs.getAccess()
    // An account without an entry gets neither tool and ends in the refusal below.
    const { create, update } = draftTools[account.accountId] ?? {}
    // A draft that is already in the mailbox needs the update tool. If that is missing, `create`
    // is not used instead, as it would make a second draft.
    const tool = draft.mailboxDraftId ? update : create
    if (tool && account.canSaveDraft) return tool
    throw new ProductError(
      'policy-blocked',
      'Mailbox draft saving is unavailable. Copy the draft and open your email instead.',
    )
  }

  #newBodies() {
    return new MailBodies(this.#needs.convertMail)
  }
}

/**
 * Called before the mailbox is touched, so a profile of another provider fails without a run.
 */
function assertClaude({ runProfile }: MailRequest) {
  if (runProfile.providerId === 'anthropic') return
  throw new ProductError(
    'policy-blocked',
    'This mail connection requires Claude to be selected for this work.',
  )
}
