import { accessSync, mkdirSync } from 'node:fs'
import { access, mkdir } from 'node:fs/promises'
import { sep } from 'node:path'
import { productFolder } from '../../memory/workspaceLayout.ts'

/**
 * Makes a folder with all above it, but never a workspace anew: a user who has deleted one would find
 * a part of it again.
 */
export async function makeFolder(path: string, mode?: number) {
  const workspace = workspaceOf(path)
  if (workspace !== undefined) await access(workspace)
  await mkdir(path, { recursive: true, mode })
}

/** The same for a process that can do nothing else before. */
export function makeFolderSync(path: string, mode?: number) {
  const workspace = workspaceOf(path)
  if (workspace !== undefined) accessSync(workspace)
  mkdirSync(path, { recursive: true, mode })
}

/** Of a path in a workspace's own folder. */
function workspaceOf(path: string) {
  const [workspace, ownFolder] = `${path}${sep}`.split(`${sep}${productFolder}${sep}`)
  return ownFolder === undefined ? undefined : workspace
}
