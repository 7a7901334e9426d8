/*
 * Starts the browser plugin as a child process and drives Chrome by sending it short scripts over
 * JSON-RPC. Each tab that is read or opened gets a script variable of its own, and #tabs maps the
 * tab to that variable so that later scripts can name it. A session comes from open, which also
 * takes the first inventory of tabs; then perform carries out operations, and end closes it. Calls
 * aren't queued here; ordering them is left to the caller.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import * as z from 'zod'
import { asMap } from '../../../shared/asMap.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import { JsonRpcStdioClient } from '../JsonRpcStdioClient.ts'
import type { BrowserAction, BrowserOperation } from './browserOperations.ts'
import { findBrowserPlugin } from './findBrowserPlugin.ts'

const browserSchema = z.looseObject({
  id: z.string(),
  family: z.string(),
  tabs: z.array(z.looseObject({ id: z.string() })),
})
type Browser = z.infer<typeof browserSchema>

interface Tab {
  browserId: string
  tabId: string
}

/**
 * Shorter than requestLimitMs, so that a slow script has time to report its timeout before the
 * request gives up, which would end the session.
 */
const scriptLimitMs = 30_000
const requestLimitMs = 40_000
const longestPage = 80_000

/** The user's Chrome during one run. The plugin remembers the tabs in variables of its scripts. */
export class BrowserSession {
  #client: JsonRpcStdioClient
  #ids = { session_id: randomUUID(), turn_id: randomUUID() }
  #browsers: Browser[] = []
  /** The variables of the tabs that were read, by tab. */
  #tabs = new Map<string, string>()
  #count = 0

  static async open(signal: AbortSignal) {
    const plugin = await findBrowserPlugin()
    // An abort listener added after the abort isn't called, so the signal is checked first;
    // nothing is awaited between here and the listener.
    signal.throwIfAborted()
    if (!plugin) {
      throw unavailable(
        'Enable the Browser plugin in the ChatGPT desktop app and connect Chrome, then try again.',
      )
    }
    const { command, args, environment } = plugin
    const child = spawn(command, args, { env: environment, stdio: 'pipe', windowsHide: true })
    const client = new JsonRpcStdioClient(child, { jsonRpc: true })
    const close = () => client.dispose()
    signal.addEventListener('abort', close, { once: true })
    try {
      await client.request(
        'initialize',
        {
          protocolVersion: '2024-11-05',
          capabilities: {},
          clientInfo: { name: 'tavrin-browser', version: '1.0' },
        },
        15_000,
      )
      client.notify('notifications/initialized')
      const { tools } = toolListSchema.parse(await client.request('tools/list'))
      if (!['js', 'turn_ended'].every((needed) => tools.some(({ name }) => name === needed))) {
        throw new ProductError(
          'unsupported',
          'Update the ChatGPT desktop Browser plugin before using Chrome here.',
        )
      }
      const session = new BrowserSession(client)
      // Fills #browsers, which #takeTab relies on, and lets the opening fail while Chrome isn't
      // connected.
      await session.#listBrowsers()
      return session
    } catch (failure) {
      close()
      throw failure
    } finally {
      // From now on the signal no longer closes the client; whoever holds the session must call
      // end.
      signal.removeEventListener('abort', close)
    }
  }

  private constructor(client: JsonRpcStdioClient) {
    this.#client = client
  }

  onClosed(listener: () => void) {
    this.#client.on('closed', listener)
  }

  /**
   * The input must already match the operation's schema, since the casts check nothing. A listed
   * tab without a variable can only be read: that read binds it and shows the element indices that
   * later actions refer to.
   */
  async perform(operation: BrowserOperation, input: Record<string, unknown>) {
    if (operation === 'list_tabs') return { browsers: await this.#listBrowsers() }
    if (operation === 'open_tab') return this.#openTab(input.url as string)
    const tab = input as unknown as Tab
    const variable = this.#tabs.get(keyOf(tab))
    if (variable) return this.#read(scriptFor(variable, operation, input))
    if (operation === 'read_page') return this.#takeTab(tab)
    throw new ProductError(
      'validation-failed',
      'Read this tab before interacting with it. Use the latest visible element indices.',
    )
  }

  /** Closes the tabs of the run, too, as far as they aren't kept. */
  async end() {
    // Sent before the client goes, as the plugin can't hear it afterwards. Neither a failure nor
    // 1.5 seconds without an answer keeps the client open.
    const input = { hook_event_name: 'Stop', ...this.#ids }
    await this.#call('turn_ended', input, 1500).catch(() => {})
    this.#client.dispose()
  }

  async #openTab(url: string) {
    const variable = this.#nextVariable()
    // The address goes in as a JSON string, so that quotes in it can't end the literal. The script
    // writes the new tab's id after everything else.
    const texts = await this.#run(
      `const ${variable} = await cua.createBrowserTab("chrome", ${JSON.stringify(url)}, "🔎 Tavrin"); nodeRepl.write(JSON.stringify({ tavOpenedTabId: ${variable}.id }))`,
    )
    // The last text is the script's own; a page may say the same before.
    const tabId = asMap(parseJson(texts.pop() ?? ''))?.tavOpenedTabId
    const browser = (await this.#listBrowsers()).find(({ tabs }) =>
      tabs.some(({ id }) => id === tabId),
    )
    // Without a listed tab the page is still shown, but no ids are given and no variable is bound
    // to it.
    if (!browser || typeof tabId !== 'string') return pageText(texts)
    const tab = { browserId: browser.id, tabId }
    this.#tabs.set(keyOf(tab), variable)
    return { ...pageText(texts), ...tab }
  }

