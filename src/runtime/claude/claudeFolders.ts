import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'

/** What decides where Claude's programs lie on a computer. */
export interface ClaudeDiscoveryEnvironment {
  platform: NodeJS.Platform
  home: string
  searchPath: string
  /** Both on Windows only. */
  applicationDataPath?: string
  localApplicationDataPath?: string
}

export function discoveryEnvironment(): ClaudeDiscoveryEnvironment {
  const { PATH = '', APPDATA, LOCALAPPDATA } = process.env
  return {
    platform: process.platform,
    home: homedir(),
    searchPath: PATH,
    applicationDataPath: APPDATA?.trim(),
    localApplicationDataPath: LOCALAPPDATA?.trim(),
  }
}

export const pathRules = ({ platform }: ClaudeDiscoveryEnvironment) =>
  platform === 'win32' ? win32 : posix

/** Where Claude's desktop application may keep its data, the likeliest place first. */
export async function listClaudeDesktopDataFolders(environment: ClaudeDiscoveryEnvironment) {
  const { platform, home, applicationDataPath, localApplicationDataPath } = environment
  const { join } = pathRules(environment)
  if (platform === 'darwin') return [join(home, 'Library/Application Support/Claude')]
  if (platform !== 'win32') return []
  // From the Store it comes as a package, whose name ends in the publisher's id.
  const packages = join(localApplicationDataPath || join(home, 'AppData/Local'), 'Packages')
  const names = (await listFolders(packages)).filter((name) => /^Claude_[a-z\d]+$/i.test(name))
  return [
    ...names.slice(0, 16).map((name) => join(packages, name, 'LocalCache/Roaming/Claude')),
    join(applicationDataPath || join(home, 'AppData/Roaming'), 'Claude'),
  ]
}

/** Where the desktop application keeps the sessions of its agent; null where there is none. */
export async function findDesktopSessionsRoot(environment = discoveryEnvironment()) {
  const { join } = pathRules(environment)
  const folders = (await listClaudeDesktopDataFolders(environment)).map((folder) =>
    join(folder, 'local-agent-mode-sessions'),
  )
  for (const folder of folders) {
    const status = await stat(folder).catch(() => null)
    if (status?.isDirectory()) return folder
  }
  return folders[0] ?? null
}

/** Names in alphabetical order; none of a folder that can't be read. */
export async function listFolders(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .sort()
}
