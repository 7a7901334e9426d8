import type { EventEmitter } from 'node:events'
import { Message, type MessageBus, sessionBus, type Variant } from '@jellybrick/dbus-next'
import { Notices } from '../../../shared/Notices.ts'
import type { DesktopTray, TrayIcon } from '../../Desktop.ts'
import { readPixmap, TrayItem } from './TrayItem.ts'
import { TrayMenu } from './TrayMenu.ts'

const watcher = 'org.kde.StatusNotifierWatcher'
const watcherPath = '/StatusNotifierWatcher'
// Where the desktop looks for the icon of whoever registers under a name.
const itemPath = '/StatusNotifierItem'
const menuPath = '/StatusNotifierItem/Menu'
const patience = 2000

export const createLinuxTrayIcon: DesktopTray['create'] = async ({ icon, tooltip, open }) => {
  const pixmap = await readPixmap(icon).catch(() => null)
  if (!pixmap) return null
  const bus = sessionBus()
  // A bus that cannot be reached is told by this event alone: no call would ever be answered.
  const failed = new Promise<never>((_, reject) => {
    ;(bus as EventEmitter).on('error', reject)
    // The application waits for its tray, and must start beside a panel that hangs.
    setTimeout(reject, patience, new Error('The desktop does not answer.')).unref()
  })
  const item = new TrayItem({ title: tooltip, icon: pixmap, menuPath, open })
  return Promise.race([showIcon(bus, item), failed]).catch(() => {
    bus.disconnect()
    return null
  })
}

async function showIcon(bus: MessageBus, item: TrayItem): Promise<TrayIcon> {
  const rule = `type='signal',member='NameOwnerChanged',arg0='${watcher}'`
  await call(bus, 'org.freedesktop.DBus', '/org/freedesktop/DBus', 'AddMatch', rule)
  if (!(await hasVisibleTray(bus))) throw new Error('No panel shows tray icons.')

  const lost = new Notices<{ lost: () => void }>()
  bus.on('message', ({ member, body }) => {
    if (member === 'NameOwnerChanged' && body[0] === watcher && body[2] === '') lost.emit('lost')
  })
  const menu = new TrayMenu()
  bus.export(itemPath, item)
  bus.export(menuPath, menu)
  await call(bus, watcher, watcherPath, 'RegisterStatusNotifierItem', bus.name!)
  return {
    setMenu: (entries) => menu.set(entries),
    onLost: (listener) => lost.on('lost', listener),
    // The desktop takes the icon away when its owner leaves the bus.
    remove: () => bus.disconnect(),
  }
}

// The watcher can run without a panel; a window hidden then could not be brought back.
async function hasVisibleTray(bus: MessageBus) {
  const reply = await bus.call(
    new Message({
      destination: watcher,
      path: watcherPath,
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [watcher, 'IsStatusNotifierHostRegistered'],
    }),
  )
  return (reply?.body[0] as Variant | undefined)?.value === true
}

function call(bus: MessageBus, destination: string, path: string, member: string, value: string) {
  const message = { destination, path, interface: destination, member, signature: 's' }
  return bus.call(new Message({ ...message, body: [value] }))
}
