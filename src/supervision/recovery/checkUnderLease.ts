import type { SystemClock } from '../../shared/SystemClock.ts'

/** Nobody else checks a dependency for so long; a check that was lost ends with it. */
export const leaseMs = 60_000
/** Its answer must be recorded while the lease still holds. */
const timeLimitMs = 45_000

/** Asks whether something can be used again. It can't when the answer fails or comes too late. */
export async function checkUnderLease(
  clock: Pick<SystemClock, 'after'>,
  check: (signal: AbortSignal) => Promise<boolean>,
) {
  const stop = new AbortController()
  let cancelTimer = () => {}
  const timeOut = new Promise<boolean>((resolve) => {
    cancelTimer = clock.after(timeLimitMs, () => resolve(false))
  })
  try {
    return await Promise.race([check(stop.signal), timeOut])
  } catch {
    return false
  } finally {
    cancelTimer()
    stop.abort()
  }
}
