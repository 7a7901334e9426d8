import pidtree from 'pidtree'
import pidusage from 'pidusage'
import type { DesktopProcesses } from '../Desktop.ts'

export const processes: DesktopProcesses = {
  async usage() {
    const usages = await pidusage(await pidtree(process.pid, { root: true }))
    // Those that have ended since, such as the program that listed them, have none.
    return Object.values(usages as Record<string, pidusage.Status | null>).flatMap((usage) =>
      usage ? { pid: usage.pid, cpuSeconds: usage.ctime / 1000, residentBytes: usage.memory } : [],
    )
  },
}
