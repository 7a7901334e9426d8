/*
 * Plays the desktop's side of the tray icon protocol on a D-Bus connection, so that a test can see
 * and use an icon as a panel would. An icon registers by calling `RegisterStatusNotifierItem`,
 * which fills `items`; reading, pressing and activating then go through `#call` to the first
 * entry. So an icon must have registered before a test does any of these.
 */
import { Message, type MessageBus, Variant } from '@jellybrick/dbus-next'
import { DBusInterface } from '../../src/platform/system/tray/DBusInterface.ts'

const name = 'org.kde.StatusNotifierWatcher'

/** The part of a desktop panel that shows tray icons. */
export class TrayWatcher extends DBusInterface {
  IsStatusNotifierHostRegistered = true
  items: string[] = []
  #bus: MessageBus

  constructor(bus: MessageBus) {
    super(name)
    this.#bus = bus
    bus.export('/StatusNotifierWatcher', this)
  }

  async start() {
    await this.#bus.requestName(name)
  }

  async stop() {
    await this.#bus.releaseName(name)
  }

  RegisterStatusNotifierItem(item: string) {
    this.items.push(item)
  }

  /** What the panel reads of the first icon. */
  async readItem(property: string) {
    const path = '/StatusNotifierItem'
    const values = ['org.kde.StatusNotifierItem', property]
    const [value] = await this.#call(path, 'org.freedesktop.DBus.Properties.Get', 'ss', values)
    return (value as Variant).value
  }

  async readMenu() {
    const path = String(await this.readItem('Menu'))
    // Starts at the root, item 0, with no limit of depth (-1), and an empty list of names asks for
    // all properties.
    const [, layout] = await this.#call(path, 'com.canonical.dbusmenu.GetLayout', 'iias', [
      0,
      -1,
      [],
    ])
    // A layout is an id, properties and children; only the root's direct children are read here,
    // not submenus.
    const [, , items] = layout as [number, unknown, Variant<[number, Record<string, Variant>]>[]]
    // An item without a label, such as a separator, is shown by its type instead.
    return items.map(({ value: [id, { label, type }] }) => ({
      id,
      text: label?.value ?? type?.value,
    }))
  }

  async press(id: number) {
    const path = String(await this.readItem('Menu'))
    const event = [id, 'clicked', new Variant('i', 0), 0]
    await this.#call(path, 'com.canonical.dbusmenu.Event', 'isvu', event)
  }

  async activate() {
    await this.#call('/StatusNotifierItem', 'org.kde.StatusNotifierItem.Activate', 'ii', [0, 0])
  }

  /**
   * Splits `method` at its last dot: `org.kde.StatusNotifierItem.Activate` gives the interface
   * `org.kde.StatusNotifierItem` and the member `Activate`.
   */
  async #call(path: string, method: string, signature: string, body: unknown[]) {
    const reply = await this.#bus.call(
      new Message({
        destination: this.items[0],
        path,
        interface: method.slice(0, method.lastIndexOf('.')),
        member: method.slice(method.lastIndexOf('.') + 1),
        signature,
        body,
      }),
    )
    return reply!.body
  }
}

TrayWatcher.configureMembers({
  properties: { IsStatusNotifierHostRegistered: { signature: 'b', access: 'read' } },
  methods: { RegisterStatusNotifierItem: { inSignature: 's' } },
})
