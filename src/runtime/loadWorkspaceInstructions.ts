import {
  customInstructionsFile,
  identityFile,
  preferencesFile,
  profileFile,
  protocolFile,
} from '../shared/memory/workspaceLayout.ts'
import { readInstructions } from '../workspace/readInstructions.ts'

const names = [protocolFile, identityFile, profileFile, preferencesFile, customInstructionsFile]

/** The workspace's instructions as one text, for an agent that doesn't read them by itself. */
export async function loadWorkspaceInstructions(workspacePath: string) {
  const texts = await readInstructions(workspacePath, names)
  const sections = names.map((name, index) => ({ name, text: texts[index] }))
  return sections
    .filter(({ text }) => text !== null)
    .map(({ name, text }) => `## ${name}\n${text}`)
    .join('\n\n')
}
