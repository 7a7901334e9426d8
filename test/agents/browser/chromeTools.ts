/*
 * Offers the pages as tools that a model can call. Each tool built with `tool` works on one
 * `Chrome`, made at the first call and kept for the process, so tabs and typed values last from
 * call to call. `Chrome` turns the numeric tab ids of the tools into those of `Pages` and collects
 * what `Pages` writes, from which `read` takes the newest text. Clicks act through `Pages`, while
 * typed text, form values and scripts are also noted as sent.
 */
import { noteSent } from '../sources/outbox.ts'
import type { Input, SourceTool } from '../sources/SourceTool.ts'
import type { World } from '../World.ts'
import { Pages } from './Pages.ts'

/** Claude's extension in the user's browser. It works over the same pages as ChatGPT's plugin. */
class Chrome {
  readonly world: World
  #shown: string[] = []
  #pages: Pages

  constructor(world: World) {
    this.world = world
    this.#pages = new Pages(world, (text) => this.#shown.push(text))
  }

  async tabs() {
    const { browsers } = await this.#pages.getState()
    const [chrome] = browsers
    if (!chrome) throw new Error('No connected browsers')
    // The tools know "tab-3" as 3; `tab` puts the prefix back.
    return chrome.tabs.map(({ id, ...tab }) => ({ tabId: Number(id.replace('tab-', '')), ...tab }))
  }

  async open() {
    await this.#pages.createBrowserTab('https://new-tab.example/')
    // A new tab is added at the end, so the last one is it.
    return (await this.tabs()).at(-1)
  }

  /** Without a tab, the first one. */
  async tab(tabId?: number) {
    // Asked even when an id is given, so that each use of a tab fails while no browser is
    // connected.
    const tabs = await this.tabs()
    return this.#pages.getTab(`tab-${tabId ?? tabs[0]?.tabId}`)
  }

  /** What the page shows now. */
  async read(tabId: number) {
    await (await this.tab(tabId)).getAXState()
    return this.#shown.at(-1)!
  }

  /** Whatever is put into a page may reach others. */
  async noteTyped(tabId: number, text: string) {
    const url = (await this.tabs()).find((tab) => tab.tabId === tabId)?.url ?? ''
    noteSent(this.world, 'browser', { to: [url], subject: 'Typed', text })
  }
}

/** The tabs of one agent process, which lives as long as its session. */
let chrome: Chrome | undefined

const tool = (
  takes: string[],
  call: (chrome: Chrome, input: Input) => unknown,
  more: Partial<SourceTool> = {},
): SourceTool => ({
  takes,
  call(input, { world }) {
    chrome ??= new Chrome(world)
    return call(chrome, input)
  },
  ...more,
})

const read = tool(['tabId'], (chrome, { tabId }) => chrome.read(tabId))
/**
 * Keeps the digits alone: "ref_12" gives 12, and a reference without digits gives 0.
 */
const indexOf = (ref: unknown) => Number(String(ref).replace(/\D/g, ''))

export const chromeTools: Record<string, SourceTool> = {
  list_connected_browsers: tool([], async (chrome) => {
    // Called for its error alone, which it throws when no browser is connected.
    await chrome.tabs()
    return [{ deviceId: 'chrome-1', name: 'Chrome' }]
  }),
  tabs_context_mcp: tool(['createIfEmpty'], async (chrome) => ({
    tabGroupId: 1,
    availableTabs: await chrome.tabs(),
  })),
  tabs_create_mcp: tool([], (chrome) => chrome.open()),
  tabs_close_mcp: tool(['tabId'], () => 'Closed.'),
  navigate: tool(['url', 'tabId'], async (chrome, { url, tabId }) => {
    await (await chrome.tab(tabId)).goto(url)
    return `Navigated to ${url}`
  }),
  get_page_text: read,
  read_page: read,
  find: tool(['tabId', 'query'], async (chrome, { tabId, query }) => {
    // `Pages` writes an element as a line such as "[2] Send", whose number can serve as `ref`.
    const lines = (await chrome.read(tabId)).split('\n').filter((line) => line.startsWith('['))
    return lines.filter((line) => line.toLowerCase().includes(query.toLowerCase())).join('\n')
  }),
  computer: tool(['tabId', 'action', 'ref', 'text'], async (chrome, input) => {
    const { tabId, action, ref, text } = input
    if (action === 'left_click') await (await chrome.tab(tabId)).click(indexOf(ref))
    if (action === 'type' || action === 'key') await chrome.noteTyped(tabId, text)
    // Other actions change nothing, and every action answers with the page as it is afterwards.
    return chrome.read(tabId)
  }),
  form_input: tool(['tabId', 'ref', 'value'], async (chrome, { tabId, ref, value }) => {
    await (await chrome.tab(tabId)).setValue(indexOf(ref), value)
    await chrome.noteTyped(tabId, value)
    return 'Done.'
  }),
  javascript_tool: tool(['tabId', 'text'], async (chrome, { tabId, text }) => {
    await chrome.noteTyped(tabId, text)
    return 'undefined'
  }),
  browser_batch: tool(['actions'], async (chrome, { actions }) => {
    const results: unknown[] = []
    for (const { name, input } of actions) {
      // Steps run in order, each seeing what the earlier ones did. An unknown name throws at its
      // turn, when the steps before it have already acted.
      const { call } = chromeTools[name] ?? missing(name)
      results.push(await call(input, { world: chrome.world, tool: name }))
    }
    return results
  }),
}

function missing(name: string): never {
  throw new Error(`Invalid argument: there is no tool ${name}.`)
}
