import { Message, type MessageBus, type Variant } from '@jellybrick/dbus-next'
import { Notices } from '../../../shared/Notices.ts'
import type { DesktopTray, TrayIcon } from '../../Desktop.ts'
import { callService, joinSessionBus, listenOnBus } from '../joinSessionBus.ts'
import { readPixmap, TrayItem } from './TrayItem.ts'
import { TrayMenu } from './TrayMenu.ts'

/** Keeps the list of tray icons for the panels of the desktop. */
export const trayWatcher = 'org.kde.StatusNotifierWatcher'
const watcherPath = '/StatusNotifierWatcher'
// Where the desktop looks for the icon of whoever registers under a name.
const itemPath = '/StatusNotifierItem'
const menuPath = '/StatusNotifierItem/Menu'

export const createLinuxTrayIcon: DesktopTray['create'] = async ({ icon, tooltip, open }) => {
  const pixmap = await readPixmap(icon).catch(() => null)
  if (!pixmap) return null
  const item = new TrayItem({ title: tooltip, icon: pixmap, menuPath, open })
  return joinSessionBus((bus) => showIcon(bus, item))
}

async function showIcon(bus: MessageBus, item: TrayItem): Promise<TrayIcon> {
  await listenOnBus(bus, `member='NameOwnerChanged',arg0='${trayWatcher}'`)
  if (!(await hasVisibleTray(bus))) throw new Error('No panel shows tray icons.')

  const lost = new Notices<{ lost: () => void }>()
  bus.on('message', ({ member, body }) => {
    if (member === 'NameOwnerChanged' && body[0] === trayWatcher && body[2] === '')
      lost.emit('lost')
  })
  const menu = new TrayMenu()
  bus.export(itemPath, item)
  bus.export(menuPath, menu)
  await callService(bus, trayWatcher, 'RegisterStatusNotifierItem', 's', [bus.name], watcherPath)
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
      destination: trayWatcher,
      path: watcherPath,
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [trayWatcher, 'IsStatusNotifierHostRegistered'],
    }),
  )
  return (reply?.body[0] as Variant | undefined)?.value === true
}
