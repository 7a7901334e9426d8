import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { OpenedPage } from './BrowserProcess.ts'

const patienceMs = 2000

export interface FrameOptions {
  width: number
  height: number
  minimumWidth: number
  minimumHeight: number
}

/** The window's place and state on the screen. */
export class WindowFrame {
  #opened: OpenedPage
  #options: FrameOptions
  #lastStep: Promise<unknown> = Promise.resolve()

  constructor(opened: OpenedPage, options: FrameOptions) {
    this.#opened = opened
    this.#options = options
  }

  /** Gives the window its size, or what the screen has room for. */
  async arrange() {
    const { width, height } = this.#options
    const screen = await this.#readScreen()
    await this.#change((bounds) =>
      bounds.width === width && bounds.height === height ? null : { width, height },
    )
    if (width <= screen.width && height <= screen.height) return
    // The desktop draws its title bar above the window, and moves that down by so much.
    const { left, top } = screen
    await this.#change(() => ({ left, top, width: screen.width, height: screen.height }))
    const placed = await this.readBounds()
    await this.#change(() => ({
      width: Math.min(width, screen.width - 2 * (placed.left - left)),
      height: Math.min(height, screen.height - (placed.top - top) - (placed.left - left)),
    }))
  }

  minimize() {
    return this.#change(({ windowState }) =>
      windowState === 'minimized' ? null : { windowState: 'minimized' },
    )
  }

  restore() {
    return this.#change(({ windowState }) =>
      windowState === 'minimized' ? { windowState: 'normal' } : null,
    )
  }

  toggleFullScreen() {
    return this.#change(({ windowState }) => ({
      windowState: windowState === 'fullscreen' ? 'normal' : 'fullscreen',
    }))
  }

  /** In the middle of another window, or of the screen. */
  async center(other: WindowFrame | undefined) {
    const place = (await other?.readBounds()) ?? (await this.#readScreen())
    return this.#change(({ width = 0, height = 0 }) => ({
      left: Math.round(place.left + (place.width - width) / 2),
      top: Math.round(place.top + (place.height - height) / 2),
    }))
  }

  async readBounds() {
    const { bounds } = await this.#opened.session.send('Browser.getWindowForTarget')
    const { left = 0, top = 0, width = 0, height = 0 } = bounds
    return { left, top, width, height }
  }

  async #readScreen() {
    const { result } = await this.#opened.session.send('Runtime.evaluate', {
      expression:
        '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })',
      returnByValue: true,
    })
    return result.value as Awaited<ReturnType<WindowFrame['readBounds']>>
  }

  /** The page tells its new size; the browser itself knows no smallest one. */
  keepMinimum() {
    const { minimumWidth, minimumHeight } = this.#options
    return this.#change(({ width = 0, height = 0, windowState }) => {
      if (windowState !== 'normal' || (width >= minimumWidth && height >= minimumHeight))
        return null
      return { width: Math.max(width, minimumWidth), height: Math.max(height, minimumHeight) }
    })
  }

  #change(next: (bounds: Protocol.Browser.Bounds) => Protocol.Browser.Bounds | null) {
    const { session } = this.#opened
    const step = this.#lastStep.then(async () => {
      const { windowId, bounds } = await session.send('Browser.getWindowForTarget')
      const change = next(bounds)
      if (!change) return
      // Chromium takes a new size only in the normal state.
      await session.send('Browser.setWindowBounds', { windowId, bounds: change })
      if (change.windowState) await this.#whenLeft(bounds.windowState)
    })
    // One after the other, so that a quick hide and show ends as asked; a closed window is no error.
    this.#lastStep = step.catch(() => {})
    return this.#lastStep
  }

  /** The desktop follows a moment later. Until then, the next change would take the old state for the new. */
  async #whenLeft(state: Protocol.Browser.WindowState | undefined) {
    const lastLook = performance.now() + patienceMs
    while (performance.now() < lastLook) {
      const { bounds } = await this.#opened.session.send('Browser.getWindowForTarget')
      if (bounds.windowState !== state) return
      await wait(20)
    }
  }
}
