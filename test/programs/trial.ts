import { spawn } from 'node:child_process'
import { join, resolve } from 'node:path'
import { installPlugin } from '../agents/browser/installPlugin.ts'
import { prepareDemonstration } from '../agents/demonstration/prepareDemonstration.ts'
import { prepareStart } from '../support/prepareStart.ts'

// The built application with everything of its own in one folder: home, data and stand-in agents.
const home = resolve('dist/trial')
const userData = join(home, 'data')
const agents = await prepareDemonstration(join(home, 'agents'))
installPlugin(join(home, 'agents'), join(home, '.codex'))

const options = [`--user-data-dir=${userData}`, ...process.argv.slice(2)]
const application = spawn(process.execPath, ['dist/main.js', ...options], {
  env: prepareStart(userData, { home, agents }),
  stdio: 'inherit',
})
application.on('exit', (code) => process.exit(code ?? 1))
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill())
