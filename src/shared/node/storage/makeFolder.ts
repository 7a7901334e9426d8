import { access, mkdir } from 'node:fs/promises'
import { sep } from 'node:path'
import { productFolder } from '../../memory/workspaceLayout.ts'

/**
 * Makes a folder with all above it, but never a workspace anew: a user who has deleted one would find
 * a part of it again.
 */
export async function makeFolder(path: string, mode?: number) {
  const [workspace = '', ownFolder] = `${path}${sep}`.split(`${sep}${productFolder}${sep}`)
  if (ownFolder !== undefined) await access(workspace)
  await mkdir(path, { recursive: true, mode })
}
