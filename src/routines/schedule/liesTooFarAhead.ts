const hour = 3_600_000

/**
 * Whether a stored time is further ahead than it can be, because the clock was wrong when it was
 * stored: it then counts as absent. A time that should have passed may still be a little ahead, since
 * clocks are corrected all the time; a next attempt may be ahead by its longest delay.
 */
export function liesTooFarAhead(time: string, now: Date, longestDelayMs = hour) {
  return Date.parse(time) - now.getTime() > longestDelayMs
}
