import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from '../src/platform/browser/findBrowser.ts'
import { findProcesses } from './support/findProcesses.ts'
import { makeHome } from './support/makeHome.ts'
import { openWindow } from './support/openWindow.ts'
import { prepareStart } from './support/prepareStart.ts'

test('the browser that was launched first shows the window, and a second start ends or waits', async () => {
  const home = await makeHome()
  const userData = join(home, 'data')
  const { page } = await openWindow(home)
  const running = browsers(userData)
  expect(running).toHaveLength(1)

  const second = start(userData)
  expect(await once(second, 'exit')).toEqual([0, null])
  expect(browsers(userData)).toEqual(running)
  expect(await page.title()).toBe('Tavrin')

  // Before it is asked to quit, it would rightly answer the next one.
  await page.context().browser()!.close()
  const applications = () => findProcesses(userData, 'start.js')
  process.kill(applications()[0]!)
  const next = start(userData)
  const nextEnded = once(next, 'exit')
  await vi.waitFor(() => expect(applications()).toEqual([next.pid]))
  await vi.waitFor(() => expect(helpers(userData)).not.toEqual([]))
  next.kill('SIGKILL')
  // Had it taken the first one for running, it would have ended by itself.
  expect(await nextEnded).toEqual([null, 'SIGKILL'])
})

test('a launched browser that ends at once is started again, and a missing one is named', async () => {
  const userData = join(await makeHome(), 'data')
  const missing = start(userData, '/there/is/no/browser')
  const [[code], told] = await Promise.all([once(missing, 'exit'), text(missing.stderr!)])
  expect(code).toBe(1)
  expect(told).toContain("Tavrin could not start: /there/is/no/browser can't be run (ENOENT).")

  // For a path below a file, the very call that starts the browser fails.
  const impossible = start(userData, `${process.execPath}/browser`)
  expect(await once(impossible, 'exit')).toEqual([1, null])

  const script = join(userData, 'browser.sh')
  // Chromium ends so when another one still holds the profile, and hung until now.
  const busyOnce = `mkdir '${userData}/busy' && sleep 11 && exit 21; exec '${findBrowser()}' "$@"`
  await writeFile(script, `#!/bin/sh\n${busyOnce}\n`, { mode: 0o755 })
  const application = start(userData, script)
  // Only the second one gets as far as to have helpers.
  await vi.waitFor(() => expect(helpers(userData)).not.toEqual([]))
  application.kill()
  expect(await once(application, 'exit')).toEqual([0, null])
})

/** Starts the application as `npm start` does. */
function start(userData: string, browser?: string): ChildProcess {
  const switches = ['--headless', `--user-data-dir=${userData}`]
  const child = spawn(process.execPath, ['scripts/start.js', ...switches], {
    env: { ...prepareStart(userData), ...(browser && { TAVRIN_BROWSER: browser }) },
    stdio: ['ignore', 'inherit', 'pipe'],
  })
  onTestFinished(() => void child.kill('SIGKILL'))
  return child
}

const helpers = (userData: string) => findProcesses(userData, '--type=')

const browsers = (userData: string) => {
  const others = helpers(userData)
  return findProcesses(userData, '--remote-debugging-pipe').filter((id) => !others.includes(id))
}
