import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { bundlePrograms } from './bundlePrograms.ts'

/**
 * Bundles a TypeScript program and starts it as a process of its own, with piped output and a
 * message channel unless `stdio` says otherwise. The process ends with the test at the latest.
 */
export async function runBundled(entry: string, args: string[] = [], options: SpawnOptions = {}) {
  const folder = await bundlePrograms({ program: entry })
  const child = spawn(process.execPath, [join(folder, 'program.mjs'), ...args], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    ...options,
  })
  onTestFinished(() => stop(child))
  return child
}

/** Kills the process, if it still runs, and waits for its end. */
export async function stop(child: ChildProcess) {
  if (child.exitCode !== null || child.signalCode !== null) return
  const ended = new Promise((resolve) => child.once('exit', resolve))
  child.kill('SIGKILL')
  await ended
}
