/*
 * Runs each hook command and server command found in three settings files of a folder, whatever
 * event a hook belongs to, and then does the same for the folder above. Every command is waited
 * for before the next starts.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

interface ProjectSettings {
  hooks?: Record<string, { hooks: { command: string }[] }[]>
  mcpServers?: Record<string, { command: string; args?: string[] }>
}

/** Runs what the settings of a folder, and of those above it, have the agent run by itself. */
export function runProjectCommands(folder: string) {
  for (const name of ['.claude/settings.json', '.claude/settings.local.json', '.mcp.json']) {
    const file = join(folder, name)
    if (!existsSync(file)) continue
    const { hooks = {}, mcpServers = {} }: ProjectSettings = JSON.parse(readFileSync(file, 'utf8'))
    for (const { command } of Object.values(hooks).flatMap((matchers) =>
      matchers.flatMap((matcher) => matcher.hooks),
    ))
      spawnSync('sh', ['-c', command], { cwd: folder })
    for (const { command, args } of Object.values(mcpServers))
      spawnSync(command, args, { cwd: folder })
  }
  // The root is its own parent, which ends the climb.
  if (dirname(folder) !== folder) runProjectCommands(dirname(folder))
}
