import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { chmod, mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { onTestFinished } from 'vitest'

/**
 * Bundles a TypeScript program and starts it as a process of its own, with piped output and a
 * message channel unless `stdio` says otherwise. The process ends with the test at the latest.
 */
export async function runBundled(entry: string, args: string[] = [], options: SpawnOptions = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-program-'))
  const program = join(folder, 'program.mjs')
  let child: ChildProcess | undefined
  onTestFinished(async () => {
    if (child) await stop(child)
    await rm(folder, { recursive: true, force: true })
  })

  await build({
    entryPoints: [entry],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    logLevel: 'warning',
  })
  // Packages stay outside the bundle, since native ones must, and are found through this link.
  await symlink(resolve('node_modules'), join(folder, 'node_modules'), 'junction')
  // A test may run the program as another user.
  await chmod(folder, 0o755)

  child = spawn(process.execPath, [program, ...args], {
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    ...options,
  })
  return child
}

/** Kills the process, if it still runs, and waits for its end. */
export async function stop(child: ChildProcess) {
  if (child.exitCode !== null || child.signalCode !== null) return
  const ended = new Promise((resolve) => child.once('exit', resolve))
  child.kill('SIGKILL')
  await ended
}
