import { Worker } from 'node:worker_threads'

/**
 * Ends this process as soon as it takes more memory. A thread of its own looks, since a process that
 * swells is mostly too busy to do so itself.
 */
export function limitMemory(maximumBytes: number) {
  const source = `
    const { workerData: maximumBytes } = require('node:worker_threads')
    setInterval(() => {
      if (process.memoryUsage.rss() > maximumBytes) process.kill(process.pid, 'SIGKILL')
    }, 100)`
  new Worker(source, { eval: true, execArgv: [], workerData: maximumBytes }).unref()
}
