import { join } from 'node:path'
import { startApplication } from '../../src/main/start/startApplication.ts'
import { createDesktop } from '../../src/platform/createDesktop.ts'
import { WindowGoneError } from '../../src/platform/WindowGoneError.ts'

// The whole application. A test asks through its window's page, or gives an order beside it.
const desktop = createDesktop()
const { channels, windows } = desktop

const orders = {
  isVisible: () => windows.all()[0]?.isVisible() ?? false,
  closeWindow: () => windows.all()[0]!.close(),
}
export type Order = keyof typeof orders

channels.handle('test.answer', (_, answer) => process.send!(answer))
process.on('message', (message: { id: number; order?: Order }) => {
  const { id, order } = message
  if (order) return process.send!({ id, value: orders[order]() })
  try {
    windows.all()[0]!.send('test.invoke', message)
  } catch (error) {
    if (!(error instanceof WindowGoneError)) throw error
    process.send!({ id, failure: error.message })
  }
})

// Nobody is there to choose a file, so it lies ready.
desktop.dialogs.open = async ({ filters }) => [
  join(process.env.TAVRIN_TEST!, `chosen.${filters![0]!.extensions[0]}`),
]

startApplication(desktop)
