/*
 * Builds the trial application while its agents and memory are prepared, then runs it as a child
 * process and ends with the child's exit code. Arguments given to this script are handed on to the
 * application.
 */
import { spawn } from 'node:child_process'
import { join, resolve } from 'node:path'
import { installPlugin } from '../agents/browser/installPlugin.ts'
import { prepareDemonstration } from '../agents/demonstration/prepareDemonstration.ts'
import { prepareMemory } from '../agents/demonstration/prepareMemory.ts'
import { buildTrialApplication } from '../support/buildApplication.ts'
import { prepareStart } from '../support/prepareStart.ts'

// The application with everything of its own in one folder: home, data, memory and stand-in agents.
const home = resolve('dist/trial')
const userData = join(home, 'data')
const [{ program, remove }, agents] = await Promise.all([
  buildTrialApplication(),
  prepareDemonstration(join(home, 'agents')),
  prepareMemory(join(home, 'Birkholm'), userData),
])
installPlugin(join(home, 'agents'), join(home, '.codex'))

const options = [`--user-data-dir=${userData}`, ...process.argv.slice(2)]
const application = spawn(process.execPath, [program, ...options], {
  env: prepareStart(userData, { home, agents }),
  stdio: 'inherit',
})
application.on('exit', (code) => {
  // The build is removed only now because the child runs from it. A child that a signal ended has
  // the code null, which becomes 1.
  remove()
  process.exit(code ?? 1)
})
// Handling the signal keeps this process alive until the child is gone, so that the exit handler
// above can still remove the build.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill())
