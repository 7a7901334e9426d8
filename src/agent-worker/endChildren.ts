import type { ChildProcess } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'

const patienceMs = 500

const children = new Set<ChildProcess>()

/** Comes before the first start of an agent: the SDK doesn't say which processes it starts. */
export function followChildren() {
  subscribe('child_process', (message) => {
    const { process: child } = message as { process: ChildProcess }
    children.add(child)
    child.once('exit', () => children.delete(child))
  })
}

/**
 * For the end of this process: ends what it has started, by force where that ignores a request. An agent
 * left at work would go on at the user's expense.
 */
export function endChildren() {
  // Without an id it could not be started, and the signal would go to this whole process group.
  const running = [...children].filter(({ pid }) => pid !== undefined)
  if (running.length === 0) return
  for (const child of running) child.kill()
  // No event comes any more that would tell of their end.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, patienceMs)
  for (const child of running) child.kill('SIGKILL')
}
