/*
 * Messages from the parent process drive the application or are passed on to its page, and what
 * the desktop layer reports goes back as arrays that begin with the event's name. The window is
 * created once the application is ready, and the service is forked after the page has loaded and
 * the window is shown.
 */
import { join } from 'node:path'
import { createDesktop } from '../../src/platform/createDesktop.ts'

// A small application on the real desktop layer. It tells the test what happens to it.
const { application, channels, services, windows } = createDesktop()
const tell = (...news: unknown[]) => process.send?.(news)
const folder = import.meta.dirname

application.setName('Tavrin Test')
if (!(await application.claimInstance())) application.exit()

let refuseNextQuit = false
// All but 'quit' and the refusal need `window`, which exists only after its creation below;
// 'loaded' tells the parent that this point has passed.
process.on('message', (message) => {
  if (message === 'refuse the next quit') refuseNextQuit = true
  else if (message === 'quit') application.quit()
  else if (message === 'hide') window.hide()
  else window.send('run', message)
})
application.on('beforeQuit', (quit) => {
  // A refusal counts for one quit: the flag is reported, then cleared, so the next attempt goes
  // through.
  if (refuseNextQuit) quit.refuse()
  tell('beforeQuit', refuseNextQuit)
  refuseNextQuit = false
})
application.on('willQuit', () => tell('willQuit'))
application.on('secondLaunch', () => {
  window.show()
  window.focus()
  tell('secondLaunch')
})
channels.handle('ran', (_, answer) => tell('ran', answer))
channels.handle('echo', (_, value) => value)

await application.whenReady()
const window = await windows.create({
  title: 'Tavrin',
  width: 1000,
  height: 700,
  minimumWidth: 600,
  minimumHeight: 400,
  backgroundColor: '#111510',
  bridge: join(folder, 'bridge.js'),
  pageFolder: join(folder, 'testPage'),
})
window.on('focus', () => tell('focus'))
await window.load('index.html')
tell('loaded')
window.show()
const service = services.fork('echo.mjs', 'Tavrin Echo')
service.post('hello')
service.on('message', () => tell('ready'))
