import { existsSync, readdirSync, readFileSync } from 'node:fs'
import pidtree from 'pidtree'
import pidusage from 'pidusage'
import type { DesktopProcesses } from '../Desktop.ts'

export const processes: DesktopProcesses = {
  async usage() {
    const usages = await pidusage(await ownProcesses())
    // Those that have ended since, such as the program that listed them, have none.
    return Object.values(usages as Record<string, pidusage.Status | null>).flatMap((usage) =>
      usage ? { pid: usage.pid, cpuSeconds: usage.ctime / 1000, residentBytes: usage.memory } : [],
    )
  },
}

/** Linux tells the children of each thread; starting `ps` instead takes fifteen times as long. */
async function ownProcesses() {
  if (existsSync('/proc/thread-self/children')) return withDescendants(process.pid)
  return pidtree(process.pid, { root: true })
}

function withDescendants(pid: number): number[] {
  return [pid, ...childrenOf(pid).flatMap(withDescendants)]
}

function childrenOf(pid: number) {
  const threads = `/proc/${pid}/task`
  return whileThere(() => readdirSync(threads))
    .flatMap((thread) =>
      whileThere(() => readFileSync(`${threads}/${thread}/children`, 'utf8').match(/\d+/g) ?? []),
    )
    .map(Number)
}

/** Processes and threads may end at any moment. */
function whileThere(read: () => string[]) {
  try {
    return read()
  } catch {
    return []
  }
}
