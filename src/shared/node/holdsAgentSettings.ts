import { join } from 'node:path'
import { pathExists } from './storage/pathExists.ts'

const settingsFiles = ['.mcp.json', '.claude/settings.json', '.claude/settings.local.json']

/**
 * Whether a workspace brings settings for Claude Code. These may hold commands that the agent runs by
 * itself, without anybody who judges them: no agent may start with them.
 */
export async function holdsAgentSettings(workspacePath: string) {
  const present = await Promise.all(
    settingsFiles.map((name) => pathExists(join(workspacePath, name))),
  )
  return present.includes(true)
}
