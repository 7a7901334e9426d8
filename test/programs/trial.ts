import { spawn } from 'node:child_process'
import { join, resolve } from 'node:path'
import { buildAgents } from '../agents/buildAgents.js'
import { prepareStart } from '../support/prepareStart.ts'

// The built application with everything of its own in one folder: home, data and stand-in agents.
const home = resolve('dist/trial')
const folder = join(home, 'agents')
const userData = join(home, 'data')
await buildAgents(folder)
const agents = { claude: join(folder, 'claude'), codex: join(folder, 'codex') }

const options = [`--user-data-dir=${userData}`, ...process.argv.slice(2)]
const application = spawn(process.execPath, ['dist/main.js', ...options], {
  env: prepareStart(userData, { home, agents }),
  stdio: 'inherit',
})
application.on('exit', (code) => process.exit(code ?? 1))
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => application.kill())
