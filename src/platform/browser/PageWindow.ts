import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { Notices } from '../../shared/Notices.ts'
import type {
  DesktopWindow,
  PermissionRequest,
  ProcessGone,
  Refusable,
  WindowNotices,
} from '../Desktop.ts'
import type { PageNotices } from '../page/pageTasks.ts'
import { WindowGoneError } from '../WindowGoneError.ts'
import type { ApplicationMenu } from './ApplicationMenu.ts'
import { answerRequests } from './answerRequests.ts'
import type { ProtocolSession } from './BrowserPipe.ts'
import type { OpenedPage } from './BrowserProcess.ts'
import { firstAddress, pageOrigin } from './browserSwitches.ts'
import type { Channels } from './Channels.ts'
import type { PageSource } from './PageFiles.ts'
import { PageLink } from './PageLink.ts'
import type { Session } from './Session.ts'
import { setPermissions } from './setPermissions.ts'
import type { Theme } from './Theme.ts'
import { type FrameOptions, WindowFrame } from './WindowFrame.ts'
import type { Zoom } from './Zoom.ts'

const longestCatchUpMs = 2000

/** Runs in the page, whose requests pass a message port on their way to the bridge. */
const afterMessages = `async () => {
  for (let turn = 0; turn < 3; turn++) {
    const { port1, port2 } = new MessageChannel()
    await new Promise((resolve) => {
      port1.onmessage = resolve
      port2.postMessage(0)
    })
    port1.close()
  }
}`

export interface WindowNeeds {
  channels: Channels
  session: Session
  menu: ApplicationMenu
  theme: Theme
  zoom: Zoom
  /** The layer's own script for every page. */
  pageScript: string
}

/** How a window is made; what the layer draws alone needs neither a bridge nor a menu. */
export interface PageOptions extends FrameOptions {
  source: PageSource
  bridge?: string
}

/** One window of the browser, with one page for its whole life. */
export class PageWindow extends Notices<WindowNotices> implements DesktopWindow {
  readonly id: number
  readonly targetId: string
  readonly link: PageLink
  readonly frame: WindowFrame
  readonly page: ProtocolSession
  #options: PageOptions
  #needs: WindowNeeds
  #url = 'about:blank'
  #visible = true
  #focused = false
  // A new window stands on the screen at once, but counts as hidden until `show`.
  #hidden = true
  #readyToShow = false
  #loading = false
  #destroyed = false
  /** A question whether the page may be left is ours, not the user's. */
  #leaving = false

  constructor(id: number, opened: OpenedPage, options: PageOptions, needs: WindowNeeds) {
    super()
    const { channels, pageScript, session } = needs
    this.id = id
    this.targetId = opened.targetId
    this.page = opened.session
    this.#options = options
    this.#needs = needs
    this.frame = new WindowFrame(opened, options)
    this.link = new PageLink(opened, {
      pageScript,
      answer: (isMainFrame, ...request) =>
        channels.answer({ window: this, frame: { url: this.url, isMainFrame } }, ...request),
      notice: (name, value) => this.#pageNotices[name](value as never),
      allowMedia: (types) => this.#allowMedia(types),
      connected: () => {
        if (options.bridge && needs.menu.drawn.length > 0) this.drawMenu()
      },
    })
    this.#followPage()
    answerRequests(opened, {
      session,
      link: this.link,
      source: options.source,
      navigating: (url) => this.#mayNavigate(url),
    })
  }

