/*
 * Sends a notification over the session bus and keeps that connection open to hear what becomes of
 * it. The subscription comes before the call, the returned id then picks out this notification's
 * signals, and its closing ends the connection.
 */
import type { DesktopNotifications } from '../../Desktop.ts'
import { callService, joinSessionBus, listenOnBus } from '../joinSessionBus.ts'

const service = 'org.freedesktop.Notifications'
/** The action of pressing the notification itself. */
const press = 'default'
const replacesNothing = 0
/** When it goes away. */
const desktopDecides = -1

export const showLinuxNotification: DesktopNotifications['show'] = async (options) => {
  const { title, body, icon, open } = options
  const isShown = await joinSessionBus(async (bus) => {
    await listenOnBus(bus, `interface='${service}'`)
    const id = await callService(bus, service, 'Notify', 'susssasa{sv}i', [
      'Tavrin',
      replacesNothing,
      icon,
      title,
      withoutMarkup(body),
      [press, 'Open'],
      {},
      desktopDecides,
    ])
    bus.on('message', ({ member, body: [shown, action] }) => {
      // The subscription names the interface but no id, so signals about other notifications
      // arrive here too.
      if (shown !== id) return
      if (member === 'ActionInvoked' && action === press) open()
      if (member === 'NotificationClosed') bus.disconnect()
    })
    return true
  })
  return isShown ?? false
}

function withoutMarkup(text: string) {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}
