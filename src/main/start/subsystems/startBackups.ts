import { RoutineSnapshotRestore } from '../../../routines/store/RoutineSnapshotRestore.ts'
import { WorkspaceBackupService } from '../../../workspace/backup/WorkspaceBackupService.ts'
import type { ApplicationServices } from '../../ApplicationServices.ts'
import { leaseRoutineStore } from '../../workspace/leaseRoutineStore.ts'

type Needs = Parameters<typeof leaseRoutineStore>[0] & Pick<ApplicationServices, 'conversations'>

/** Copies of whole workspaces, with all that belongs to them. */
export async function startBackups(needs: Needs) {
  return new WorkspaceBackupService({
    conversations: needs.conversations.transfers,
    routines: new RoutineSnapshotRestore((workspaceId, options) =>
      leaseRoutineStore(needs, workspaceId, options),
    ),
  })
}
