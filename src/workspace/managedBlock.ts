import {
  customInstructionsFile,
  identityFile,
  managedBlockEnd,
  managedBlockStart,
  preferencesFile,
  profileFile,
  protocolFile,
  protocolVersion,
} from '../shared/memory/workspaceLayout.ts'

/**
 * Puts the system's block into the instructions of the AI runtime. The rest of that file is the
 * user's and stays.
 */
export function upsertManagedBlock(text: string, instructionsPath: string) {
  const block = managedBlock(instructionsPath)
  const parts = partsAround(text)
  return parts ? parts.join(block) : `${text.trimEnd()}\n\n${block}\n`
}

/** What of that file is the user's. */
export function withoutManagedBlock(text: string) {
  return partsAround(text)?.join('') ?? text
}

/** A marker may have lost its partner. What the user wrote between such a one and the next stays. */
function partsAround(text: string) {
  let end = text.indexOf(managedBlockEnd)
  while (end !== -1) {
    const before = text.slice(0, end)
    const start = before.lastIndexOf(managedBlockStart)
    if (start > before.lastIndexOf(managedBlockEnd))
      return [text.slice(0, start), text.slice(end + managedBlockEnd.length)]
    end = text.indexOf(managedBlockEnd, end + 1)
  }
  return undefined
}

export function hasManagedBlock(text: string) {
  return partsAround(text) !== undefined
}

function managedBlock(instructionsPath: string) {
  const link = (file: string) => `[@${instructionsPath.replaceAll('\\', '/')}/${file}]`
  const context = [identityFile, profileFile, preferencesFile].map(link).join(', ')
  return [
    managedBlockStart,
    `Protocol version: ${protocolVersion}`,
    '',
    `Before acting, read and follow ${link(protocolFile)}.`,
    `Then read ${context} for user context.`,
    `Finally read ${link(customInstructionsFile)} for explicit user overrides when it exists.`,
    managedBlockEnd,
  ].join('\n')
}
