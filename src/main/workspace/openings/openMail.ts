import { MailConnectorReader } from '../../../mail/claude/MailConnectorReader.ts'
import { CodexMailSource } from '../../../mail/codex/CodexMailSource.ts'
import { MailSourceRouter } from '../../../mail/MailSourceRouter.ts'
import { TaskEmailEvidence } from '../../../mail/triage/evidence/TaskEmailEvidence.ts'
import { EmailTriageStore } from '../../../mail/triage/state/EmailTriageStore.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMail {
  /** Reads the user's mailboxes and saves drafts there. */
  sources: MailSourceRouter
  /** What was read of the mail, for tasks, priorities and the set-up. */
  contextSources: TaskEmailEvidence
}

/** The triage of e-mail. Without it no mail is read. */
export async function openMail(opening: WorkspaceOpening): Promise<WorkspaceMail> {
  const { desktop } = opening.application
  const { clock } = desktop
  const sources = openSources(opening)
  const store = new EmailTriageStore(opening.folder)
  opening.onEnd(() => store.close())
  return { sources, contextSources: new TaskEmailEvidence({ store, source: sources, clock }) }
}

function openSources(opening: WorkspaceOpening) {
  const { aiDefaults } = opening.application.shell
  return new MailSourceRouter(
    [
      { providerId: 'anthropic', source: openClaudeMail(opening) },
      { providerId: 'openai', source: openCodexMail(opening) },
    ],
    () => aiDefaults.conversationProfile.providerId,
  )
}

function openClaudeMail(opening: WorkspaceOpening) {
  const { runtime, documents } = opening.application
  const { access } = opening.require('sources')
  const { governor } = opening.require('policy')
  return new MailConnectorReader({
    registry: runtime.registry,
    governor,
    workspaceId: opening.manifest.workspaceId,
    workspacePath: opening.folder,
    getAccess: () => access.listMailAccounts('anthropic'),
    recordedSave: (operationId) => governor.receiptForRun(operationId),
    convertMail: (html) => documents.reader.convertMail(html),
  })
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
