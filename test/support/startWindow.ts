import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import type {} from '../../src/bridge/bridge.ts'
import { findBrowser } from '../../src/platform/browser/findBrowser.ts'
import type {
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../src/shared/contract/ChannelContract.ts'
import type { AnswerTable } from './AnswerTable.ts'
import { buildAnsweredApplication, buildTrialApplication } from './buildApplication.ts'
import { type ChosenAgents, prepareStart } from './prepareStart.ts'

export interface WindowOptions {
  /** Answers the page before the services do. */
  table?: AnswerTable
  /** With the key store that `npm run trial` has. */
  isTrial?: boolean
  agents?: ChosenAgents
  /** The desktop's message bus, with the key store that conversations need. */
  bus?: string
  /** The folder with the programs that write speech down. Brings a microphone that hears a tone. */
  transcription?: string
}

/** In milliseconds. A busy machine may be ten times as slow as usual. */
const patience = 120_000

/** Starts the application as `npm start` does, but without a screen, and answers its window's page. */
export async function startWindow(home: string, options: WindowOptions = {}) {
  const { table, isTrial, agents, bus, transcription } = options
  const { program, remove } = table
    ? await buildAnsweredApplication()
    : isTrial
      ? await buildTrialApplication()
      : buildForUse()
  const userData = join(home, 'data')
  const portFile = join(userData, 'browser/DevToolsActivePort')
  // An earlier start's browser has left its own.
  rmSync(portFile, { force: true })
  const environment = {
    ...prepareStart(userData, { home, agents }),
    DBUS_SESSION_BUS_ADDRESS: bus ?? 'unix:path=/there/is/no/desktop',
    TAVRIN_BROWSER: writeBrowser(home, transcription && '--use-fake-device-for-media-stream'),
    TAVRIN_TRIAL_KEY: isTrial ? 'yes' : undefined,
    TAVRIN_TRANSCRIPTION: transcription ?? join(home, 'no-programs'),
  }
  const switches = ['--headless', `--user-data-dir=${userData}`]
  const startedAt = performance.now()
  const child = spawn(process.execPath, [program, ...switches], {
    env: environment,
    stdio: ['inherit', 'inherit', 'inherit', ...(table ? ['ipc' as const] : [])],
    serialization: 'advanced',
  })
  table?.connect(child)
  const ended = once(child, 'exit').then(remove)
  // Whoever fails before quitting leaves nothing behind.
  process.once('exit', () => child.kill('SIGKILL'))

  const port = await until(() => readFileSync(portFile, 'utf8').split('\n')[0])
  const address = `http://127.0.0.1:${port}`
  const connection = await chromium.connectOverCDP(address, { timeout: patience })
  const page = await until(() =>
    connection
      .contexts()
      .flatMap((context) => context.pages())
      .find((found) => found.url().startsWith('https:')),
  )
  page.setDefaultTimeout(patience)
  await page.waitForFunction(() => 'tav' in window)
  return {
    page,
    startedAt,
    /** Asks the main process as the page does. */
    invoke: <C extends RequestChannel>(channel: C, request: RequestInput<C>) =>
      page.evaluate(
        (call) => window.tav.invoke(call.channel as C, call.request as RequestInput<C>),
        { channel, request } as { channel: string; request: unknown },
      ) as Promise<ResponseOf<C>>,
    /** Playwright's own way waits for a question that the application never lets through. */
    async reload() {
      await page.evaluate(() => {
        document.title = 'Old page'
        location.reload()
      })
      // Until then, a press would still reach the old page.
      await page.waitForFunction(() => document.title !== 'Old page' && 'tav' in window)
    },
    async quit() {
      await connection.close()
      child.kill('SIGTERM')
      await ended
    },
  }
}

function buildForUse() {
  execFileSync(process.execPath, ['scripts/build.js'])
  return { program: 'scripts/start.js', remove() {} }
}

/** The application speaks to its browser through a pipe; this one also lets the test in. */
function writeBrowser(home: string, option = '') {
  const script = join(home, 'browser.sh')
  writeFileSync(
    script,
    `#!/bin/sh\nexec '${findBrowser()}' --remote-debugging-port=0 ${option} "$@"\n`,
  )
  chmodSync(script, 0o755)
  return script
}

async function until<T>(look: () => T | undefined) {
  for (let waited = 0; waited < patience; waited += 20) {
    try {
      const found = look()
      if (found) return found
    } catch {}
    await wait(20)
  }
  throw new Error('The window did not open.')
}
