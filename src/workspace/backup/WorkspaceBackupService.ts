/*
 * Offers one object for checking, making and restoring backups, and hands the work to functions
 * that each do one part. Full backups and memory exports both run through writeBackup and differ
 * only in the plan they give it: which paths to take and which records to add. The only state is
 * the stores given at construction, used to add snapshots to a full backup and passed on again for
 * the restore.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isPathWithin } from '../../shared/memory/folderPaths.ts'
import { memoryRoot } from '../../shared/memory/workspaceLayout.ts'
import type { BackupPreflight } from '../../shared/records/backups.ts'
import type { BackupOptions } from './BackupProgressCounter.ts'
import { libraryProvenanceFile } from './backupLayout.ts'
import { assertSeparateFolders } from './backupPaths.ts'
import { findSource } from './backupSource.ts'
import { compareSpace } from './freeSpace.ts'
import { isBackupIncluded, listBackupFiles, totalSize } from './listBackupFiles.ts'
import { readLibraryProvenance } from './readLibraryProvenance.ts'
import { type RestoreNeeds, restoreBackup } from './restoreBackup.ts'
import { addSnapshots } from './snapshots.ts'
import { validateMaterializedFolder } from './validateMaterializedFolder.ts'
import { type AddedRecords, type BackupPlace, writeBackup } from './writeBackup.ts'

/** Copies workspaces into backup folders and back, each copy whole and checked or not there. */
export class WorkspaceBackupService {
  #needs: RestoreNeeds

  validateMaterializedFolder = validateMaterializedFolder

  constructor(needs: RestoreNeeds = {}) {
    this.#needs = needs
  }

  /** Whether a full backup would fit. */
  async preflightFullBackup(workspace: string, destination: string): Promise<BackupPreflight> {
    // From here on the root that findSource returns is used, not the path that was passed in. The
    // folders are compared before the listing, so an impossible destination costs no walk through
    // the files. The size covers the listed files, without any snapshots.
    const { root } = await findSource(workspace)
    await assertSeparateFolders(root, destination)
    const files = await listBackupFiles(root, isBackupIncluded)
    return { fileCount: files.length, ...(await compareSpace(destination, totalSize(files))) }
  }

  /** Copies all that the workspace needs to live on elsewhere. */
  createFullBackup(workspace: string, destination: string, options: BackupOptions = {}) {
    return writeBackup(workspace, destination, options, {
      kind: 'full-workspace',
      operation: 'full-workspace-backup',
      name: 'backup',
      stagingLabel: 'backing-up',
      isIncluded: isBackupIncluded,
      addedFiles: 0,
      // Called with the place of the running backup, so the stores are asked during the run and
      // not when the plan is made.
      addRecords: (place) => addSnapshots(this.#needs, place),
    })
  }

  /** Copies the memories alone, for use in other programs. */
  createMemoryExport(workspace: string, destination: string, options: BackupOptions = {}) {
    return writeBackup(workspace, destination, options, {
      kind: 'memory-export',
      operation: 'memory-export',
      name: 'memory export',
      stagingLabel: 'exporting',
      // Leaves out the library and `.tav`; what is known of the library comes in through the added
      // record.
      isIncluded: (path) => isPathWithin(memoryRoot, path),
      addedFiles: 1,
      addRecords: addLibraryProvenance,
    })
  }

  restoreFullBackup(backup: string, destination: string, options: BackupOptions = {}) {
    return restoreBackup(this.#needs, backup, destination, options)
  }
}

async function addLibraryProvenance({ source, staging }: BackupPlace): Promise<AddedRecords> {
  const items = await readLibraryProvenance(source)
  const file = join(staging, libraryProvenanceFile)
  // `wx` fails if the file already exists instead of replacing it, and the mode lets only the
  // owner read and write it. An empty library still gives a file, with an empty list.
  await writeFile(file, `${JSON.stringify(items, null, 2)}\n`, { flag: 'wx', mode: 0o600 })
  const unresolvedLibraryReferences = items.filter((item) => item.sourceMissing).length
  // The one path returned matches `addedFiles: 1` in the plan. With two items of which one has
  // lost its source, the manifest gets 1 unresolved reference.
  return { paths: [libraryProvenanceFile], facts: { unresolvedLibraryReferences } }
}
