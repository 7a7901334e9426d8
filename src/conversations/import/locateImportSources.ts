/*
 * Lists the import sources with the folder to read each from. A path from the environment goes
 * first, then a default for this computer, and a null root marks a source for which neither gives
 * a folder.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { findDesktopSessionsRoot } from '../../runtime/claude/claudeFolders.ts'
import type { ImportSourceLocation } from './ConversationImportWorkerClient.ts'

type Environment = Record<string, string | undefined>

/** Where other assistants keep their conversations on this computer, unless the environment says so. */
export async function locateImportSources(
  environment: Environment = process.env,
): Promise<ImportSourceLocation[]> {
  // Blank counts as unset, so that `??` moves on to the next choice. A relative path is resolved
  // against the working directory.
  const chosen = (name: string) => {
    const path = environment[name]?.trim()
    return path ? resolve(path) : null
  }
  const projects = chosen('TAV_CLAUDE_CODE_PROJECTS_ROOT')
  const hasClaudeCode = process.platform === 'darwin' || process.platform === 'win32'
  const claudeCode = hasClaudeCode
    ? {
        root: join(homedir(), '.claude', 'projects'),
        metadataPath: join(homedir(), '.claude.json'),
      }
    : { root: null }
  // The metadata path from the environment counts only together with a projects root from there.
  // With such a root and no metadata path, the one in the home folder is not used either.
  return [
    { sourceId: 'tav-export', root: null },
    {
      sourceId: 'codex',
      root: chosen('TAV_CODEX_IMPORT_ROOT') ?? chosen('CODEX_HOME') ?? join(homedir(), '.codex'),
    },
    { sourceId: 'chatgpt-export', root: null },
    {
      sourceId: 'claude-desktop',
      root: chosen('TAV_CLAUDE_DESKTOP_SESSIONS_ROOT') ?? (await findDesktopSessionsRoot()),
    },
    {
      sourceId: 'claude-code',
      ...(projects
        ? { root: projects, metadataPath: chosen('TAV_CLAUDE_CODE_METADATA_PATH') }
        : claudeCode),
    },
  ]
}
