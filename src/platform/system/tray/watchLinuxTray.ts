import type { DesktopTray } from '../../Desktop.ts'
import { joinSessionBus, listenOnBus } from '../joinSessionBus.ts'
import { trayWatcher } from './createLinuxTrayIcon.ts'

/** Tells whenever the desktop may have begun to show tray icons: panels often start after Tavrin. */
export const watchLinuxTray: DesktopTray['onAppeared'] = (listener) => {
  // Without a bus there is no tray to wait for.
  const joined = joinSessionBus(async (bus) => {
    bus.on('message', ({ member, body }) => {
      const hasCome = member === 'NameOwnerChanged' && body[0] === trayWatcher && body[2] !== ''
      if (hasCome || member === 'StatusNotifierHostRegistered') listener()
    })
    await listenOnBus(bus, `member='NameOwnerChanged',arg0='${trayWatcher}'`)
    await listenOnBus(bus, `interface='${trayWatcher}',member='StatusNotifierHostRegistered'`)
    // One that came before the bus knew what to tell has come all the same.
    listener()
    return bus
  })
  return () => joined.then((bus) => bus?.disconnect())
}
