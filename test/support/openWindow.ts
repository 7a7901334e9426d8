import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, vi } from 'vitest'
import type {} from '../../src/bridge/bridge.ts'
import { findBrowser } from '../../src/platform/browser/findBrowser.ts'
import type {
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../src/shared/contract/ChannelContract.ts'
import { currentPrivacyVersion, currentTermsVersion } from '../../src/shared/records/legal.ts'
import { findProcesses } from './findProcesses.ts'
import { identity } from './startWorkspaceShell.ts'

const soon = { timeout: 30_000, interval: 50 }

/** Starts the application as built for use, without a screen, and answers its window's page. */
export async function openWindow(home: string) {
  execFileSync(process.execPath, ['scripts/build.js'])
  const userData = join(home, 'data')
  const environment = {
    ...process.env,
    HOME: home,
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/there/is/no/desktop',
    TAVRIN_BROWSER: writeBrowser(home),
  }
  const options = ['--headless', `--user-data-dir=${userData}`]
  const child = spawn(process.execPath, ['dist/main.js', ...options], {
    env: environment,
    stdio: 'inherit',
  })
  const ended = once(child, 'exit')
  onTestFinished(async () => {
    spawnSync('kill', ['-KILL', ...findProcesses(userData).map(String)])
    await vi.waitFor(() => expect(findProcesses(userData)).toEqual([]), soon)
  })

  const connection = await vi.waitFor(() => {
    const [port] = readFileSync(join(userData, 'browser/DevToolsActivePort'), 'utf8').split('\n')
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  }, soon)
  const page = await vi.waitFor(() => {
    const pages = connection.contexts().flatMap((context) => context.pages())
    return pages.find((found) => !found.url().startsWith('about:')) ?? expect.fail('No page yet')
  }, soon)
  page.setDefaultTimeout(20_000)
  await page.setViewportSize({ width: 1440, height: 900 })
  return {
    page,
    /** Asks the main process as the page does. */
    invoke: <C extends RequestChannel>(channel: C, request: RequestInput<C>) =>
      page.evaluate(
        (call) => window.tav.invoke(call.channel as C, call.request as RequestInput<C>),
        { channel, request } as { channel: string; request: unknown },
      ) as Promise<ResponseOf<C>>,
    /** Playwright's own way waits for a question that the application never lets through. */
    reload: () => page.evaluate(() => location.reload()),
    async quit() {
      await connection.close()
      child.kill('SIGTERM')
      await ended
    },
  }
}

/** The window of a user who has agreed to the terms and has a new workspace. */
export async function openWorkspaceWindow(home: string) {
  const window = await openWindow(home)
  const path = join(home, 'Harbor')
  await window.invoke('legal.accept', {
    termsVersion: currentTermsVersion,
    privacyVersion: currentPrivacyVersion,
  })
  await window.invoke('workspace.create', { path, personalization: identity })
  await window.reload()
  await window.page.getByRole('link', { name: 'Memory' }).waitFor()
  return { ...window, path }
}

/** The application speaks to its browser through a pipe; this one also lets the test in. */
function writeBrowser(home: string) {
  const script = join(home, 'browser.sh')
  writeFileSync(script, `#!/bin/sh\nexec '${findBrowser()}' --remote-debugging-port=0 "$@"\n`)
  chmodSync(script, 0o755)
  return script
}
