import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { isBuilt } from './bundles.js'
import { preparePackages } from './prepare.js'
import { runProgram } from './runProgram.js'

/**
 * Starts the application in this very process, since a second start of Node.js would only cost time.
 * Its browser needs the longest, so it starts first, while this looks for what has to be installed or
 * built.
 */
export async function startProgram(program) {
  const folder = process.cwd()
  // Without it, as in a fresh checkout, the application starts its browser itself.
  await import('../dist/launch.js').catch(() => {})
  preparePackages(stopLaunched)
  if (!isBuilt()) await build()
  process.chdir(folder)
  runProgram(program)
}

/** In a process of its own: this one would keep the bundlers for as long as the application runs. */
async function build() {
  stopLaunched()
  const [status] = await once(
    spawn(process.execPath, ['scripts/build.js'], { stdio: 'inherit' }),
    'exit',
  )
  if (status !== 0) process.exit(1)
}

/** A window that stays empty for as long as a build takes would only irritate. */
function stopLaunched() {
  const { launched } = globalThis
  const child = launched?.browser?.child
  // Without an id it could not be started, and the signal would go to this whole process group.
  if (child?.pid) child.kill()
  if (launched) launched.browser = undefined
}
