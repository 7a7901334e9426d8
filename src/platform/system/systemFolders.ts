import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

export function applicationDataFolder(environment = process.env, platform = process.platform) {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (platform === 'win32') return environment.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  return environment.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** The user's documents; Linux desktops name that folder in the user's language. */
export function documentsFolder(environment = process.env, platform = process.platform) {
  const usual = join(homedir(), 'Documents')
  if (platform !== 'linux') return usual
  const named = readText(
    join(applicationDataFolder(environment, platform), 'user-dirs.dirs'),
  ).match(/^\s*XDG_DOCUMENTS_DIR="(.+)"/m)?.[1]
  return named ? named.replace('$HOME', homedir()) : usual
}

function readText(file: string) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
