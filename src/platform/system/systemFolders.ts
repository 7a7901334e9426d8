import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export function applicationDataFolder(environment = process.env, platform = process.platform) {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (platform === 'win32') return environment.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  return environment.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** Where the application keeps all that is the user's own, unless the command line names a place. */
export function userDataFolder(commandLine: readonly string[], name: string) {
  const chosen = commandLine.find((argument) => argument.startsWith('--user-data-dir='))
  return chosen
    ? resolve(chosen.slice(chosen.indexOf('=') + 1))
    : join(applicationDataFolder(), name)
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
