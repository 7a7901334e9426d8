/*
 * Holds the application's menus and turns them into plain data that a window can draw. A choice
 * comes back as a pair of positions, which is looked up in the same menus and either calls the
 * entry's own action or runs a standard one. Standard actions take their text, key and behaviour
 * from one table and act on the window they were chosen in, on the shared zoom or on the whole
 * application.
 */
import type { DesktopMenu, Menu, StandardMenuAction } from '../Desktop.ts'
import type { DrawnMenu } from '../page/pageTasks.ts'
import type { PageWindow } from './PageWindow.ts'
import type { Zoom } from './Zoom.ts'

interface MenuNeeds {
  zoom: Zoom
  quit(): void
  /** Windows draw the menu anew. */
  changed(): void
}

interface StandardEntry {
  text: string
  /** The key, with Control or Command where it has a letter. */
  key?: string
  /**
   * The result may be a promise or nothing, as the caller wraps it either way.
   */
  perform(window: PageWindow, needs: MenuNeeds): unknown
}

const edit = (command: string) => (window: PageWindow) => window.edit(command)

const standard: Record<StandardMenuAction, StandardEntry> = {
  quit: { text: 'Quit', key: 'Ctrl+Q', perform: (_, needs) => needs.quit() },
  close: { text: 'Close', key: 'Ctrl+W', perform: (window) => window.close() },
  minimize: { text: 'Minimize', key: 'Ctrl+M', perform: (window) => window.minimize() },
  undo: { text: 'Undo', key: 'Ctrl+Z', perform: edit('undo') },
  redo: { text: 'Redo', key: 'Ctrl+Shift+Z', perform: edit('redo') },
  cut: { text: 'Cut', key: 'Ctrl+X', perform: edit('cut') },
  copy: { text: 'Copy', key: 'Ctrl+C', perform: edit('copy') },
  paste: { text: 'Paste', key: 'Ctrl+V', perform: edit('paste') },
  selectAll: { text: 'Select All', key: 'Ctrl+A', perform: edit('selectAll') },
  reload: { text: 'Reload', key: 'Ctrl+R', perform: (window) => window.reload() },
  actualSize: { text: 'Actual Size', key: 'Ctrl+0', perform: (_, { zoom }) => zoom.change(0) },
  zoomIn: { text: 'Zoom In', key: 'Ctrl++', perform: (_, { zoom }) => zoom.change(1) },
  zoomOut: { text: 'Zoom Out', key: 'Ctrl+-', perform: (_, { zoom }) => zoom.change(-1) },
  fullScreen: {
    text: 'Full Screen',
    key: 'F11',
    perform: (window) => window.frame.toggleFullScreen(),
  },
}

/** The application menu, which every window of the application draws for itself. */
export class ApplicationMenu implements DesktopMenu {
  #needs: MenuNeeds
  #menus: Menu[] = []

  constructor(needs: MenuNeeds) {
    this.#needs = needs
  }

  set(menus: Menu[]) {
    // Stored before the notice, because windows that draw anew read these menus through `drawn`.
    this.#menus = menus
    this.#needs.changed()
  }

  get drawn(): DrawnMenu[] {
    return this.#menus.map(({ text, entries }) => ({
      text,
      entries: entries.map((entry) => {
        // A separator keeps its place as null, so an entry's position here is the one that
        // `choose` looks up.
        if (entry.kind === 'separator') return null
        if (entry.kind === 'action') return { text: entry.text }
        const { text, key } = standard[entry.action]
        // Only the first "Ctrl+" is replaced: on macOS "Ctrl+Shift+Z" becomes "⌘Shift+Z" and
        // "Ctrl++" becomes "⌘+", while "F11" stays as it is.
        return { text, keys: process.platform === 'darwin' ? key?.replace('Ctrl+', '⌘') : key }
      }),
    }))
  }

  /**
   * Positions that match no entry, and those of separators, do nothing.
   */
  choose(window: PageWindow, [menu, index]: [menu: number, entry: number]) {
    const entry = this.#menus[menu]?.entries[index]
    if (entry?.kind === 'action') entry.action()
    if (entry?.kind === 'standard') this.perform(window, entry.action)
  }

  perform(window: PageWindow, action: StandardMenuAction) {
    // The window may close before it is done.
    Promise.resolve(standard[action].perform(window, this.#needs)).catch(() => {})
  }
}
