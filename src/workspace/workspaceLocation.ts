/*
 * Judges a folder that the user has picked for a workspace. `checkLocation` sorts it into new,
 * occupied, unavailable or existing and turns failures into a message, going from cheap checks to
 * reading the manifest. `inspectLocation` describes the content instead, with counts and
 * conflicts, and may throw. Neither function writes to the folder.
 */
import { readdir, stat } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { ifPresent } from '../shared/errors/ifPresent.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import {
  defaultFolderNames,
  manifestFile,
  productFolder,
  runtimeInstructionsFile,
} from '../shared/memory/workspaceLayout.ts'
import { listFilesRecursively } from '../shared/node/storage/listFilesRecursively.ts'
import { pathExists } from '../shared/node/storage/pathExists.ts'
import { WorkspacePathGuard } from '../shared/node/storage/WorkspacePathGuard.ts'
import type { WorkspaceInspection } from '../shared/records/setupJourney.ts'
import type { WorkspaceLocationState } from '../shared/records/workspaceManifest.ts'
import { backupManifestFile } from './backup/backupLayout.ts'
import { readManifest } from './readManifest.ts'

/** Whether a location holds a workspace or could hold a new one. Never fails. */
export async function checkLocation(location: string): Promise<WorkspaceLocationState> {
  // The resolved path is absolute whatever was typed, so the check below has to look at `location`
  // and not at `path`.
  const path = resolve(location)
  const occupied = (message: string) => ({ state: 'occupied', path, message }) as const
  const unavailable = (message: string) => ({ state: 'unavailable', path, message }) as const
  // "~/Work" would become a folder "~" wherever the application was started.
  if (!isAbsolute(location)) return unavailable('Write the full path of the folder, or choose it.')
  let names: string[]
  try {
    // A location where nothing exists yet is as good as an empty folder, so both count as new.
    // Other failures of `stat` or `readdir` go to the catch.
    const entry = await ifPresent(stat(path))
    if (!entry) return { state: 'new', path }
    if (!entry.isDirectory())
      return occupied('This location is a file. Choose a workspace folder instead.')
    names = await readdir(path)
  } catch {
    return unavailable(
      'Tavrin could not read this folder. Check folder access or choose another location.',
    )
  }
  if (!names.length) return { state: 'new', path }
  // From here on the folder has content, and only one with the product folder in it can still be a
  // workspace.
  if (!names.includes(productFolder))
    return occupied(
      'This folder contains other files. Choose a new, empty folder, then import those files into Library.',
    )
  // Work in it would change it, and then nobody could restore the conversations that it holds.
  if (names.includes(backupManifestFile) && !(await wasOpened(path)))
    return unavailable(
      'This folder is a backup. Continue in a workspace of your own, then restore the backup under Settings → Data & backup.',
    )
  try {
    const manifest = await readManifest(path)
    const guard = new WorkspacePathGuard(path)
    const roots = [manifest.memoryRoot, manifest.libraryRoot]
    // The roots come from the manifest and go through the path guard before anything touches them.
    // A guard that rejects, a root that does not exist and an unreadable manifest all end in the
    // same catch; a root that is a file fails the test below and meets the same message.
    const entries = await Promise.all(roots.map(async (root) => stat(await guard.resolve(root))))
    if (entries.every((entry) => entry.isDirectory())) return { state: 'existing', path, manifest }
  } catch {
    // The message below says all that the user can do about it.
  }
  return unavailable(
    'This folder contains an incomplete or unsupported Tavrin workspace. Choose another folder or restore a workspace backup. Existing files have not been changed.',
  )
}

/** Describes a folder that the user considers for a workspace. */
export async function inspectLocation(location: string): Promise<WorkspaceInspection> {
  const path = resolve(location)
  const entry = await ifPresent(stat(path))
  // Unlike `checkLocation`, this rejects for a file. A location that does not exist is described
  // as empty.
  if (entry && !entry.isDirectory())
    throw new ProductError('validation-failed', 'Workspace path is not a folder')
  const files = entry ? await listFilesRecursively(path) : []
  const hasManifest = await pathExists(join(path, productFolder, manifestFile))
  const conflicts: string[] = []
  // The two conflicts exclude each other. A product folder without a manifest gets the first
  // message, even with other files beside it; otherwise any files found lead to the second, with
  // or without a manifest.
  if (!hasManifest && (await pathExists(join(path, productFolder))))
    conflicts.push('A .tav folder exists without a readable workspace manifest.')
  else if (files.length)
    conflicts.push(
      'Existing content cannot become a workspace in place. Create a new workspace and import this folder into Library.',
    )
  return {
    path,
    exists: entry !== undefined,
    empty: !files.length,
    fileCount: files.length,
    markdownCount: files.filter((file) => file.endsWith('.md')).length,
    hasManifest,
    hasClaudeInstructions: await pathExists(join(path, runtimeInstructionsFile)),
    likelyFolders: { ...defaultFolderNames },
    conflicts,
  }
}

/** Backups come without what every opening writes anew. */
const wasOpened = (workspace: string) => pathExists(join(workspace, productFolder, 'indexes'))
