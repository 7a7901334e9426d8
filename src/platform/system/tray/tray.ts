import type { DesktopTray } from '../../Desktop.ts'

/** Only Linux has a tray so far. */
export const tray: DesktopTray = {
  async create(options) {
    if (process.platform !== 'linux') return null
    // Loaded late: a start without a tray need not wait for the message bus's library.
    const { createLinuxTrayIcon } = await import('./createLinuxTrayIcon.ts')
    return createLinuxTrayIcon(options)
  },
  onAppeared(listener) {
    if (process.platform !== 'linux') return () => {}
    const watching = import('./watchLinuxTray.ts').then(({ watchLinuxTray }) =>
      watchLinuxTray(listener),
    )
    return () => watching.then((stop) => stop())
  },
}
