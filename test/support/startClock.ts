import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'

interface ClockState {
  /** How far it is ahead of the real clock. */
  aheadMs: number
  timezone: string
}

/**
 * The clock of a computer, which the test moves as nights and flights do. Whatever is started with
 * `environment` reads it, and so does a page that it is shown to. Timers keep the real pace.
 */
export async function startClock(folder: string, time: Date, timezone: string) {
  const [file, program] = [join(folder, 'clock.json'), join(folder, 'clock.cjs')]
  const faces: ((state: ClockState) => Promise<unknown>)[] = []
  let state: ClockState
  const set = async (time: Date, timezone = state.timezone) => {
    state = { aheadMs: time.getTime() - Date.now(), timezone }
    // In one step, for many programs read it at any moment.
    writeFileSync(`${file}.new`, JSON.stringify(state))
    renameSync(`${file}.new`, file)
    await Promise.all(faces.map((show) => show(state)))
  }
  await set(time, timezone)
  writeFileSync(program, `(${moveProgram})(${JSON.stringify(file)}, ${moveDate})`)
  return {
    environment: { NODE_OPTIONS: `--require="${program}"`, TEST_CLOCK: program },
    set,
    now: () => new Date(Date.now() + state.aheadMs),
    async show(page: Page) {
      const browser = await page.context().newCDPSession(page)
      /** Now, and after each reload. */
      const run = async (script: string) => {
        await page.addInitScript(script)
        await page.evaluate(script)
      }
      const show = async ({ aheadMs, timezone }: ClockState) => {
        await run(`globalThis.aheadMs = ${aheadMs}`)
        await browser.send('Emulation.setTimezoneOverride', { timezoneId: timezone })
      }
      await show(state)
      await run(`(${moveDate})(() => globalThis.aheadMs)`)
      faces.push(show)
    },
  }
}

// These two run elsewhere, so they know nothing of this file.

function moveDate(readAheadMs: () => number) {
  const RealDate = Date
  const now = () => RealDate.now() + readAheadMs()
  globalThis.Date = new Proxy(RealDate, {
    construct: (_, values, made) =>
      Reflect.construct(RealDate, values.length ? values : [now()], made),
    get: (_, name) => (name === 'now' ? now : Reflect.get(RealDate, name)),
  })
}

function moveProgram(file: string, move: typeof moveDate) {
  const { readFileSync } = process.getBuiltinModule('node:fs')
  const { syncBuiltinESMExports } = process.getBuiltinModule('node:module')
  const os = process.getBuiltinModule('node:os')
  let state: ClockState
  let readAt = Number.NEGATIVE_INFINITY
  const read = () => {
    if (performance.now() - readAt > 20) {
      state = JSON.parse(readFileSync(file, 'utf8'))
      readAt = performance.now()
    }
    return state
  }
  move(() => read().aheadMs)
  // By it and the time, locks are known that are older than the last start of the computer.
  const { uptime } = os
  os.uptime = () => uptime() + read().aheadMs / 1000
  syncBuiltinESMExports()

  // Node.js asks the computer for its zone whenever this variable is taken away.
  const { env } = process
  env.TZ = read().timezone
  process.env = new Proxy(env, {
    get: (_, name) => (name === 'TZ' ? undefined : Reflect.get(env, name)),
    set: (_, name, value) => Reflect.set(env, name, value),
    deleteProperty: (_, name) =>
      name === 'TZ' ? Reflect.set(env, name, read().timezone) : Reflect.deleteProperty(env, name),
  })
}
