import { MailSourceRouter } from '../../../mail/MailSourceRouter.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceMail {
  /** Reads the user's mailboxes and saves drafts there. */
  sources: MailSourceRouter
}

/** The triage of e-mail. Without it no mail is read. */
export async function openMail(opening: WorkspaceOpening): Promise<WorkspaceMail> {
  const { aiDefaults } = opening.application.shell
  const sources = new MailSourceRouter([], () => aiDefaults.conversationProfile.providerId)
  return { sources }
}
