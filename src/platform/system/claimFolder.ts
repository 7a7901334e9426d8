import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * One instance a folder: the holder listens under a name made from the folder's path. The system
 * takes the name back when the holder ends, however it ends, so no stale lock can remain.
 */
export async function claimFolder(folder: string, onSecondLaunch: () => void): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const name = lockName(realpathSync(folder))
  for (;;) {
    if (await listen(name, onSecondLaunch)) return true
    if (await reachHolder(name)) return false
    // The holder has just ended. Only macOS keeps its name, as a file.
    if (process.platform === 'darwin') rmSync(name, { force: true })
  }
}

function lockName(folder: string) {
  const digest = createHash('sha256').update(folder).digest('hex').slice(0, 32)
  // On Linux a leading zero byte makes a name that lies in no file system.
  if (process.platform === 'linux') return `\0tavrin-${process.getuid?.()}-${digest}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\tavrin-${digest}`
  return join(tmpdir(), `tavrin-${digest}`)
}

function listen(name: string, onSecondLaunch: () => void) {
  return new Promise<boolean>((resolve, reject) => {
    const server = createServer((launch) => {
      launch.on('error', () => {})
      launch.end()
      onSecondLaunch()
    })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false)
      else reject(error)
    })
    // The lock alone must not keep the process alive.
    server.listen(name, () => resolve(true)).unref()
  })
}

function reachHolder(name: string) {
  return new Promise<boolean>((resolve) => {
    const launch = connect(name)
    launch.once('connect', () => {
      launch.destroy()
      resolve(true)
    })
    launch.once('error', () => resolve(false))
  })
}
