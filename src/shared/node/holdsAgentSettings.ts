import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { pathExists } from './storage/pathExists.ts'

const settingsFiles = ['.mcp.json', '.claude/settings.json', '.claude/settings.local.json']

/**
 * Whether a workspace comes with settings for Claude Code, which also reads those of the folders
 * above. They may hold commands that the agent runs by itself, without anybody who judges them: no
 * agent may start with them.
 */
export async function holdsAgentSettings(workspacePath: string) {
  const [workspace, home] = await Promise.all(
    [workspacePath, homedir()].map((folder) => realpath(folder).catch(() => resolve(folder))),
  )
  const files = [workspace!, ...foldersAbove(workspace!, home!)].flatMap((folder) =>
    settingsFiles.map((name) => join(folder, name)),
  )
  return (await Promise.all(files.map(pathExists))).includes(true)
}

/** Up to the user's home, where the settings are the user's own. */
function foldersAbove(path: string, home: string): string[] {
  const folder = dirname(path)
  return folder === path || folder === home ? [] : [folder, ...foldersAbove(folder, home)]
}
