/** From one moment to another, in milliseconds. */
export type Interval = [from: number, to: number]

/** How much of a window lies in any of the intervals, which may overlap. */
export function coveredMs(intervals: Interval[], [start, end]: Interval) {
  let covered = 0
  let reached = start
  for (const [from, to] of intervals.toSorted((a, b) => a[0] - b[0])) {
    const stop = Math.min(to, end)
    covered += Math.max(0, stop - Math.max(from, reached))
    reached = Math.max(reached, stop)
  }
  return covered
}
