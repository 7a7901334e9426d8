import { readFrontmatter } from '../../shared/memory/frontmatter.ts'
import { customInstructionsFile, preferencesFile } from '../../shared/memory/workspaceLayout.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RunCommunication } from '../../shared/records/communication.ts'
import { readInstructions } from '../../workspace/readInstructions.ts'
import { readCommunicationStyle } from './readCommunicationStyle.ts'

/** How a run is to speak with the user of a workspace, as its documents say at this moment. */
export async function loadCommunicationPreferences(workspace: string): Promise<RunCommunication> {
  const documents = await readInstructions(workspace, [preferencesFile, customInstructionsFile])
  const [text, overrides] = documents.map((document) => document ?? '') as [string, string]
  const preferences = readCommunicationStyle(readFrontmatter(text).frontmatter)
  const revision = sha256Hex(JSON.stringify([preferences, overrides]))
  return { preferences, overrides, revision }
}
