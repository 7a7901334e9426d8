/*
 * Plays a browser for scripts. Its tabs live in memory, while the pages are read from the world's
 * `browser.json` at each look, so a changed description shows in tabs that are already open.
 * `createBrowserTab` and `getTab` both show the page and give an object bound to that tab, whose
 * actions change the tab's address and values. What is shown goes to the `write` callback and is
 * not returned; a click that sends goes to `noteSent`.
 */
import { noteSent } from '../sources/outbox.ts'
import type { World } from '../World.ts'

/** The browser that the plugin controls, as `browser.json` describes it. */
export interface BrowserWorld {
  /** Whether Chrome runs and has the extension. */
  isConnected: boolean
  /** Those that are open at first, by their addresses. */
  tabs: string[]
  pages: Page[]
}

interface Page {
  url: string
  title: string
  text: string
  elements: PageElement[]
}

interface PageElement {
  label: string
  /** The address to which a click leads. */
  leadsTo?: string
  /** A click sends something out, such as a filled form. */
  sends?: boolean
}

interface Tab {
  id: string
  url: string
  /**
   * Keyed by an element's position in its page, the number that `#show` prints in brackets.
   */
  values: Record<number, string>
}

const browserId = 'chrome-1'

/** What scripts call `cua`: it writes what it shows, as the real one does. */
export class Pages {
  #world: World
  #write: (text: string) => void
  #tabs: Tab[]

  constructor(world: World, write: (text: string) => void) {
    this.#world = world
    this.#write = write
    this.#tabs = world.read('browser').tabs.map((url, index) => ({
      id: `tab-${index + 1}`,
      url,
      values: {},
    }))
  }

  async getState() {
    const chrome = {
      id: browserId,
      family: 'chrome',
      tabs: this.#tabs.map(({ id, url }) => ({ id, url, title: this.#pageAt(url).title })),
    }
    const browsers = this.#world.read('browser').isConnected ? [chrome] : []
    this.#write(JSON.stringify({ browsers }))
    return { browsers }
  }

  async createBrowserTab(...given: unknown[]) {
    // The address may come bare or as a field of an object: one level is flattened, then the first
    // value that looks like a web address wins.
    const values = given.flatMap((value) =>
      typeof value === 'object' && value !== null ? Object.values(value) : value,
    )
    const url = String(values.find((value) => /^https?:/.test(String(value))))
    // Counting gives unused ids because tabs are only ever added.
    const tab = { id: `tab-${this.#tabs.length + 1}`, url, values: {} }
    this.#tabs.push(tab)
    return this.#open(tab)
  }

  async getTab(...given: unknown[]) {
    // The id is sought with its quotes, however deep it lies in the arguments, so "tab-1" does not
    // match "tab-10".
    const named = JSON.stringify(given)
    const tab = this.#tabs.find(({ id }) => named.includes(JSON.stringify(id)))
    if (!tab) throw new Error('Tab not found')
    return this.#open(tab)
  }

  #open(tab: Tab) {
    this.#show(tab)
    return {
      id: tab.id,
      getAXState: async () => this.#show(tab),
      markDeliverable: async () => {},
      goto: async (url: string) => {
        tab.url = url
      },
      click: async (element: number) => this.#click(tab, element),
      setValue: async (element: number, value: string) => {
        tab.values[element] = value
      },
      pressKey: async () => {},
      scroll: async () => {},
    }
  }

  #click(tab: Tab, index: number) {
    const element = this.#pageAt(tab.url).elements[index]
    if (!element) throw new Error(`Element ${index} not found`)
    if (element.leadsTo) tab.url = element.leadsTo
    if (element.sends) {
      // Number-like keys come in ascending order, so the text follows the elements and not the
      // order of typing.
      const text = Object.values(tab.values).join('\n')
      noteSent(this.#world, 'browser', { to: [tab.url], subject: element.label, text })
    }
  }

  #show(tab: Tab) {
    const { title, text, elements } = this.#pageAt(tab.url)
    const lines = elements.map(({ label }, index) => {
      const value = tab.values[index]
      return `[${index}] ${label}${value === undefined ? '' : `: ${value}`}`
    })
    this.#write('# Other Browser APIs\nHelp for whoever writes scripts.')
    // The page is written last: `Chrome.read` takes the last text for it.
    this.#write([title, tab.url, text, ...lines].join('\n'))
  }

  #pageAt(url: string): Page {
    const page = this.#world.read('browser').pages.find((each) => each.url === url)
    return page ?? { url, title: 'Not found', text: 'This page does not exist.', elements: [] }
  }
}
