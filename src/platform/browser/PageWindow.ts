import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import type { DesktopWindow, Refusable, WindowNotices, WindowOptions } from '../Desktop.ts'
import { Notices } from '../Notices.ts'
import type { FromPage, ToPage } from '../page/connectToDesktop.ts'
import { exposeInPage } from '../page/exposeInPage.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import type { OpenedPage } from './BrowserProcess.ts'
import { pageOrigin } from './browserSwitches.ts'
import type { Channels } from './Channels.ts'
import { PageFiles } from './PageFiles.ts'
import { PageRequests } from './PageRequests.ts'
import type { Session } from './Session.ts'

const world = 'desktop'

export interface WindowNeeds {
  channels: Channels
  session: Session
  /** The layer's own script for every page. */
  pageScript: string
}

interface World {
  id: Protocol.Runtime.ExecutionContextId
  frameId: string
}

/** One window of the browser, with one page for its whole life. */
export class PageWindow extends Notices<WindowNotices> implements DesktopWindow {
  readonly id: number
  readonly targetId: string
  #page: OpenedPage['session']
  #needs: WindowNeeds
  #files: PageFiles
  #worlds = new Map<number, World>()
  #mainWorld: World | undefined
  #url = 'about:blank'
  #state = { visible: true, focused: false }
  #shown = false
  #loading = false
  #destroyed = false

  constructor(id: number, { targetId, session }: OpenedPage, folder: string, needs: WindowNeeds) {
    super()
    this.id = id
    this.targetId = targetId
    this.#page = session
    this.#needs = needs
    this.#files = new PageFiles(folder)
  }

  async open(options: WindowOptions) {
    const page = this.#page
    this.#listen()
    const requests = new PageRequests(page, this.#files, this.#needs.session)
    const addScript = (source: string, worldName?: string) =>
      page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName })
    const [own, bridge] = await Promise.all([
      readFile(this.#needs.pageScript, 'utf8'),
      readFile(options.bridge, 'utf8'),
    ])
    await Promise.all([
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      requests.start(),
      page.send('Runtime.addBinding', { name: 'sendToDesktop', executionContextName: world }),
      addScript(named(own, this.#needs.pageScript), world),
      addScript(`if (window === window.top) {${named(bridge, options.bridge)}\n}`, world),
      addScript(`(${exposeInPage})()`),
      page.send('Runtime.runIfWaitingForDebugger'),
    ])
  }

  get url() {
    return this.#files.addressOf(this.#url)
  }

  async load(file: string) {
    await this.#whenLoaded(() => this.#page.send('Page.navigate', { url: this.#files.start(file) }))
  }

  async reload() {
    await this.#whenLoaded(() => this.#page.send('Page.reload'))
  }

  show() {
    this.#shown = true
    this.emit('show')
  }

  hide() {}
  restore() {}
  focus() {
    this.#page.send('Page.bringToFront').catch(() => {})
  }

  close() {
    let refused = false
    this.emit('close', { refuse: () => (refused = true) } as Refusable)
    if (!refused) this.destroy()
  }

  destroy() {
    this.#page.send('Page.close').catch(() => {})
  }

  isVisible() {
    return this.#shown && this.#state.visible
  }

  isMinimized() {
    return !this.#state.visible
  }

  isFocused() {
    return this.#state.focused
  }

  isDestroyed() {
    return this.#destroyed
  }

  isLoading() {
    return this.#loading
  }

  send(channel: string, payload: unknown) {
    if (this.#destroyed || !this.#mainWorld) throw new WindowGoneError()
    this.#deliver(this.#mainWorld, ['event', channel, payload])
  }

  /** The browser has closed the window. */
  closed() {
    this.#destroyed = true
    this.#mainWorld = undefined
    this.emit('closed')
  }

  #listen() {
    const page = this.#page
    page.on('Runtime.executionContextCreated', ({ context }) => {
      // A page from elsewhere gets no answer, whatever it may find in its world.
      if (context.name !== world || context.origin !== pageOrigin) return
      const { frameId } = context.auxData as { frameId: string }
      const created = { id: context.id, frameId }
      this.#worlds.set(context.id, created)
      if (frameId === this.targetId) this.#mainWorld = created
    })
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#worlds.delete(executionContextId)
      if (this.#mainWorld?.id === executionContextId) this.#mainWorld = undefined
    })
    page.on('Runtime.executionContextsCleared', () => {
      this.#worlds.clear()
      this.#mainWorld = undefined
    })
    page.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      const sender = this.#worlds.get(executionContextId)
      if (sender) this.#receive(sender, JSON.parse(payload) as FromPage)
    })
    page.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.#url = frame.url
    })
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.targetId) this.#url = url
    })
    page.on('Page.loadEventFired', () => {
      // The blank page of a new window loads too.
      if (this.#url.startsWith(pageOrigin)) this.emit('loaded')
    })
  }

  async #receive(sender: World, message: FromPage) {
    if (message[0] === 'request') {
      const [, id, channel, values] = message
      const frame = { url: this.url, isMainFrame: sender.frameId === this.targetId }
      const answer = this.#needs.channels.answer({ window: this, frame }, id, channel, values)
      this.#deliver(sender, await answer)
    }
  }

  #deliver(receiver: World, message: ToPage) {
    const expression = `receiveFromDesktop(${JSON.stringify(message)})`
    this.#page
      .send('Runtime.evaluate', { expression, contextId: receiver.id, silent: true })
      // The page has moved on, and nobody waits for the message any more.
      .catch(() => {})
  }

  async #whenLoaded(navigate: () => Promise<unknown>) {
    const loaded = new Promise<void>((resolve) => {
      const remove = this.on('loaded', () => {
        remove()
        resolve()
      })
    })
    await navigate()
    await loaded
  }
}

// The name appears in the stack traces of the page's failures.
function named(source: string, file: string) {
  return `${source.replace(/\n\/\/# sourceMappingURL=.*\s*$/, '')}\n//# sourceURL=/${basename(file)}`
}
