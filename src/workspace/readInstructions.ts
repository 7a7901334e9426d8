/*
 * Loads instruction documents by name from the folder that the workspace's manifest names, and
 * gives their texts in the order of the names. The manifest is read again on each call, and each
 * path has to pass the guard before its file is opened.
 */
import { readFile } from 'node:fs/promises'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import { customInstructionsFile } from '../shared/memory/workspaceLayout.ts'
import { WorkspacePathGuard } from '../shared/node/storage/WorkspacePathGuard.ts'
import { readManifest } from './readManifest.ts'

const longestDocument = 250_000

/**
 * Documents that AI runs obey, as they are at this moment. Null for the user's own additions when
 * there are none; all others have to be there.
 */
export async function readInstructions(workspacePath: string, names: readonly string[]) {
  const { memoryRoot, folders } = await readManifest(workspacePath)
  const guard = new WorkspacePathGuard(workspacePath)
  const read = async (name: string) => {
    const path = await guard.resolve(`${memoryRoot}/${folders.instructions}/${name}`)
    const text = await readDocument(path, name)
    // The limit counts UTF-16 units of the decoded text, not bytes: a text of exactly 250,000
    // still loads.
    if (text === null || text.length <= longestDocument) return text
    throw new ProductError('validation-failed', 'Workspace instructions are too large to load.')
  }
  return Promise.all(names.map(read))
}

async function readDocument(path: string, name: string) {
  try {
    return await readFile(path, 'utf8')
  } catch (cause) {
    // Denied access and the like are passed on as they are; only a missing file is explained.
    if (systemErrorCode(cause) !== 'ENOENT') throw cause
    if (name === customInstructionsFile) return null
    const message = `This workspace's ${name} is missing. Restore the file, then try again.`
    throw new ProductError('not-found', message, {}, { cause })
  }
}
