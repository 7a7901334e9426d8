import { type ChildProcess, fork, spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { build } from 'esbuild'
import { processOptions } from '../scripts/bundles.js'
import { BrowserPipe, type ProtocolSession } from '../src/platform/browser/BrowserPipe.ts'
import { findBrowser } from '../src/platform/browser/findBrowser.ts'
import { type ChosenAgents, prepareStart } from '../test/support/prepareStart.ts'

/** Runs the program that it is given first, with all that `npm start` does. */
export const startAsUser = 'bench/programs/startAsUser.js'

/** After so long, the first start has kept its compiled code and the documents for the next ones. */
export const firstStartMs = 20_000

/** The application as built for use, but it tells how far its page has come. Gives its command. */
export async function buildMeasuredStart() {
  const program = 'dist/measured-start.js'
  process.on('exit', () => {
    for (const file of [program, `${program}.map`, `${program}.compiled`])
      rmSync(file, { force: true })
  })
  await build(processOptions('main', 'bench/measuredStart.ts', program))
  return [startAsUser, program]
}

/** Resolves when the program tells this news. */
export async function startProgram(
  [program, ...values]: string[],
  home: string,
  awaited: 'loaded' | 'documents' | 'day',
  agents?: ChosenAgents,
) {
  const userData = join(home, 'data')
  const child = fork(program!, [...values, '--headless', `--user-data-dir=${userData}`], {
    env: { ...prepareStart(userData, { agents }), MEASURED_START: awaited },
  })
  for (;;) {
    const [[news]] = await once(child, 'message')
    if (news === awaited) return child
  }
}

/** An empty window, without any of our switches, scripts and checks. */
export async function startBareBrowser(home: string) {
  const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const window = ['--headless', '--app=data:text/html,<title>Empty</title>']
  const profile = `--user-data-dir=${join(home, 'bare')}`
  const child = spawn(
    findBrowser()!,
    [...root, ...window, profile, '--remote-debugging-pipe=cbor'],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    },
  )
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

export async function stop(child: ChildProcess) {
  const ended = once(child, 'exit')
  child.kill()
  await ended
}
