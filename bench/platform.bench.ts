import { type ChildProcess, fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { BrowserPipe, type ProtocolSession } from '../src/platform/browser/BrowserPipe.ts'
import { findBrowser } from '../src/platform/browser/findBrowser.ts'
import { buildTestApplication } from '../test/support/buildPrograms.ts'
import { medianTime, report } from './report.ts'

const rounds = 7
const calls = 2_000
const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'))
await buildTestApplication(folder)
const executable = (await findBrowser())!

// The first start of each makes its profile.
await stop((await startApplication()).process)
await stop((await startBareBrowser()).process)

const application = await medianOf(startApplication)
const bareBrowser = await medianOf(startBareBrowser)
report('Start until the page has loaded', application, bareBrowser, 1.5)

const { process: app, run } = await startApplication()
const request = await run(`(async () => {
  const start = performance.now()
  for (let call = 0; call < ${calls}; call++) await tav.invoke('echo', call)
  return (performance.now() - start) / ${calls}
})()`)
await stop(app)
const { process: browser, page } = await startBareBrowser()
const bareCalls = await medianTime(1, async () => {
  for (let call = 0; call < calls; call++) {
    await page.send('Runtime.evaluate', { expression: `${call}` })
  }
})
await stop(browser)
report('A request of the page and its answer', request, bareCalls / calls, 2)

await rm(folder, { recursive: true, force: true, maxRetries: 5 })

async function medianOf(start: () => Promise<{ process: ChildProcess }>) {
  const started: ChildProcess[] = []
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    times.push(await medianTime(1, async () => started.push((await start()).process)))
    await stop(started[round]!)
  }
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)]!
}

async function startApplication() {
  const child = fork(join(folder, 'main.mjs'), ['--headless', `--user-data-dir=${folder}/data`])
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
