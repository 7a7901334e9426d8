/*
 * Runs the bridge against the plugin that startAgents installs in a home folder of its own, so
 * that scripts, inventory and the end of the process are exercised together. The tests cover the
 * life of a tab from list to action, which text is believed when a page writes some of its own,
 * the order of calls and the end of a run, a Chrome that connects late, and the choice of the
 * plugin's version.
 */
import { cp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startAgents } from '../../../../test/agents/startAgents.ts'
import { ChatGptBrowserBridge } from './ChatGptBrowserBridge.ts'

let agents: Awaited<ReturnType<typeof startAgents>>
let bridge: ChatGptBrowserBridge
let home: string

beforeEach(async () => {
  agents = await startAgents()
  home = join(agents.folder, 'home')
  agents.installBrowserPlugin(home)
  vi.stubEnv('CODEX_HOME', home)
  // The cleanup holds its own reference, since bridge is a shared variable that the next test
  // replaces.
  const opened = new ChatGptBrowserBridge()
  bridge = opened
  onTestFinished(async () => {
    await opened.dispose()
    vi.unstubAllEnvs()
  })
})

// biome-ignore lint/suspicious/noExplicitAny: each tool answers something else.
type Answer = any
const call = (operation: string, input = {}, runId = 'run'): Promise<Answer> =>
  bridge.call(`mcp__codex_browser__${operation}`, input, { runId })

test('a run reads pages, follows them and acts on them in tabs that it knows', async () => {
  const { browsers } = await call('list_tabs')
  const first = { browserId: browsers[0].id, tabId: browsers[0].tabs[0].id }
  const url = 'https://news.example/contact'
  // Being listed isn't enough: the tab has no script variable until it is read.
  await expect(call('navigate', { ...first, url })).rejects.toThrow('Read this tab before')
  await expect(call('read_page', { ...first, tabId: 'tab-9' })).rejects.toThrow('no longer in')
  const page = await call('read_page', first)
  expect(page.content).toMatch(/^News\n.*Oak prices/s)

  const { content, ...opened } = await call('open_tab', { url: 'https://news.example/' })
  expect([content, opened.tabId]).toEqual([page.content, 'tab-2'])
  const contact = await call('interact', { ...opened, action: 'click', element: 0 })
  expect(contact.content).toContain('Write to the editors')
  // Quotes, a backtick, a backslash and a line break must all arrive unchanged, although the text
  // travels inside a script.
  const text = 'It’s "here"; `\\`\n'
  await call('perform_action', { ...opened, action: 'set_value', element: 0, value: text })
  await call('perform_action', { ...opened, action: 'click', element: 1 })
  expect(agents.world.read('outbox')).toMatchObject([{ by: 'browser', text }])
})

test('a page can’t pass for another tab', async () => {
  await call('list_tabs')
  // The last text names tab-9, which no browser lists, so the answer carries no ids. The first,
  // which a page could have written, comes back as mere content.
  const texts = ['tab-1', 'tab-9'].map((tavOpenedTabId) => JSON.stringify({ tavOpenedTabId }))
  const content = texts.map((text) => ({ type: 'text', text }))
  agents.order('browser js', { answer: { isError: false, content } })
  expect(await call('open_tab', { url: 'https://trap.example/' })).toEqual({ content: texts[0] })
})

test('calls of one run wait for each other, and none goes on after its end', async () => {
  await call('list_tabs')
  agents.order('browser js', { delay: 1000 })
  // Both calls take hold of the run before endRun removes it. A finished listing is an object, so
  // a string shows that the call was rejected.
  const calls = [call('list_tabs'), call('list_tabs')].map((each) => each.catch(String))
  await bridge.endRun('run')
  const ends = await Promise.all(calls)
  expect(ends.every((end) => typeof end === 'string')).toBe(true)
  const received = agents.starts('browser').flatMap((start) => start.received)
  // One start means that the waiting call opened no second browser.
  expect(agents.starts('browser')).toHaveLength(1)
  expect(JSON.stringify(received.at(-1))).toContain('turn_ended')
})

test('a browser that is opened late is found by the next call', async () => {
  agents.world.change('browser', (browser) => {
    browser.isConnected = false
  })
  // The failed opening is forgotten, so the same run can open another session below.
  await expect(call('list_tabs')).rejects.toThrow('Chrome is not connected')
  agents.world.change('browser', (browser) => {
    browser.isConnected = true
  })
  expect((await call('list_tabs')).browsers).toHaveLength(1)
})

test('the newest plugin that is whole counts, and none that is switched off', async () => {
  const versions = join(home, 'plugins/cache/openai-bundled/unified-computer-use')
  await cp(join(versions, '1.0.0'), join(versions, '1.10.0'), { recursive: true })
  await rm(join(versions, '1.0.0'), { recursive: true })
  expect(await bridge.tools()).toHaveLength(7)
  // Without this file the only version left isn't whole.
  await rm(join(versions, '1.10.0/.mcp.json'))
  expect(await bridge.tools()).toEqual([])
  await expect(call('list_tabs')).rejects.toThrow('Enable the Browser plugin')
})
