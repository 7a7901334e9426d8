import { type ChildProcess, spawn } from 'node:child_process'
import { accessSync, constants, mkdirSync } from 'node:fs'
import type { Readable, Writable } from 'node:stream'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { Notices } from '../../shared/Notices.ts'
import type { ProcessGone } from '../Desktop.ts'
import { BrowserGoneError, BrowserPipe, type ProtocolSession } from './BrowserPipe.ts'
import { firstAddress } from './browserSwitches.ts'
import { browserVariable, findBrowser } from './findBrowser.ts'
import {
  type LaunchedBrowser,
  launchBrowser,
  type WindowSize,
  windowSwitches,
} from './launchBrowser.ts'
import { setPermissions } from './setPermissions.ts'
import type { Theme } from './Theme.ts'

interface BrowserProcessOptions {
  /** The browser's own folder, kept between starts. */
  profileFolder: () => string
  /** The browser's program file; without it, the one that is installed. */
  executable?: string
  headless: boolean
  /** One that was started before this code was read. */
  launched?: LaunchedBrowser
  /** What a window shows before its page. */
  title: string
  backgroundColor: string
  theme: Pick<Theme, 'darkMedia'>
}

/** Ends of a browser that has handed its window to the one with the profile, or found it busy. */
const profileTaken: (number | null)[] = [0, 21]

const longestRefusalMs = 30_000

export interface OpenedPage {
  targetId: string
  session: ProtocolSession
}

interface BrowserNotices {
  pageClosed: (targetId: string) => void
  pageCrashed: (targetId: string, details: ProcessGone) => void
  ended: (isCrash: boolean) => void
}

/**
 * The browser and its pages. Chromium ends with its last window, so the next one starts it again.
 */
export class BrowserProcess extends Notices<BrowserNotices> {
  #options: BrowserProcessOptions
  #executable = ''
  #environment = process.env
  #child: ChildProcess | undefined
  #running: Promise<BrowserPipe> | undefined
  #stopped: Promise<unknown> | undefined
  /** Of every page that is in a window. */
  #targetIds = new Set<string>()
  /** The window that came with the start, until somebody wants it. */
  #first: Promise<OpenedPage> | undefined
  #wanted: ((page: OpenedPage) => void)[] = []

  constructor(options: BrowserProcessOptions) {
    super()
    this.#options = options
  }

