import { type ChildProcess, spawn } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

const patienceMs = 2000

/**
 * Ends a command with all that it has started: first politely, soon by force. The mark stands in the
 * environment of each of its processes, and finds those that have left the command's own group.
 */
export async function killProcessTree(child: ChildProcess, mark: string) {
  if (child.pid === undefined) return
  if (process.platform === 'win32') {
    const how = { stdio: 'ignore', windowsHide: true } as const
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], how).on('error', () => child.kill())
    return
  }
  const deadline = performance.now() + patienceMs
  let remaining = await signalAll(child.pid, mark, 'SIGTERM')
  while (remaining && performance.now() < deadline) {
    await wait(50)
    remaining = await signalAll(child.pid, mark, 0)
  }
  // One may start another while they are being ended.
  for (let attempt = 0; attempt < 5; attempt++) {
    if (!(await signalAll(child.pid, mark, 'SIGKILL'))) return
    await wait(20)
  }
}

/** Answers whether there was anybody left. */
async function signalAll(group: number, mark: string, signal: NodeJS.Signals | 0) {
  const marked = await findMarked(mark)
  const reached = [-group, ...marked].map((target) => {
    try {
      return process.kill(target, signal)
    } catch {
      return false
    }
  })
  // A group may consist of dead processes alone, which some systems keep for long.
  return process.platform === 'linux' ? marked.length > 0 : reached[0]
}

/** Only Linux lets anybody look. */
async function findMarked(mark: string) {
  const names = process.platform === 'linux' ? await readdir('/proc') : []
  const found = await Promise.all(
    names.filter(Number).map(async (id) => {
      const environment = await readFile(`/proc/${id}/environ`, 'latin1').catch(() => '')
      return environment.includes(mark) ? [Number(id)] : []
    }),
  )
  return found.flat()
}
