import { type ChildProcess, spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import type { Readable, Writable } from 'node:stream'
import { BrowserPipe, type ProtocolSession } from './BrowserPipe.ts'
import { browserSwitches } from './browserSwitches.ts'
import { findBrowser } from './findBrowser.ts'

export interface BrowserProcessOptions {
  /** The browser's own folder, kept between starts. */
  profileFolder: string
  /** The browser's program file; without it, the one that is installed. */
  executable?: string
  headless: boolean
  /** What the first window shows before its page. */
  title: string
  backgroundColor: string
}

export interface OpenedPage {
  targetId: string
  session: ProtocolSession
}

/** The running browser and its pages. */
export class BrowserProcess {
  #options: BrowserProcessOptions
  #child: ChildProcess | undefined
  #pipe!: BrowserPipe
  #opened: OpenedPage[] = []
  #waiting: ((page: OpenedPage) => void)[] = []
  #lostListeners = new Set<() => void>()

  constructor(options: BrowserProcessOptions) {
    this.#options = options
  }

  get pipe() {
    return this.#pipe
  }

  async start() {
    const executable = this.#options.executable ?? (await findBrowser())
    if (!executable) throw new Error('No Chromium, Chrome, Edge or Brave browser is installed.')
    await mkdir(this.#options.profileFolder, { recursive: true })

    const child = spawn(executable, ['--remote-debugging-pipe', ...this.#windowSwitches()], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    })
    this.#child = child
    const [, , , out, input] = child.stdio
    this.#pipe = new BrowserPipe(input as Readable, out as Writable)
    child.once('exit', () => {
      this.#child = undefined
      for (const listener of this.#lostListeners) listener()
    })

    const started = Promise.race([
      this.#pipe.send('Browser.getVersion'),
      new Promise<never>((_, reject) => {
        child.once('error', reject)
        child.once('exit', (code) => reject(new Error(`The browser ended with code ${code}.`)))
      }),
    ])
    this.#pipe.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const page = { targetId: targetInfo.targetId, session: this.#pipe.session(sessionId) }
      const waiting = this.#waiting.shift()
      if (waiting) waiting(page)
      else this.#opened.push(page)
    })
    await Promise.all([
      started,
      this.#pipe.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ])
  }

  /** A page in a window of its own, which has nothing to show yet. */
  openPage(): Promise<OpenedPage> {
    const opened = this.#opened.shift()
    if (opened) return Promise.resolve(opened)
    return new Promise((resolve) => this.#waiting.push(resolve))
  }

  /** Ends the browser, the hard way if it takes long. */
  async stop() {
    const child = this.#child
    if (!child) return
    this.#lostListeners.clear()
    const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()))
    this.#pipe.send('Browser.close').catch(() => {})
    const timer = setTimeout(() => child.kill('SIGKILL'), 3000)
    await ended
    clearTimeout(timer)
  }

  /** The browser has ended without being asked. */
  onLost(listener: () => void) {
    this.#lostListeners.add(listener)
    return () => this.#lostListeners.delete(listener)
  }

  #windowSwitches() {
    const { title, backgroundColor } = this.#options
    const blank = `<title>${title}</title><body style="background:${backgroundColor}">`
    return [
      ...browserSwitches(this.#options),
      `--app=data:text/html,${encodeURIComponent(blank)}`,
      '--window-size=1440,920',
    ]
  }
}
