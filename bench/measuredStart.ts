import { startApplication } from '../src/main/start/startApplication.ts'
import { createDesktop } from '../src/platform/createDesktop.ts'

// The application itself, telling when its page has loaded.
const desktop = createDesktop()
const { create } = desktop.windows
desktop.windows.create = async (options) => {
  const window = await create(options)
  window.on('loaded', () => process.send?.(['loaded']))
  return window
}
startApplication(desktop)
