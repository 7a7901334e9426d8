import { startApplication } from '../src/main/start/startApplication.ts'
import type { PageWindow } from '../src/platform/browser/PageWindow.ts'
import { createDesktop } from '../src/platform/createDesktop.ts'

// The application itself, telling when its page has loaded and when it shows the documents.
const desktop = createDesktop()
const { create } = desktop.windows
desktop.windows.create = async (options) => {
  const window = await create(options)
  window.on('loaded', () => {
    process.send?.(['loaded'])
    const shown = (window as PageWindow).page.send('Runtime.evaluate', {
      expression: `(${documentsShown})()`,
      awaitPromise: true,
    })
    shown.then(
      () => process.send?.(['documents']),
      // Whoever only waits for the page ends the application before.
      () => {},
    )
  })
  return window
}
startApplication(desktop)

/** Runs in the page, and looks at every frame. */
async function documentsShown() {
  while (!document.querySelector('main [data-zero="false"]')) {
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
}
