import { CodexMailSource } from '../../../mail/codex/CodexMailSource.ts'
import { MailSourceRouter } from '../../../mail/MailSourceRouter.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMail {
  /** Reads the user's mailboxes and saves drafts there. */
  sources: MailSourceRouter
}

/** The triage of e-mail. Without it no mail is read. */
export async function openMail(opening: WorkspaceOpening): Promise<WorkspaceMail> {
  const { aiDefaults } = opening.application.shell
  const chatGpt = openCodexMail(opening)
  return {
    sources: new MailSourceRouter(
      [{ providerId: 'openai', source: chatGpt }],
      () => aiDefaults.conversationProfile.providerId,
    ),
  }
}

function openCodexMail(opening: WorkspaceOpening) {
  const { documents } = opening.application
  const { access, calls } = opening.require('sources')
  const { governor } = opening.require('policy')
  return new CodexMailSource({
    async getAccess() {
      const { accounts, sourceState } = await access.listMailAccounts('openai')
      return { accounts, state: sourceState }
    },
    async call({ signal, ...call }) {
      const { result } = await calls.callSource('openai', call, signal)
      return result
    },
    recordedSave: (operationId) => governor.receiptForRun(operationId),
    convertMail: (html) => documents.reader.convertMail(html),
  })
}
