/*
 * Starts the built test application as real child processes and checks how it starts, quits and
 * dies. The tests talk to it over Node's message channel: they send commands or code for the page,
 * and the application's messages pile up in a list that the helpers poll. Each test prepares its
 * own application, whose starts share one data folder, so that a later start meets what an earlier
 * one left behind.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { buildTestApplication } from '../../test/support/buildPrograms.ts'
import { findProcesses } from '../../test/support/findProcesses.ts'
import { makeTestFolder } from '../../test/support/makeTestFolder.ts'
import { stop } from '../../test/support/runBundled.ts'
import { startDisplay } from '../../test/support/startDisplay.ts'

test('a second start brings the hidden window forward and ends', async () => {
  const app = await prepareApplication()
  const first = await app.start()
  await first.hears('ready')
  first.send('hide')
  await first.shows('hidden')
  const second = await app.start()
  // The second process must end by itself with code 0, while the first one hears of the launch and
  // shows its window.
  expect(await ended(second.process)).toBe(0)
  await first.hears('secondLaunch')
  await first.shows('visible')
})

test('a quit can be refused; an orderly one keeps what the page has stored', async () => {
  const app = await prepareApplication()
  const first = await app.start()
  await first.hears('ready')
  await first.run('localStorage.setItem("draft", "kept")')
  first.send('refuse the next quit')
  first.send('quit')
  await first.hears('beforeQuit', true)
  first.send('quit')
  await first.hears('willQuit')
  expect(await ended(first.process)).toBe(0)
  // The main process may be gone before its helpers are, so the next start waits until none is
  // left.
  await vi.waitFor(() => expect(app.runningProcesses()).toEqual([]))

  const next = await app.start()
  await next.hears('ready')
  expect(await next.run('localStorage.getItem("draft")')).toBe('kept')
})

test('a killed application takes its browser and services along and can start again', async () => {
  const app = await prepareApplication()
  const first = await app.start()
  await first.hears('ready')
  // Makes sure that there is something to take along; otherwise the empty list after the kill
  // would prove nothing.
  expect(app.runningProcesses().length).toBeGreaterThan(3)
  // SIGKILL can't be caught, so the main process gets no chance to end its children itself.
  first.process.kill('SIGKILL')
  await vi.waitFor(() => expect(app.runningProcesses()).toEqual([]))

  const next = await app.start()
  await next.hears('ready')
  // This time its browser takes long to end, and holds the profile for the next one.
  const browser = app.runningProcesses('--remote-debugging-pipe')
  // A stopped process can't react to the death of the application, so it stays alive until
  // SIGCONT.
  for (const id of browser) process.kill(id, 'SIGSTOP')
  next.process.kill('SIGKILL')
  const last = await app.start()
  // For this time the new start runs against a browser that still exists. It must neither fail nor
  // give up, as "ready" is expected after the old one may go on.
  await new Promise((resolve) => setTimeout(resolve, 1_500))
  for (const id of browser) process.kill(id, 'SIGCONT')
  await last.hears('ready')
})

/** The test application on a screen and with a data folder of its own. */
async function prepareApplication() {
  const folder = await makeTestFolder()
  await buildTestApplication(folder)
  const data = join(folder, 'data')
  const env = { ...process.env, DISPLAY: await startDisplay(), TAVRIN_TEST: data }

  const application = {
    async start() {
      const main = join(folder, 'main.mjs')
      // The 'ipc' entry opens the channel that send and the message events in follow need.
      const child = spawn(process.execPath, [main, `--user-data-dir=${data}`], {
        env,
        stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
      })
      onTestFinished(() => stop(child))
      return follow(child)
    },
    runningProcesses: (kind?: string) => findProcesses(data, kind),
  }
  // The browser still writes to the folder while it ends.
  onTestFinished(() => vi.waitFor(() => expect(application.runningProcesses()).toEqual([])))
  return application
}

function follow(child: ChildProcess) {
  // Messages are kept and never removed, so hears also finds one that came before it was called.
  // It compares whole messages, kind and values together, and can't tell a repeated message from
  // its first arrival.
  const news: unknown[][] = []
  child.on('message', (message) => news.push(message as unknown[]))
  let lastRun = 0
  const hears = (...expected: unknown[]) => vi.waitFor(() => expect(news).toContainEqual(expected))
  /** Runs code in the page and gives its value. */
  const run = async (code: string) => {
    // Answers are matched by this number. Polling in shows asks the same question again and again,
    // and without the number an old answer could pass for the new one.
    const id = ++lastRun
    child.send({ id, code })
    return vi.waitFor(() => {
      const answers = news.filter(([kind]) => kind === 'ran').map(([, answer]) => answer)
      const answer = (answers as { id: number; value?: unknown }[]).find((one) => one.id === id)
      expect(answer).toBeDefined()
      return answer!.value
    })
  }
  return {
    process: child,
    send: (message: unknown) => child.send(message as object),
    hears,
    run,
    // Each round runs the code anew, because the state may change between two looks.
    shows: (state: 'visible' | 'hidden') =>
      vi.waitFor(async () => expect(await run('document.visibilityState')).toBe(state)),
  }
}

async function ended(child: ChildProcess) {
  // When the process has already ended, its exit event has passed and waiting for it would never
  // finish; the stored code is used then.
  const [code] = child.exitCode === null ? await once(child, 'exit') : [child.exitCode]
  return code
}
