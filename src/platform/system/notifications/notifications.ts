import type { DesktopNotifications } from '../../Desktop.ts'

/** Only Linux shows them so far. */
export const notifications: DesktopNotifications = {
  async show(options) {
    if (process.platform !== 'linux') return false
    // Loaded late: a start need not wait for the message bus's library.
    const { showLinuxNotification } = await import('./showLinuxNotification.ts')
    return showLinuxNotification(options)
  },
}
