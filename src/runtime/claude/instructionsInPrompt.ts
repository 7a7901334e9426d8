/*
 * Collects the workspace's instructions as text for the prompt, for runs in a workspace that holds
 * agent settings.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { runtimeInstructionsFile } from '../../shared/memory/workspaceLayout.ts'
import { holdsAgentSettings } from '../../shared/node/holdsAgentSettings.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { withoutManagedBlock } from '../../workspace/managedBlock.ts'
import { loadWorkspaceInstructions } from '../loadWorkspaceInstructions.ts'

/** What a run has to be told because its agent may not read the workspace's own settings. */
export async function instructionsInPrompt({ workspacePath, mode = 'interactive' }: RunRequest) {
  const readsWorkspace = mode === 'interactive' || mode === 'routine'
  // The mode is checked first, so other runs don't touch the disk. Undefined means that nothing
  // needs to be added.
  if (!readsWorkspace || !(await holdsAgentSettings(workspacePath))) return undefined
  const [instructions, runtimeFile = ''] = await Promise.all([
    loadWorkspaceInstructions(workspacePath),
    ifPresent(readFile(join(workspacePath, runtimeInstructionsFile), 'utf8')),
  ])
  // The runtime file comes first, then a blank line and the instructions. The outer trim removes
  // that gap when either is empty.
  return `${withoutManagedBlock(runtimeFile).trim()}\n\n${instructions}`.trim()
}