  async start() {
    this.#running ??= this.#launch()
    await this.#running.catch((error) => {
      this.#running = undefined
      if (!error.syscall?.startsWith('spawn')) throw error
      const reason = `${this.#executable} can't be run (${error.code})`
      const help = `${browserVariable} can name another browser.`
      throw new ProductError('unsupported', `${reason}. ${help}`, {}, { cause: error })
    })
  }

  /** A window with a page that has nothing to show yet. */
  async openPage(size: WindowSize): Promise<OpenedPage> {
    const pipe = await this.#runningPipe()
    const first = this.#first
    this.#first = undefined
    if (first) return first
    const opened = this.#nextPage()
    if (this.#options.headless) {
      const window = { url: firstAddress, newWindow: true, ...size }
      await pipe.send('Target.createTarget', window)
      return opened
    }
    // A second start hands its window to the browser that has the profile, and ends.
    const switches = windowSwitches(this.#launchOptions, size)
    const options = { stdio: 'ignore', env: this.#environment } as const
    const messenger = spawn(this.#executable, switches, options)
    const lost = new Promise<never>((_, reject) => {
      messenger.once('error', reject)
      this.#child?.once('exit', () => {
        // It must not become a browser of its own.
        messenger.kill()
        reject(new Error('The browser ended before its window was open.'))
      })
    })
    return Promise.race([opened, lost])
  }

  closePage(targetId: string) {
    if (!this.#targetIds.delete(targetId)) return
    if (this.#targetIds.size === 0) this.stop()
    else this.#send('Target.closeTarget', { targetId })
  }

  /** A page that is in no window. */
  async openHiddenPage(browserContextId?: string): Promise<OpenedPage> {
    const pipe = await this.#runningPipe()
    const page = { url: 'about:blank', hidden: true, browserContextId }
    const { targetId } = await pipe.send('Target.createTarget', page)
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
    return { targetId, session: pipe.session(sessionId) }
  }

  /** A hidden page that shares nothing with the others. What it has stored goes with it. */
  async openPrivatePage() {
    const pipe = await this.#runningPipe()
    const { browserContextId } = await pipe.send('Target.createBrowserContext')
    const close = () => pipe.send('Target.disposeBrowserContext', { browserContextId })
    try {
      await Promise.all([
        pipe.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
        // Whatever is not granted is refused.
        pipe.send('Browser.grantPermissions', { permissions: [], browserContextId }),
      ])
      return { ...(await this.openHiddenPage(browserContextId)), close }
    } catch (error) {
      await close().catch(() => {})
      throw error
    }
  }

  /** Ends the browser, the hard way if it takes long. */
  async stop() {
    const child = this.#child
    if (child) {
      this.#stopped = new Promise((resolve) => child.once('exit', resolve))
      this.#send('Browser.close', undefined)
      this.#forget()
      const timer = setTimeout(() => child.kill('SIGKILL'), 3000)
      child.once('exit', () => clearTimeout(timer))
    }
    await this.#stopped
  }

  async #runningPipe() {
    await this.start()
    return this.#running!
  }

  async #launch() {
    // The profile is free only when its last browser has ended.
    if (this.#stopped) await this.#stopped
    // From here to its start without a wait: whatever else the application does then goes on beside.
    this.#executable = this.#options.executable ?? findBrowser() ?? ''
    if (!this.#executable) {
      const help = `on Debian: sudo apt-get install chromium; ${browserVariable} can name another place`
      throw new ProductError(
        'unsupported',
        `Tavrin needs Chromium, Chrome, Edge or Brave (${help}).`,
      )
    }
    claimProfileFolder(this.#options.profileFolder())
    this.#environment = process.env
    let refusedAt: number | undefined
    for (;;) {
      const environment = this.#environment
      const { child, ended } = this.#options.launched ?? launchBrowser(this.#launchOptions)
      this.#options.launched = undefined
      // One that hangs doesn't notice that the application has ended, and would keep the profile.
      const kill = () => child.kill('SIGKILL')
      process.once('exit', kill)
      const help = setTimeout(() => this.#helpPastDesktop(child), 3000)
      const connected = this.#connect(child).catch((error) => {
        if (error instanceof BrowserGoneError) return ended
        throw error
      })
      const outcome = await Promise.race([connected, ended]).finally(() => {
        clearTimeout(help)
        process.off('exit', kill)
      })
      if (outcome instanceof BrowserPipe) return outcome
      if (this.#environment !== environment) continue
      // The browser of an application that was killed may hold the profile for a moment yet. On a busy
      // computer it may take long to say even that, so only the time from then on counts.
      refusedAt ??= Date.now()
      if (!profileTaken.includes(outcome) || Date.now() - refusedAt > longestRefusalMs) {
        // It has said why, but only to a terminal.
        const help = `Run ${this.#executable} in a terminal to see why.`
        throw new ProductError('unsupported', `The browser ended with code ${outcome}. ${help}`)
      }
    }
  }

  /** The browser would wait without end for a desktop that hangs, so it starts anew without one. */
  async #helpPastDesktop(child: ChildProcess) {
    if (process.platform !== 'linux' || this.#environment !== process.env) return
    const { isBusSilent } = await import('../system/joinSessionBus.ts')
    if (!(await isBusSilent()) || this.#child === child) return
    this.#environment = { ...process.env, DBUS_SESSION_BUS_ADDRESS: 'disabled:' }
    child.kill('SIGKILL')
  }

  async #connect(child: ChildProcess) {
    const [, , , out, input] = child.stdio
    const pipe = new BrowserPipe(input as Readable, out as Writable)
    this.#wanted = []
    this.#followPages(pipe)
    this.#first = this.#nextPage()
    await Promise.all([
      pipe.send('Target.setDiscoverTargets', { discover: true }),
      pipe.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      pipe.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      this.#first,
    ])
    // Long in force when the page has loaded, and slower than the first window.
    setPermissions(pipe, []).catch(() => {})
    this.#child = child
    child.once('exit', (code) => {
      if (this.#child === child) this.#forget(code !== 0)
    })
    return pipe
  }

  #followPages(pipe: BrowserPipe) {
    pipe.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type } }) => {
      // A hidden page is none of these.
      if (type !== 'page') return
      const wanted = this.#wanted.shift()
      if (wanted) {
        this.#targetIds.add(targetId)
        const session = pipe.session(sessionId)
        this.#showGround(session).then(
          () => wanted({ targetId, session }),
          // The browser has ended meanwhile.
          () => {},
        )
      } else {
        // The page or the user opened a browser window past the layer.
        this.#send('Target.closeTarget', { targetId })
      }
    })
    pipe.on('Target.targetDestroyed', ({ targetId }) => {
      this.emit('pageClosed', targetId)
      this.closePage(targetId)
    })
    pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      const reason = status === 'crashed' || status === 'killed' ? status : 'unknown'
      this.emit('pageCrashed', targetId, { reason, exitCode: errorCode })
    })
  }

  /**
   * Lets a new window show its title and colour until there is more. A data address would do without
   * an answer, but the window would for a moment be named by all of it.
   */
  async #showGround(session: ProtocolSession) {
    const { title, backgroundColor, theme } = this.#options
    const ground = `<style media="${theme.darkMedia}">body{background:${backgroundColor}}</style>`
    const body = Buffer.from(`<title>${title}</title>${ground}`)
    const remove = session.on('Fetch.requestPaused', ({ requestId }) => {
      const answer = { requestId, responseCode: 200, body }
      // A request that the browser has given up takes no answer.
      session.send('Fetch.fulfillRequest', answer).catch(() => {})
    })
    await Promise.all([
      session.send('Fetch.enable', { patterns: [{ urlPattern: firstAddress }] }),
      session.send('Runtime.runIfWaitingForDebugger'),
      // The window that comes with the start has asked already, when nobody could answer yet. By itself
      // it would try again only after a second.
      session.send('Page.navigate', { url: firstAddress }),
    ])
    remove()
  }

  #nextPage() {
    return new Promise<OpenedPage>((resolve) => this.#wanted.push(resolve))
  }

  /** For what needs no answer, and no longer matters if the browser has ended. */
  #send(...[method, parameters]: Parameters<BrowserPipe['send']>) {
    this.#running?.then((pipe) => pipe.send(method, parameters)).catch(() => {})
  }

  #forget(isCrash = false) {
    this.#child = undefined
    this.#running = undefined
    this.#first = undefined
    this.#wanted = []
    this.#targetIds.clear()
    this.emit('ended', isCrash)
  }

  get #launchOptions() {
    const { headless, profileFolder } = this.#options
    return {
      executable: this.#executable,
      environment: this.#environment,
      profileFolder: profileFolder(),
      headless,
    }
  }
}

/** The browser itself would only say, after a long wait, that somebody else uses its profile. */
function claimProfileFolder(folder: string) {
  try {
    mkdirSync(folder, { recursive: true })
    accessSync(folder, constants.W_OK)
  } catch (cause) {
    const message = `Tavrin may not write to the folder “${folder}”. Check who owns it, and whether its disk is full.`
    throw new ProductError('runtime-unavailable', message, {}, { cause })
  }
}
