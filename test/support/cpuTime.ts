/** How many milliseconds a work keeps a processor busy, whatever else the computer does meanwhile. */
export function cpuTime(work: () => void) {
  const before = process.cpuUsage()
  work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}
