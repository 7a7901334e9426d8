import { realpath } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { readManifest } from '../readManifest.ts'

/** The real place and the manifest of the workspace to copy. */
export async function findSource(workspace: string) {
  const root = await realpath(workspace).catch((cause) => {
    throw new ProductError('not-found', 'Workspace folder not found.', {}, { cause })
  })
  return { root, workspaceManifest: await readManifest(root) }
}

/** Ties a backup to its workspace and layout. */
export function workspaceIdentityHash(manifest: WorkspaceManifest) {
  const { workspaceId, organizationVersion, memoryRoot, libraryRoot, sourceMemoryFolder } = manifest
  // The order of the fields is part of the format.
  return sha256Hex(
    JSON.stringify({
      workspaceId,
      organizationVersion,
      memoryRoot,
      libraryRoot,
      sourceMemoryFolder,
    }),
  )
}
