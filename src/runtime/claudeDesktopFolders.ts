import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'

/** What decides where the Claude desktop application keeps its data. */
export interface ClaudeDiscoveryEnvironment {
  platform: NodeJS.Platform
  home: string
  /** Windows only. */
  applicationDataPath?: string
  /** Windows only. */
  localApplicationDataPath?: string
}

const maximumPackages = 16

export function readClaudeDiscoveryEnvironment(): ClaudeDiscoveryEnvironment {
  return {
    platform: process.platform,
    home: homedir(),
    applicationDataPath: process.env.APPDATA?.trim() || undefined,
    localApplicationDataPath: process.env.LOCALAPPDATA?.trim() || undefined,
  }
}

/** Where the application's data can lie, the likeliest first; nowhere on Linux. */
export async function listClaudeDesktopDataFolders({
  platform,
  home,
  applicationDataPath = win32.join(home, 'AppData', 'Roaming'),
  localApplicationDataPath = win32.join(home, 'AppData', 'Local'),
}: ClaudeDiscoveryEnvironment) {
  if (platform === 'darwin') {
    return [posix.join(home, 'Library', 'Application Support', 'Claude')]
  }
  if (platform !== 'win32') return []
  const packages = win32.join(localApplicationDataPath, 'Packages')
  const entries = await readdir(packages, { withFileTypes: true }).catch(() => [])
  const names = entries
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .filter((name) => /^Claude_[A-Za-z0-9]+$/.test(name))
    .sort((a, b) => a.localeCompare(b, 'en'))
    .slice(0, maximumPackages)
  return [
    ...names.map((name) => win32.join(packages, name, 'LocalCache', 'Roaming', 'Claude')),
    win32.join(applicationDataPath, 'Claude'),
  ]
}

/** Where the application keeps its local sessions, or would; null where there is no such application. */
export async function findDesktopSessionsRoot(environment: ClaudeDiscoveryEnvironment) {
  const { join } = environment.platform === 'win32' ? win32 : posix
  const roots = (await listClaudeDesktopDataFolders(environment)).map((folder) =>
    join(folder, 'local-agent-mode-sessions'),
  )
  for (const root of roots) {
    const stats = await stat(root).catch(() => null)
    if (stats?.isDirectory()) return root
  }
  return roots[0] ?? null
}
