const longestWaitMs = 32 * 24 * 3_600_000

/**
 * Whether somebody can mean it when they ask to be left alone until then. Allowances are renewed each
 * month at the latest; believing a senseless answer would stop all work with them for years.
 */
export function isRetryTime(instant: number, now: Date) {
  const waitMs = instant - now.getTime()
  return waitMs > 0 && waitMs <= longestWaitMs
}
