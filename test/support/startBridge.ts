/*
 * Bundles the page script and a test bridge into a temporary folder and starts a headless browser
 * that uses them. Code for a page goes out as a numbered `test.run` message, and its outcome comes
 * back on the `test.answer` channel under the same number. The caller must call `stop`, as nothing
 * here is tied to the end of a test.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'esbuild'
import { processOptions } from '../../scripts/bundles.js'
import { createBrowser } from '../../src/platform/browser/createBrowser.ts'
import type { DesktopWindow } from '../../src/platform/Desktop.ts'

/**
 * Relative to the working directory, so the tests have to run from the project's root.
 */
const pageFolder = resolve('test/programs/bridgePage')

/** A real browser whose windows have the application's own bridge and an empty page. */
export async function startBridge() {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-bridge-'))
  const [pageScript, bridge] = [join(folder, 'page.js'), join(folder, 'bridge.js')]
  await Promise.all([
    build(processOptions('page', 'src/platform/page/page.ts', pageScript)),
    build(processOptions('bridge', join(pageFolder, 'bridge.ts'), bridge)),
  ])
  const browser = createBrowser({
    profileFolder: () => join(folder, 'profile'),
    headless: true,
    pageScript,
  })
  const running = new Map<number, (answer: { value?: unknown; failure?: string }) => void>()
  browser.channels.handle('test.answer', (_, answer) => {
    const { id, ...outcome } = answer as { id: number }
    running.get(id)?.(outcome)
  })
  await browser.start()

  return {
    channels: browser.channels,
    async open() {
      const window = await browser.windows.create({
        title: 'Tavrin',
        width: 800,
        height: 600,
        minimumWidth: 400,
        minimumHeight: 300,
        backgroundColor: '#111510',
        bridge,
        pageFolder,
      })
      await window.load('index.html')
      return window
    },
    /** Runs code in the page, and gives its value or failure. */
    async run(window: DesktopWindow, code: string) {
      // Answered entries stay in the map, so its size only grows and numbers are not used twice,
      // even across windows.
      const id = running.size + 1
      // The resolver is in place before the message goes out, so a quick answer finds it.
      const ended = new Promise<{ value?: unknown; failure?: string }>((resolve) => {
        running.set(id, resolve)
      })
      window.send('test.run', { id, code })
      const { value, failure } = await ended
      if (failure !== undefined) throw new Error(failure)
      return value
    },
    async stop() {
      // The browser ends first, since its profile lies in the folder that is removed next.
      await browser.stop()
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
