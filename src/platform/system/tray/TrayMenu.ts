/*
 * Keeps a flat list of menu entries and answers the desktop's questions about it over the message
 * bus. Setting a new list raises the revision and sends a signal, after which the desktop can
 * fetch the layout under that revision. Clicks come back with an id from the layout, which leads
 * to the entry's action.
 */
import { Variant } from '@jellybrick/dbus-next'
import type { MenuEntry } from '../../Desktop.ts'
import { DBusInterface } from './DBusInterface.ts'

type Entry = Exclude<MenuEntry, { kind: 'standard' }>
type Item = [id: number, properties: Record<string, Variant>]

const root = 0

/** The icon's menu as the desktop reads and presses it; an item's id is its place, from 1. */
export class TrayMenu extends DBusInterface {
  Version = 3
  TextDirection = 'ltr'
  Status = 'normal'
  IconThemePath: string[] = []
  #entries: Entry[] = []
  #revision = 0

  constructor() {
    super('com.canonical.dbusmenu')
  }

  set(entries: Entry[]) {
    this.#entries = entries
    // Raised before the signal, which carries the new number.
    this.#revision += 1
    this.LayoutUpdated()
  }

  LayoutUpdated() {
    // The library sends what a signal's method returns. Naming the root as the changed parent
    // covers the whole menu.
    return [this.#revision, root]
  }

  GetLayout(parent: number) {
    const [id, properties] = this.#item(parent)
    const children = parent === root ? this.#items() : []
    // The last part of each layout is its list of children, empty because only the root has any.
    const layouts = children.map((item) => new Variant('(ia{sv}av)', [...item, []]))
    return [this.#revision, [id, properties, layouts]]
  }

  GetGroupProperties(ids: number[]) {
    // No ids at all means every item; the root is not among them.
    return this.#items().filter(([id]) => ids.length === 0 || ids.includes(id))
  }

  GetProperty(id: number, name: string) {
    // The bus knows no null, so a property that the item lacks is still answered with a string
    // variant.
    return this.#item(id)[1][name] ?? new Variant('s', '')
  }

  Event(id: number, event: string) {
    // Id 3 finds the entry at index 2. The root's 0 looks at -1 and finds nothing, as does an id
    // past the end of a list that has become shorter.
    const entry = this.#entries[id - 1]
    if (event === 'clicked' && entry?.kind === 'action') entry.action()
  }

  EventGroup(events: [number, string][]) {
    for (const [id, event] of events) this.Event(id, event)
    return []
  }

  AboutToShow() {
    return false
  }

  AboutToShowGroup() {
    return [[], []]
  }

  #items() {
    return this.#entries.map((_, index) => this.#item(index + 1))
  }

  #item(id: number): Item {
    const entry = this.#entries[id - 1]
    // The root has to be told apart first: it has no entry and would pass for a separator below.
    if (id === root) return [id, { 'children-display': new Variant('s', 'submenu') }]
    if (entry?.kind !== 'action') return [id, { type: new Variant('s', 'separator') }]
    // A single underscore would mark the letter after it as a key.
    return [id, { label: new Variant('s', entry.text.replaceAll('_', '__')) }]
  }
}

TrayMenu.configureMembers({
  properties: {
    Version: { signature: 'u', access: 'read' },
    TextDirection: { signature: 's', access: 'read' },
    Status: { signature: 's', access: 'read' },
    IconThemePath: { signature: 'as', access: 'read' },
  },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    GetProperty: { inSignature: 'is', outSignature: 'v' },
    Event: { inSignature: 'isvu' },
    EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
  },
  signals: {
    LayoutUpdated: { signature: 'ui' },
  },
})
