import type { DesktopProcesses, ProcessUsage } from '../../platform/Desktop.ts'

/** Null where it can't be known. */
export interface UsedResources {
  /** Since the reading before. */
  cpuSeconds: number | null
  residentBytes: number | null
  processes: number | null
}

/** What the application uses of the computer, from one reading to the next. */
export class ProcessResourceSampler {
  #processes: DesktopProcesses
  #earlier: ProcessUsage[] | undefined

  constructor(processes: DesktopProcesses) {
    this.#processes = processes
  }

  async resources(): Promise<UsedResources> {
    const usages = await this.#processes.usage()
    const earlier = this.#earlier
    this.#earlier = usages
    return {
      cpuSeconds: earlier ? usedTime(earlier, usages) : null,
      residentBytes: usages.reduce((sum, { residentBytes }) => sum + residentBytes, 0),
      processes: usages.length,
    }
  }

  reset() {
    this.#earlier = undefined
  }
}

/** Null when a process has come or gone: nobody knows what it has used. */
function usedTime(earlier: ProcessUsage[], usages: ProcessUsage[]) {
  if (earlier.length !== usages.length) return null
  let seconds = 0
  for (const { pid, cpuSeconds } of usages) {
    const before = earlier.find((usage) => usage.pid === pid)
    if (!before || before.cpuSeconds > cpuSeconds) return null
    seconds += cpuSeconds - before.cpuSeconds
  }
  return seconds
}
