import { WorkspaceBackupService } from '../../../workspace/backup/WorkspaceBackupService.ts'
import type { Foundations } from '../../ApplicationServices.ts'
import type { ApplicationConversations } from './startConversations.ts'

interface Needs extends Foundations {
  conversations: Pick<ApplicationConversations, 'transfers'>
}

/** Copies of whole workspaces, with all that belongs to them. */
export async function startBackups({ conversations }: Needs) {
  return new WorkspaceBackupService({ conversations: conversations.transfers })
}
