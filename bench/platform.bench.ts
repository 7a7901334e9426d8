import { type ChildProcess, fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { build } from 'esbuild'
import { processOptions } from '../scripts/bundles.js'
import { BrowserPipe, type ProtocolSession } from '../src/platform/browser/BrowserPipe.ts'
import { findBrowser } from '../src/platform/browser/findBrowser.ts'
import { buildTestApplication } from '../test/support/buildPrograms.ts'
import { prepareStart } from '../test/support/prepareStart.ts'
import { medianTimes, report } from './report.ts'

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'))
const measuredStart = 'dist/measured-start.js'
await Promise.all([
  buildTestApplication(folder),
  build(processOptions('main', 'bench/measuredStart.ts', measuredStart)),
])
const executable = findBrowser()!

// The first start of each makes its profile.
await stop((await startProgram(measuredStart)).process)
await stop((await startBareBrowser()).process)

const stopAfter = async (start: () => Promise<{ process: ChildProcess }>) => {
  const { process } = await start()
  return () => stop(process)
}
const [start, bareStart] = await medianTimes(
  7,
  () => stopAfter(() => startProgram(measuredStart)),
  () => stopAfter(startBareBrowser),
)
report('Start until the page has loaded', start, bareStart, 1.5)

const { process: application, run } = await startProgram(join(folder, 'main.mjs'))
const { process: browser, page } = await startBareBrowser()
const calls = 200
const [requests, bareCalls] = await medianTimes(
  21,
  () => run(`(async () => { for (let n = 0; n < ${calls}; n++) await tav.invoke('echo', n) })()`),
  async () => {
    for (let n = 0; n < calls; n++) await page.send('Runtime.evaluate', { expression: `${n}` })
  },
)
report('A request of the page and its answer', requests / calls, bareCalls / calls, 2)
await Promise.all([application, browser].map(stop))
await rm(measuredStart)
await rm(`${measuredStart}.map`)
await rm(folder, { recursive: true, force: true, maxRetries: 5 })

async function startProgram(program: string) {
  const child = fork(program, ['--headless', `--user-data-dir=${folder}/data`], {
    env: prepareStart(join(folder, 'data')),
  })
  const news = async (kind: string) => {
    for (;;) {
      const [message] = await once(child, 'message')
      if (message[0] === kind) return message[1]
    }
  }
  await news('loaded')
  const run = async (code: string) => {
    child.send({ id: 1, code })
    return ((await news('ran')) as { value: number }).value
  }
  return { process: child, run }
}

/** An empty window, without any of our switches, scripts and checks. */
async function startBareBrowser() {
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const window = ['--headless', '--app=data:text/html,<title>Empty</title>']
  const profile = `--user-data-dir=${folder}/bare`
  const child = spawn(executable, [...root, ...window, profile, '--remote-debugging-pipe'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const pipe = new BrowserPipe(child.stdio[4] as Readable, child.stdio[3] as Writable)
  const page = await new Promise<ProtocolSession>((resolve) => {
    pipe.on('Target.attachedToTarget', ({ sessionId }) => resolve(pipe.session(sessionId)))
    const filter = [{ type: 'page' }]
    pipe.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter,
    })
  })
  const loaded = `document.readyState === 'complete' || new Promise((r) => { onload = () => r() })`
  await page.send('Runtime.evaluate', { expression: loaded, awaitPromise: true })
  return { process: child, page }
}

async function stop(child: ChildProcess) {
  const ended = once(child, 'exit')
  child.kill()
  await ended
}
