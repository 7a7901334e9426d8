/*
 * Compares the application with a bare browser in two ways: how long a start takes until the page
 * has loaded, and how long a request from the page takes to be answered. Both sides use the same
 * temporary folder, which is removed once every process has stopped.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { buildTestApplication } from '../test/support/buildPrograms.ts'
import { medianTimes, report } from './report.ts'
import { buildMeasuredStart, firstStartMs, startBareBrowser, startProgram, stop } from './starts.ts'

const folder = await mkdtemp(join(tmpdir(), 'tavrin-bench-'))
const [measuredStart] = await Promise.all([buildMeasuredStart(), buildTestApplication(folder)])

/**
 * Answers a function that stops the program, which medianTimes calls after it has taken the time.
 */
const start = async () => {
  const child = await startProgram(measuredStart, folder, 'loaded')
  return () => stop(child)
}
const startBare = async () => {
  const { process } = await startBareBrowser(folder)
  return () => stop(process)
}
// The first start of each makes its profile.
const stopFirst = await start()
await wait(firstStartMs)
await stopFirst()
await (await startBare())()
const [loaded, bareLoaded] = await medianTimes(7, start, startBare)
report('Start until the page has loaded', loaded, bareLoaded, 1.9)

const application = await startProgram([join(folder, 'main.mjs')], folder, 'loaded')
/**
 * Takes the next message for the answer, whatever it says, so runs must follow one another.
 */
const run = async (code: string) => {
  application.send({ id: 1, code })
  await once(application, 'message')
}
const { process: browser, page } = await startBareBrowser(folder)
const calls = 200
const [requests, bareCalls] = await medianTimes(
  21,
  () => run(`(async () => { for (let n = 0; n < ${calls}; n++) await tav.invoke('echo', n) })()`),
  async () => {
    for (let n = 0; n < calls; n++) await page.send('Runtime.evaluate', { expression: `${n}` })
  },
)
// Both medians cover 200 calls, hence the division.
report('A request of the page and its answer', requests / calls, bareCalls / calls, 2)
await Promise.all([application, browser].map(stop))
await rm(folder, { recursive: true, force: true, maxRetries: 5 })
