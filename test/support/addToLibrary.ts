import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { WorkspaceLibrary } from '../../src/main/workspace/openings/openLibrary.ts'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'

/** Puts files into the library folder, and tells the library of them as its watch would. */
export async function addToLibrary(
  workspace: string,
  { intake }: Pick<WorkspaceLibrary, 'intake'>,
  files: Record<string, string | Uint8Array>,
) {
  const added = Object.entries(files).map(async ([relativePath, content]) => {
    const path = join(workspace, 'Library', relativePath)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content)
    const size = Buffer.byteLength(content)
    return { relativePath, size, contentHash: sha256Hex(content) }
  })
  return intake.add(await Promise.all(added))
}
