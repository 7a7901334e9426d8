import { performance } from 'node:perf_hooks'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

const lookMs = 60_000
/** The part of the time since the last look. */
const mostWork = 0.05
const worthwhileBytes = 4_000_000

/**
 * Gives back what the last work has left. V8 collects garbage when more memory is needed, and so a
 * process at rest would keep it for hours.
 */
export function collectAtRest() {
  let known = performance.eventLoopUtilization()
  let usedBefore = 0
  const look = () => {
    const { utilization } = performance.eventLoopUtilization(known)
    known = performance.eventLoopUtilization()
    if (utilization > mostWork) return
    if (process.memoryUsage().heapUsed < usedBefore + worthwhileBytes) return
    collectGarbage()
    usedBefore = process.memoryUsage().heapUsed
  }
  setInterval(look, lookMs).unref()
}

/** V8 offers it only behind a flag, which must not stay: code compiled with other flags is no use. */
function collectGarbage() {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc')
  setFlagsFromString('--no-expose-gc')
  collect()
}
