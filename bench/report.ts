/**
 * Prints one measurement beside its floor: the same work done in the barest way, in the same run,
 * so that the ratio means the same on every machine.
 */
export function report(name: string, value: number, floor: number, aim?: number, unit = 'ms') {
  const ratio = value / floor
  const figures = `${value.toFixed(2)} ${unit}, floor ${floor.toFixed(2)} ${unit}`
  const verdict = aim
    ? `; aim ${Number(aim.toFixed(2))}: ${ratio <= aim ? 'reached' : 'missed'}`
    : ''
  console.log(`${name}: ${ratio.toFixed(2)} times (${figures}${verdict})`)
}

/**
 * The median times of a work and of its floor, measured in turn: what else the machine does then
 * slows both alike. A function that a work answers cleans up after it, outside the measurement.
 */
export async function medianTimes(times: number, work: () => unknown, floorWork: () => unknown) {
  const durations: [number, number][] = []
  for (let index = 0; index < times; index++) {
    durations.push([await timeOf(work), await timeOf(floorWork)])
  }
  return [
    middle(durations.map(([own]) => own)),
    middle(durations.map(([, floor]) => floor)),
  ] as const
}

/** How many milliseconds a work takes, without the cleaning up that it may answer. */
export async function timeOf(work: () => unknown) {
  const start = performance.now()
  const cleanUp = await work()
  const duration = performance.now() - start
  if (typeof cleanUp === 'function') await cleanUp()
  return duration
}

/** The median. */
export function middle(values: number[]) {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!
}
