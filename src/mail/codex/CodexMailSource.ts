/*
 * Serves mail scans, thread reads and draft saves through the tools of ChatGPT's apps. Scans,
 * reads and saves first pass #check, which compares the AI provider and looks the account up in
 * the current access. Reading calls then go through #callsOf, which ties them to one run id and
 * one set of converted bodies. Gmail threads are fetched whole, while other mailboxes have a
 * thread's known messages read again by a scan. Saves go through attemptSave with the caller's
 * operation id.
 */
import { assertSameProvider } from '../../runtime/registry/assertSameProvider.ts'
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isListedMailbox } from '../../shared/node/mail/mailThreadIdentity.ts'
import type { MailThread } from '../../shared/records/emailTriage.ts'
import type { RunMode } from '../../shared/records/runProfiles.ts'
import { attemptSave, type RecordedSave } from '../attemptSave.ts'
import type {
  MailDraftRequest,
  MailDraftSaveRequest,
  MailRequest,
  MailScanRequest,
  MailSource,
  MailSourceAccess,
  MailThreadReadRequest,
} from '../MailSource.ts'
import { replySubject } from '../replySubject.ts'
import { completeInlineBodies } from '../threads/completeInlineBodies.ts'
import { groupMailThreads } from '../threads/groupMailThreads.ts'
import { type ConvertMail, MailBodies } from '../threads/MailBodies.ts'
import { CodexMailScan } from './CodexMailScan.ts'
import { type CallCodexTool, codexMailTool } from './codexMailTools.ts'
import { unwrapCodexToolResult } from './unwrapCodexToolResult.ts'

/**
 * What the source needs from outside. Without convertMail, MailBodies converts long HTML itself.
 */
interface Needs {
  getAccess(): Promise<MailSourceAccess>
  call: CallCodexTool
  recordedSave: RecordedSave
  convertMail?: ConvertMail
}

/**
 * Both the number asked for and the sign of a cut: 499 messages count as a whole thread, 500 may
 * be the beginning of a longer one and are refused.
 */
const mostMessages = 500

/** The mailboxes as ChatGPT's apps reach them: no model takes part. */
export class CodexMailSource implements MailSource {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  access() {
    return this.#needs.getAccess()
  }

  async scan(request: MailScanRequest) {
    await this.#check(request)
    return new CodexMailScan(request, this.#callsOf(request)).run()
  }

  async readThread(request: MailThreadReadRequest) {
    const { account, thread } = request
    await this.#check(request)
    // Both ways answer undefined when anything is lacking, and that becomes the error below. A
    // partial thread is never returned.
    const found =
      account.provider === 'gmail'
        ? await this.#readGmailThread(request)
        : await this.#readKnownMessages(request)
    if (found?.providerThreadId === thread.providerThreadId) return found
    throw new ProductError(
      'runtime-unavailable',
      'This mail thread could not be fully read. Try again.',
    )
  }

  /**
   * Looks at the account's own flag and asks no provider, so it can run before a draft is written.
   */
  async checkDraftSave({ account }: MailDraftRequest) {
    if (account.canSaveDraft) return
    const message = 'Saving drafts is not enabled for this account.'
    throw new ProductError('policy-blocked', message)
  }

  async saveDraft(request: MailDraftSaveRequest) {
    const { account, operationId, signal, thread } = request
    await this.#check(request)
    await this.checkDraftSave(request)
    // The reply hangs on the last message of the thread as the caller passed it, so that thread
    // has to be in order. An empty one is refused before any call.
    const answered = thread.messages.at(-1)
    if (!answered) {
      const message = 'Read the message before saving a reply draft.'
      throw new ProductError('validation-failed', message)
    }
    const { operation, input } = draftCall(request, answered.messageId)
    const toolName = codexMailTool(account, operation)
    const mode = 'email-draft-save'
    // The call is handed over as a function, so nothing is sent until attemptSave runs it. The
    // operation id serves as run id, which keeps the same value when a save is repeated, unlike
    // the random ids of reads.
    return attemptSave(request, this.#needs.recordedSave, () =>
      this.#needs.call({ runId: operationId, mode, toolName, input, signal }),
    )
  }

  /**
   * Access is asked for on every request, so an account that has since been removed is refused
   * even if the caller still holds its record. A wrong provider or an aborted signal ends the
   * request before that.
   */
  async #check({ account, runProfile, signal }: MailRequest) {
    assertSameProvider(runProfile.providerId, 'openai')
    signal?.throwIfAborted()
    const { accounts } = await this.access()
    if (isListedMailbox(account, accounts)) return
    throw new ProductError('policy-blocked', 'Mail account access changed.')
  }

