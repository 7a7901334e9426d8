import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'

interface Place {
  /** The user data folder. */
  userData: string
  workspaceId: string
  deviceKey: string
}

/** Outside the workspace: two computers that share it must not write one database. */
export function routineDatabasePath({ userData, workspaceId, deviceKey }: Place) {
  const digest = sha256Hex(JSON.stringify([workspaceId, deviceKey]))
  return join(localDataRoot(userData), 'routine-state', 'v1', `${digest}.sqlite`)
}

/** Windows may carry the user data folder to other computers, but not this one. */
function localDataRoot(userData: string) {
  if (process.platform !== 'win32') return userData
  const local = process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local')
  return join(local, basename(userData))
}
