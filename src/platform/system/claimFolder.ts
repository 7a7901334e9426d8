import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync, rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * One instance a folder: the holder listens under a name made from the folder's path. The system
 * takes the name back when the holder ends, however it ends, so no stale lock can remain. A holder that
 * answers false to a second launch is quitting, and that launch waits for its end.
 */
export async function claimFolder(folder: string, onSecondLaunch: () => boolean): Promise<boolean> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const name = lockName(realpathSync(folder))
  for (;;) {
    if (await listen(name, onSecondLaunch)) return true
    if (await tellHolder(name)) return false
    // The holder has ended. Only macOS keeps its name, as a file.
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

function listen(name: string, onSecondLaunch: () => boolean) {
  return new Promise<boolean>((resolve, reject) => {
    const server = createServer((launch) => {
      launch.on('error', () => {})
      // What asked this process to quit at the same moment is only heard after this.
      setImmediate(() => {
        if (onSecondLaunch()) launch.end()
        else launch.write('quitting')
      })
    })
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false)
      else reject(error)
    })
    // The lock alone must not keep the process alive.
    server.listen(name, () => resolve(true)).unref()
  })
}

function tellHolder(name: string) {
  return new Promise<boolean>((resolve) => {
    let isQuitting = false
    const launch = connect(name)
    launch.on('data', () => {
      isQuitting = true
    })
    launch.on('error', () => {})
    launch.on('close', (hasFailed) => resolve(!isQuitting && !hasFailed))
  })
}
