import { WorkspaceBackupService } from '../../../workspace/backup/WorkspaceBackupService.ts'
import type { Foundations } from '../../ApplicationServices.ts'

/** Copies of whole workspaces, with all that belongs to them. */
export async function startBackups(_application: Foundations) {
  return new WorkspaceBackupService()
}
