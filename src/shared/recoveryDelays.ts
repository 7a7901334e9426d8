const minuteMs = 60_000
const retryDelaysMs = [minuteMs, 5 * minuteMs, 15 * minuteMs] as const
const probeIntervalsMs = [15 * minuteMs, 60 * minuteMs, 240 * minuteMs] as const
/** Clocks are corrected all the time, so it is more than the longest delay. */
const longestWaitMs = 300 * minuteMs

/** How long to wait after an attempt, from 1. Equal attempts of different works differ by up to a fifth. */
export function retryDelay(identity: string, attempt: number) {
  const delay = retryDelaysMs[Math.min(Math.max(attempt, 1), 3) - 1]!
  return Math.round(delay * (0.8 + 0.4 * shareOf(`${identity}:${attempt}`)))
}

/** How long to wait before something that is broken is tried again, after so many tries. */
export function probeInterval(tries: number) {
  return probeIntervalsMs[Math.min(Math.max(tries, 0), 2)]!
}

/** How long to wait for storage that could not be used so many times in a row. */
export function storageDelay(identity: string, failures: number) {
  return failures <= 3 ? retryDelay(identity, failures) : probeInterval(failures - 4)
}

/**
 * Whether a wait has not ended that was saved with one of these delays. A longer one was saved by a
 * clock that was years ahead, and would keep the work from ever going on.
 */
export function isStillWaiting(until: string | null, now: Date) {
  const remainingMs = until === null ? 0 : Date.parse(until) - now.getTime()
  return remainingMs > 0 && remainingMs <= longestWaitMs
}

/** The same number from 0 to 1 for the same text (FNV-1a). */
function shareOf(text: string) {
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  }
  return (hash >>> 0) / 0xffffffff
}
