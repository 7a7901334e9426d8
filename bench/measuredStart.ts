import { startApplication } from '../src/main/start/startApplication.ts'
import type { PageWindow } from '../src/platform/browser/PageWindow.ts'
import { createDesktop } from '../src/platform/createDesktop.ts'
import { trialEncryption } from '../test/support/trialEncryption.ts'

// The application itself, telling when its page has loaded and when it shows what is awaited: the
// day, or the overview of the documents, with which it then begins.
const beginsWithMemory = process.env.MEASURED_START === 'documents'
const desktop = createDesktop()
const { create } = desktop.windows
desktop.windows.create = async (options) => {
  const window = await create(options)
  const { page } = window as PageWindow
  if (beginsWithMemory) {
    const source = `history.replaceState(null, '', '/memory/overview')`
    await page.send('Page.addScriptToEvaluateOnNewDocument', { source })
  }
  window.on('loaded', () => {
    process.send?.(['loaded'])
    const shown = page.send('Runtime.evaluate', {
      expression: `(${beginsWithMemory ? documentsShown : dayShown})()`,
      awaitPromise: true,
    })
    shown.then(
      () => process.send?.([beginsWithMemory ? 'documents' : 'day']),
      // Whoever only waits for the page ends the application before.
      () => {},
    )
  })
  return window
}
const encryption = trialEncryption(desktop.application.folders.userData)
startApplication({ ...desktop, encryption })

// These run in the page, and look at every frame.

async function documentsShown() {
  while (!document.querySelector('main [data-zero="false"]')) {
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
}

/** With all that its panels have to say. */
async function dayShown() {
  const isWhole = () => {
    const panels = [...document.querySelectorAll('[data-panel]')]
    return panels.length > 0 && !panels.some((panel) => /ing .*…|ing…/.test(panel.textContent))
  }
  while (!isWhole()) await new Promise((resolve) => requestAnimationFrame(resolve))
}