  async open() {
    await this.#whileAlive([
      this.page.send('Page.enable'),
      this.page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      this.link.install(this.#options.bridge),
      this.applyLook(),
      this.frame.arrange(),
    ])
  }

  get url() {
    return this.#options.source.addressOf(this.#url)
  }

  async load(file: string) {
    await this.#loaded(async () => {
      const { errorText } = await this.page.send('Page.navigate', {
        url: this.#options.source.start(file),
      })
      if (errorText) throw new Error(`"${file}" could not be loaded: ${errorText}`)
    })
  }

  async reload() {
    const hadFocus = this.#focused
    await this.#loaded(() =>
      this.link.isConnected
        ? // Asked by the browser, a living page would first raise its question about leaving, and
          // that brings a hidden window back.
          this.page.send('Runtime.evaluate', { expression: 'location.reload()' })
        : this.page.send('Page.reload'),
    )
    // A new page process starts without it. A window that was put away meanwhile would come back.
    if (hadFocus && this.isVisible() && !this.isMinimized()) this.focus()
  }

  show() {
    if (this.#destroyed) return
    const wasHidden = this.#hidden
    this.#hidden = false
    // The page tells late that it was hidden, so it can't be asked whether it still is.
    this.frame.restore()
    this.#visible = true
    this.focus()
    if (wasHidden) this.emit('show')
  }

  hide() {
    if (this.#destroyed || this.#hidden) return
    this.#hidden = true
    this.frame.minimize()
    this.emit('hide')
  }

  restore() {
    if (!this.#hidden) this.frame.restore()
  }

  minimize() {
    this.frame.minimize()
  }

  focus() {
    this.page.send('Page.bringToFront').catch(() => {})
  }

  close() {
    if (this.#destroyed) return true
    if (this.#isRefused('close', {})) return false
    this.destroy()
    return true
  }

  destroy() {
    this.#leaving = true
    this.ended()
  }

  isVisible() {
    return !this.#hidden && !this.#destroyed
  }

  isMinimized() {
    return !this.#hidden && !this.#visible
  }

  isFocused() {
    return this.#focused && !this.#hidden
  }

  isDestroyed() {
    return this.#destroyed
  }

  isLoading() {
    return this.#loading
  }

  send(channel: string, payload: unknown) {
    this.link.sendEvent(channel, payload)
  }

  async caughtUp() {
    if (!this.link.isConnected) return
    // It goes the way of all that the page has said before, and comes behind it.
    const answer = this.page
      .send('Runtime.evaluate', { expression: `(${afterMessages})()`, awaitPromise: true })
      .catch(() => {})
    await Promise.race([answer, wait(longestCatchUpMs, undefined, { ref: false })])
    // What has come with the answer is handed on first.
    await nextTurn()
  }

  /** Does an editing command where the keyboard is. */
  edit(command: string) {
    const event = { key: command, commands: [command] }
    this.page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event }).catch(() => {})
    this.page.send('Input.dispatchKeyEvent', { type: 'keyUp', key: command }).catch(() => {})
  }

  drawMenu() {
    // The page may go at any moment, and its successor gets the menu anew.
    this.link.perform('setMenu', this.#needs.menu.drawn).catch(() => {})
  }

  /** Draws the page in the present colours and size. */
  async applyLook() {
    const { theme, zoom } = this.#needs
    await Promise.all([theme.apply(this.page), zoom.apply(this.page)])
  }

  /** The browser has closed the window, or does so now; or it has died under it. */
  ended(isCrash = false) {
    if (this.#destroyed) return
    const isMissed = isCrash && this.isVisible()
    this.#destroyed = true
    this.#focused = false
    this.link.disconnect()
    this.emit('closed', { isMissed })
  }

  /** The process of the page has ended without the window. */
  pageEnded(details: ProcessGone) {
    this.link.disconnect()
    this.#loading = false
    this.emit('pageGone', details)
  }

  #pageNotices: { [K in keyof PageNotices]: (value: PageNotices[K]) => void } = {
    state: ({ visible, focused }) => {
      if (visible !== this.#visible) this.#visibilityChanged(visible)
      if (focused !== this.#focused) {
        this.#focused = focused
        this.emit(focused ? 'focus' : 'blur')
      }
    },
    newWindow: (url) => {
      // Nobody but this window can show what lies in it.
      if (!url.startsWith(pageOrigin)) this.emit('newWindowAsked', { url })
    },
    menuEntry: (place) => this.#needs.menu.choose(this, place),
    menuKey: (action) => this.#needs.menu.perform(this, action),
    resized: () => this.frame.keepMinimum(),
  }

  #visibilityChanged(visible: boolean) {
    this.#visible = visible
    if (!this.#hidden) {
      this.emit(visible ? 'restore' : 'minimize')
    } else if (visible && this.#readyToShow) {
      // The user has brought back the minimised window that stands for a hidden one.
      this.#hidden = false
      this.emit('show')
    }
  }

  #followPage() {
    const page = this.page
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.#url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '')
      if (frame.unreachableUrl) {
        this.emit('loadFailed', { code: -2, description: 'The page could not be loaded.' })
      }
    })
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const isMainFrame = frameId === this.targetId
      if (isMainFrame) this.#url = url
      const address = this.#options.source.addressOf(url)
      this.emit('navigating', { url: address, isMainFrame, isSamePage: true })
    })
    page.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.targetId) this.#loading = true
    })
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.targetId) this.#loading = false
    })
    page.on('Page.loadEventFired', () => {
      // The blank page of a new window loads too.
      if (this.#url.startsWith(pageOrigin) && this.#url !== firstAddress) this.#pageLoaded()
    })
    page.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
      if (type === 'beforeunload') this.#answerLeaving()
      // Without a screen nobody could answer, and the page would stand still.
      else if (!hasBrowserHandler) this.#answerDialog(false)
    })
  }

  #pageLoaded() {
    this.#loading = false
    this.#leaving = false
    // The browser asks before closing only after the user has touched the page.
    this.page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
    this.emit('loaded')
    if (this.#readyToShow) return
    this.#readyToShow = true
    // Whoever goes back from the first page would leave for the blank one before it.
    this.page.send('Page.resetNavigationHistory').catch(() => {})
    this.emit('readyToShow')
    if (this.#hidden) this.frame.minimize()
  }

  #answerLeaving() {
    const leave = this.#leaving || !this.#isRefused('close', {})
    this.#answerDialog(leave)
  }

  #answerDialog(accept: boolean) {
    this.page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
  }

  async #allowMedia(mediaTypes: PermissionRequest['mediaTypes']) {
    const request = { isMainFrame: true, url: this.url, permission: 'media', mediaTypes }
    const isAllowed =
      mediaTypes.length > 0 && this.#needs.session.allowPermission({ window: this, ...request })
    await setPermissions(this.page, isAllowed ? mediaTypes : [])
  }

  #mayNavigate(url: string) {
    // A real file is none of the page's own, though its address looks like theirs.
    if (url.startsWith('file:')) return false
    const address = this.#options.source.addressOf(url)
    if (this.#isRefused('navigationAsked', { url: address })) return false
    this.emit('navigating', { url: address, isMainFrame: true, isSamePage: false })
    return true
  }

  #isRefused(notice: 'close', details: object): boolean
  #isRefused(notice: 'navigationAsked', details: { url: string }): boolean
  #isRefused(notice: 'close' | 'navigationAsked', details: object) {
    let refused = false
    const refusable: Refusable = {
      refuse: () => {
        refused = true
      },
    }
    this.emit(notice, { ...refusable, ...details } as Refusable & { url: string })
    return refused
  }

  async #loaded(navigate: () => Promise<unknown>) {
    this.#leaving = true
    const removers: (() => void)[] = []
    const loaded = new Promise<void>((resolve, reject) => {
      removers.push(
        this.on('loaded', resolve),
        this.on('loadFailed', ({ description }) => reject(new Error(description))),
      )
    })
    try {
      await this.#whileAlive([navigate(), loaded])
    } finally {
      this.#leaving = false
      for (const remove of removers) remove()
    }
  }

  /** The browser leaves the calls of a page that dies without an answer. */
  async #whileAlive(work: Promise<unknown>[]) {
    const removers: (() => void)[] = []
    const gone = new Promise<never>((_, reject) => {
      const fail = () => reject(new WindowGoneError())
      removers.push(this.on('closed', fail), this.on('pageGone', fail))
    })
    try {
      await Promise.race([Promise.all(work), gone])
    } finally {
      for (const remove of removers) remove()
    }
  }
}
