import { readFile } from 'node:fs/promises'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import {
  customInstructionsFile,
  identityFile,
  preferencesFile,
  profileFile,
  protocolFile,
} from '../shared/memory/workspaceLayout.ts'
import { WorkspacePathGuard } from '../shared/node/storage/WorkspacePathGuard.ts'
import { readManifest } from '../workspace/readManifest.ts'

const longestDocument = 250_000

/** The workspace's instructions as one text, for an agent that doesn't read them by itself. */
export async function loadWorkspaceInstructions(workspacePath: string) {
  const { memoryRoot, folders } = await readManifest(workspacePath)
  const guard = new WorkspacePathGuard(workspacePath)
  const section = async (name: string) => {
    const path = await guard.resolve(`${memoryRoot}/${folders.instructions}/${name}`)
    const text = await readDocument(path, name)
    if (text === null) return []
    if (text.length > longestDocument) {
      throw new ProductError('validation-failed', 'Workspace instructions are too large to load.')
    }
    return [`## ${name}\n${text}`]
  }
  const names = [protocolFile, identityFile, profileFile, preferencesFile, customInstructionsFile]
  return (await Promise.all(names.map(section))).flat().join('\n\n')
}

async function readDocument(path: string, name: string) {
  try {
    return await readFile(path, 'utf8')
  } catch (cause) {
    if (systemErrorCode(cause) !== 'ENOENT') throw cause
    if (name === customInstructionsFile) return null
    const message = `This workspace's ${name} is missing. Restore the file, then try again.`
    throw new ProductError('not-found', message, {}, { cause })
  }
}