  /** One thread with all that came since, in one call. */
  async #readGmailThread(request: MailThreadReadRequest): Promise<MailThread | undefined> {
    const { account, signal, thread } = request
    const { ask, readAttachment, bodies } = this.#callsOf(request)
    const answer = await ask('read_email_thread', {
      thread_id: thread.providerThreadId,
      max_messages: mostMessages,
    })
    const { messages } = answer
    if (!Array.isArray(messages) || messages.length >= mostMessages) return
    const given = messages.map(asMap).filter((message) => message !== undefined)
    // One after the other, and before grouping, because the fetched texts are put into the
    // messages that groupMailThreads then reads.
    for (const message of given) await completeInlineBodies(message, readAttachment, signal)
    const found = await groupMailThreads([{ value: answer }], account, {
      known: [thread],
      bodiesOnly: true,
      verifiedRead: true,
      // This was the whole thread: what has no text here has none.
      withoutText: given.flatMap(({ id }) => (typeof id === 'string' ? id : [])),
      bodies,
    })
    // Every message known before must be settled by this read. If m0 and m5 were known and m5 is
    // missing now, the result is undefined, though m0 was read.
    const read = new Set(found.settledMessageIds)
    if (found.unresolved > 0 || !thread.messages.every(({ messageId }) => read.has(messageId)))
      return
    return found.threads.find((each) => each.providerThreadId === thread.providerThreadId)
  }

  /**
   * Goes through scan, which checks access once more. The thread is passed as known and its
   * messages as retry targets, beginning at its latest time. An incomplete scan gives undefined,
   * so readThread fails.
   */
  async #readKnownMessages(request: MailThreadReadRequest) {
    const { thread, readMessageIds = [] } = request
    const { providerThreadId, messages, latestAt } = thread
    const messageIds = messages.map(({ messageId }) => messageId)
    const { complete, threads } = await this.scan({
      ...request,
      since: latestAt,
      findKnown: async () => [{ thread, readMessageIds }],
      retryTargets: [{ providerThreadId, messageIds }],
    })
    return complete ? threads.find((each) => each.providerThreadId === providerThreadId) : undefined
  }

  /** All calls of one piece of work count as one run. */
  #callsOf({ account, signal }: MailRequest) {
    // Made once per #callsOf, not per call, so listing, reading and fetching attachments share it.
    const runId = crypto.randomUUID()
    const mode: RunMode = 'email-triage'
    const call = async (operation: string, input: Record<string, unknown>) => {
      signal?.throwIfAborted()
      const toolName = codexMailTool(account, operation)
      const answer = await this.#needs.call({ runId, mode, toolName, input, signal })
      // Checked again after the wait, so an answer that arrives after an abort is dropped.
      signal?.throwIfAborted()
      return answer
    }
    return {
      // An answer that is no object becomes an empty one. Callers then find no message list and
      // refuse it themselves.
      ask: async (operation: string, input: Record<string, unknown>) =>
        asMap(unwrapCodexToolResult(await call(operation, input))) ?? {},
      // Passes the raw answer on, because completeInlineBodies checks its error flag and
      // structured content itself.
      readAttachment: (message_id: string, attachment_id: string) =>
        call('read_attachment', { message_id, attachment_id }),
      bodies: new MailBodies(this.#needs.convertMail),
    }
  }
}

/**
 * Outlook derives the reply from the answered message and needs just the text and whether it goes
 * to everyone. Gmail is given subject, recipients and a plain text body.
 */
function draftCall({ account, thread, draft }: MailDraftSaveRequest, messageId: string) {
  const { body, mode, to, cc, mailboxDraftId } = draft
  if (account.provider === 'microsoft-mail') {
    const input = { message_id: messageId, comment: body, reply_all: mode === 'reply-all' }
    return { operation: 'create_reply_draft', input }
  }
  // Drops display names and joins the addresses with commas; an empty list gives an empty text.
  const listed = (people: typeof to) => people.map(({ address }) => address).join(', ')
  return {
    operation: mailboxDraftId ? 'update_draft' : 'create_draft',
    input: {
      ...(mailboxDraftId && { draft_id: mailboxDraftId }),
      subject: replySubject(thread.subject),
      to: listed(to),
      cc: listed(cc),
      reply_message_id: messageId,
      payload: { mime_type: 'text/plain', body: { content: body } },
    },
  }
}
