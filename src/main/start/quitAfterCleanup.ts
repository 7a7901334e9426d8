import type { DesktopApplication } from '../../platform/Desktop.ts'

interface ExitWatchdog {
  arm(): Promise<void>
}

const patience = 1000

/** Quits when the work has ended, and exits the hard way when it takes longer than a second. */
export function quitAfterCleanup(
  application: Pick<DesktopApplication, 'quit' | 'exit'>,
  work: () => Promise<unknown>,
  watchdog: ExitWatchdog,
) {
  const end = async (leave: () => void) => {
    await watchdog.arm().catch(() => {})
    setImmediate(leave)
  }
  let ended = false
  const once = (leave: () => void) => {
    if (ended) return
    ended = true
    clearTimeout(timer)
    void end(leave)
  }
  const timer = setTimeout(() => once(() => application.exit()), patience)
  setImmediate(async () => {
    await Promise.allSettled([Promise.resolve().then(work)])
    once(() => application.quit())
  })
}
