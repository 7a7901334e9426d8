/*
 * Makes the service that copies whole workspaces and gives it its links to other parts: the
 * conversations' transfers, a restorer that leases a routine store when it is given a workspace's
 * id, and a function that rebuilds the library's search.
 */
import { LibraryCatalog } from '../../../library/catalog/LibraryCatalog.ts'
import { RoutineSnapshotRestore } from '../../../routines/store/RoutineSnapshotRestore.ts'
import { WorkspaceBackupService } from '../../../workspace/backup/WorkspaceBackupService.ts'
import { readManifest } from '../../../workspace/readManifest.ts'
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
    rebuildLibrarySearch,
  })
}

async function rebuildLibrarySearch(workspace: string) {
  const catalog = new LibraryCatalog(workspace, await readManifest(workspace))
  // The catalog is opened for this one rebuild, so it is closed also when the rebuild fails; the
  // error still reaches the caller.
  try {
    await catalog.rebuildDerivedSearch()
  } finally {
    catalog.close()
  }
}
