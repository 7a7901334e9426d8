/*
 * Puts together the desktop that the rest of the program works with. The application decides when
 * to start, stop and kill, and passes this on to the browser and the services; the browser in turn
 * asks the application for its data folder and for a quit. Creating the object starts no browser
 * yet: that happens in the application's start step, after the check for a display. Signals and
 * the development command's messages are connected here too.
 */
import { realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { ProductError } from '../shared/errors/ProductError.ts'
import { createBrowser } from './browser/createBrowser.ts'
import type { Desktop } from './Desktop.ts'
import { Application } from './system/Application.ts'
import { clock } from './system/clock.ts'
import { collectAtRest } from './system/collectAtRest.ts'
import { createEncryption } from './system/encryption.ts'
import { network } from './system/network.ts'
import { notifications } from './system/notifications/notifications.ts'
import { opener } from './system/opener.ts'
import { power } from './system/power.ts'
import { processes } from './system/processes.ts'
import { Services } from './system/Services.ts'
import { tray } from './system/tray/tray.ts'

/** The desktop of this computer, for the main process's own program. */
export function createDesktop(): Desktop {
  // Resolves symbolic links, so that the services get the folder where the program really lies,
  // even when it was started through a link.
  const program = realpathSync(process.argv[1]!)
  const commandLine = process.argv.slice(2)
  const headless = commandLine.includes('--headless')
  const services = new Services(dirname(program))
  // The browser and the application need each other, so they are joined by functions that look up
  // the other at the time of the call. Calling profileFolder or quit while createBrowser still
  // runs would throw, because application has no value until the statement below.
  const browser = createBrowser({
    profileFolder: () => join(application.folders.userData, 'browser'),
    headless,
    launched: globalThis.launched?.browser,
    quit: () => application.quit(),
  })
  const application: Application = new Application({
    program,
    arguments: commandLine,
    windows: () => browser.windows.all(),
    async start() {
      requireDisplay(headless)
      await browser.start()
    },
    stop: () => browser.stop(),
    kill: () => services.killAll(),
  })
  collectAtRest()
  obeySignals(application)
  reloadWhenTold(browser.windows)

  return {
    application,
    windows: {
      // A window may be asked for at any time, but it is made after the application is ready. The
      // caller gets what watch returns, not the browser's window directly.
      create: async (options) => {
        await application.whenReady()
        return application.watch(await browser.windows.create(options))
      },
      all: () => browser.windows.all(),
      focused: () => browser.windows.focused(),
    },
    channels: browser.channels,
    session: browser.session,
    dialogs: browser.dialogs,
    opener,
    menu: browser.menu,
    tray,
    notifications,
    clipboard: browser.clipboard,
    images: browser.images,
    foreignPages: browser.foreignPages,
    activity: { ...power, state: browser.activityState },
    network,
    clock,
    theme: browser.theme,
    encryption: createEncryption(() => application.name),
    services,
    processes,
  }
}

function requireDisplay(headless: boolean) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  // On Linux, either variable is enough, and an empty one counts as unset. Other systems and
  // headless starts skip the check.
  if (headless || process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY) return
  const help = 'Start Tavrin in a desktop session, or with --headless.'
  throw new ProductError('unsupported', `There is no display. ${help}`)
}

/** The first signal quits in order; a second one does not wait any more. */
function obeySignals(application: Application) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    // The second listener is added when the first signal arrives, and counts for that same signal.
    // SIGINT followed by SIGTERM therefore asks for an orderly quit twice, while SIGINT twice
    // exits with code 1.
    process.once(signal, () => {
      process.once(signal, () => application.exit(1))
      application.quit()
    })
  }
}

/** The development command tells when it has built the page anew. */
function reloadWhenTold(windows: Pick<Desktop['windows'], 'all'>) {
  // Node provides process.send just when the process was started with a message channel, so a
  // usual start listens for nothing.
  if (!process.send) return
  process.on('message', (message) => {
    if (message === 'reload') for (const window of windows.all()) window.reload()
  })
}
