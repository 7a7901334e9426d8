import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

const skippedNames = new Set(['.git', 'node_modules'])

/** The relative paths, with "/", of everything below the root that is not a folder. */
export async function listFilesRecursively(root: string) {
  const paths: string[] = []
  const visit = async (folder: string) => {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
      if (skippedNames.has(entry.name)) continue
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) await visit(path)
      else paths.push(path)
    }
  }
  await visit('')
  return paths
}