  async #takeTab({ browserId, tabId }: Tab) {
    const isListed = this.#browsers.some(
      ({ id, tabs }) => id === browserId && tabs.some((tab) => tab.id === tabId),
    )
    if (!isListed) {
      throw new ProductError(
        'not-found',
        'This tab is no longer in the browser inventory. List tabs again and choose the intended page.',
      )
    }
    const variable = this.#nextVariable()
    const place = [browserId, tabId].map((id) => JSON.stringify(id)).join(', ')
    const page = await this.#read(`const ${variable} = await cua.getTab(${place})`)
    // Only after the read: if the script fails, the tab stays unknown and the next read tries
    // again with a new variable.
    this.#tabs.set(keyOf({ browserId, tabId }), variable)
    return page
  }

  async #listBrowsers() {
    // The first text that parses as an inventory decides. Other browser families are dropped, and
    // if no Chrome is left, #browsers stays empty and this fails.
    for (const text of await this.#run('await cua.getState()')) {
      const { data } = browserListSchema.safeParse(parseJson(text))
      if (!data) continue
      this.#browsers = data.browsers.filter(({ family }) => family === 'chrome')
      if (this.#browsers.length > 0) return this.#browsers
      break
    }
    throw unavailable(
      'Chrome is not connected to the ChatGPT browser bridge. Open ChatGPT and Chrome, check the Browser extension connection, then try again.',
    )
  }

  async #read(code: string) {
    return pageText(await this.#run(code))
  }

  /** Answers the texts that the script has written. */
  async #run(code: string) {
    const input = { code, title: 'Tavrin browser', timeout_ms: scriptLimitMs }
    const answer = await this.#call('js', input, requestLimitMs).catch((failure) => {
      // Nobody knows what the script still does.
      this.#client.dispose()
      throw failure
    })
    const { isError, content } = scriptResultSchema.parse(answer)
    // A script that reports an error leaves the client open, unlike a request that fails. Parts
    // without text are left out.
    if (!isError) return content.flatMap(({ text }) => text ?? [])
    throw unavailable(
      'Chrome could not complete this operation. Check the ChatGPT browser extension for a permission request or interruption, then inspect the page before retrying.',
    )
  }

  #call(name: string, input: object, limitMs: number) {
    const _meta = { 'x-codex-turn-metadata': this.#ids }
    return this.#client.request('tools/call', { name, arguments: input, _meta }, limitMs)
  }

  /**
   * Counts up and never reuses a name, since a const can't be declared twice: tavTab1, then
   * tavTab2, even if the first script failed.
   */
  #nextVariable() {
    this.#count += 1
    return `tavTab${this.#count}`
  }
}

const toolListSchema = z.object({ tools: z.array(z.looseObject({ name: z.string() })) })
const browserListSchema = z.object({ browsers: z.array(browserSchema) })
const scriptResultSchema = z.object({
  isError: z.boolean().nullish(),
  content: z.array(z.looseObject({ text: z.string().optional() })),
})

/**
 * Each script but that of keep_tab ends with getAXState, so that the answer shows the page after
 * the action. A click on element 3 of tavTab1 becomes: await tavTab1.click(3); await
 * tavTab1.getAXState()
 */
function scriptFor(tab: string, operation: BrowserOperation, input: Record<string, unknown>) {
  if (operation === 'keep_tab') {
    return `await ${tab}.markDeliverable(); nodeRepl.write("Tab kept open.")`
  }
  const step =
    operation === 'navigate'
      ? `await ${tab}.goto(${JSON.stringify(input.url)}); `
      : operation === 'read_page'
        ? ''
        : `await ${tab}.${actionCall(input as BrowserAction)}; `
  return `${step}await ${tab}.getAXState()`
}

function actionCall(action: BrowserAction) {
  switch (action.action) {
    case 'click':
      return `click(${action.element})`
    case 'set_value':
      return `setValue(${action.element}, ${JSON.stringify(action.value)})`
    case 'press_key':
      return `pressKey(${JSON.stringify(action.key)})`
    case 'scroll':
      return `scroll(${action.element}, ${JSON.stringify(action.direction)}, ${action.pages})`
  }
}

/** Without what the plugin tells those who write scripts. */
function pageText(texts: string[]) {
  const shown = texts.filter((text) => !/^(# Other Browser APIs|## Computer Use)/.test(text))
  return { content: shown.join('\n').slice(0, longestPage) }
}

/**
 * JSON keeps the two ids apart whatever they contain: "a,b" with "c" and "a" with "b,c" give
 * different keys.
 */
function keyOf({ browserId, tabId }: Tab) {
  return JSON.stringify([browserId, tabId])
}

function unavailable(message: string) {
  return new ProductError('runtime-unavailable', message)
}
