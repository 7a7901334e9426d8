/*
 * Plays the desktop's side of notifications on a private message bus and checks what arrives there
 * and which callback a press reaches. Both sides find the bus through its address: the code under
 * test by the environment, the server by its own connection. The order matters, for the first call
 * must find no server.
 */
import { sessionBus } from '@jellybrick/dbus-next'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startSessionBus } from '../../../../test/support/startSessionBus.ts'
import { DBusInterface } from '../tray/DBusInterface.ts'
import { showLinuxNotification } from './showLinuxNotification.ts'

/** The part of a desktop that shows notifications. */
class NotificationServer extends DBusInterface {
  shown: unknown[][] = []

  constructor() {
    super('org.freedesktop.Notifications')
  }

  Notify(...notification: unknown[]) {
    // The new length serves as the notification's id, so the first is 1 and the second 2.
    return this.shown.push(notification)
  }

  /**
   * What a signal method returns is sent as the signal's arguments.
   */
  ActionInvoked(id: number, action: string) {
    return [id, action]
  }

  NotificationClosed(id: number) {
    return [id, 1]
  }
}
// Notify takes eight arguments and answers with one unsigned number, the id.
NotificationServer.configureMembers({
  methods: { Notify: { inSignature: 'susssasa{sv}i', outSignature: 'u' } },
  signals: {
    ActionInvoked: { signature: 'us' },
    NotificationClosed: { signature: 'uu' },
  },
})

test('the desktop shows a notification, and a press reaches only its own', async () => {
  const busAddress = await startSessionBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', busAddress)
  onTestFinished(() => void vi.unstubAllEnvs())
  const notify = (title: string, open: () => void) =>
    showLinuxNotification({ title, body: 'Rent < 100 & more', icon: '/icon.png', open })
  expect(await notify('Nobody there', () => {})).toBe(false)

  const bus = sessionBus({ busAddress })
  onTestFinished(() => bus.disconnect())
  const server = new NotificationServer()
  // The object is exported before the name is taken, so whoever finds the name also finds the
  // object.
  bus.export('/org/freedesktop/Notifications', server)
  await bus.requestName('org.freedesktop.Notifications')
  const [first, second] = [vi.fn(), vi.fn()]
  expect(await notify('One', first)).toBe(true)
  expect(await notify('Two', second)).toBe(true)
  // The first two arguments are skipped; icon, title and body follow them.
  const [, , icon, title, body] = server.shown[0]!
  // The body has its `<` and `&` escaped, so they are shown as plain characters.
  expect([icon, title, body]).toEqual(['/icon.png', 'One', 'Rent &lt; 100 &amp; more'])

  server.NotificationClosed(1)
  // Only id 2 is pressed, and id 1 is closed already, so the first callback must stay silent.
  server.ActionInvoked(2, 'default')
  await vi.waitFor(() => expect(second).toHaveBeenCalledOnce())
  expect(first).not.toHaveBeenCalled()
})

test('without a message bus nothing is shown', async () => {
  // Nothing listens at this path, so the connection fails, and the result must be false rather
  // than an error.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  onTestFinished(() => void vi.unstubAllEnvs())
  const notification = { title: 'One', body: '', icon: '', open() {} }
  expect(await showLinuxNotification(notification)).toBe(false)
})
