/**
 * Prints one measurement beside its floor: the same work done in the barest way, in the same run,
 * so that the ratio means the same on every machine.
 */
export function report(name: string, value: number, floor: number, aim: number, unit = 'ms') {
  const ratio = value / floor
  const figures = `${value.toFixed(2)} ${unit}, floor ${floor.toFixed(2)} ${unit}`
  const verdict = ratio <= aim ? 'reached' : 'missed'
  console.log(`${name}: ${ratio.toFixed(2)} times (${figures}; aim ${aim}: ${verdict})`)
}

/** The middle one of several measurements, in milliseconds. */
export async function medianTime(times: number, work: () => unknown) {
  const durations: number[] = []
  for (let index = 0; index < times; index++) {
    const start = performance.now()
    await work()
    durations.push(performance.now() - start)
  }
  return durations.sort((a, b) => a - b)[Math.floor(times / 2)]!
}
