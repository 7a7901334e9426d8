import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where processes take turns: outside the workspace, which may be synced to other computers. */
export function writeCoordinationRoot() {
  return join(localDataFolder(), 'Tavrin', 'write-coordination', 'v2')
}

function localDataFolder() {
  if (process.platform === 'win32')
    return process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local')
  return join(homedir(), process.platform === 'darwin' ? 'Library/Application Support' : '.cache')
}
