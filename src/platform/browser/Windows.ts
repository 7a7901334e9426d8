/*
 * Keeps the open windows in two groups, the application's own and those of dialogs, and hands news
 * from the browser process to the window it concerns. Both kinds are made in `#add` and leave
 * their group through their `closed` notice, whoever caused it.
 */
import type { DesktopWindows, WindowOptions } from '../Desktop.ts'
import type { BrowserProcess } from './BrowserProcess.ts'
import type { WindowSize } from './launchBrowser.ts'
import { blankPage, PageFiles } from './PageFiles.ts'
import { type PageOptions, PageWindow, type WindowNeeds } from './PageWindow.ts'

export class Windows implements DesktopWindows {
  #browser: BrowserProcess
  #needs: WindowNeeds
  #open: PageWindow[] = []
  /** Windows of dialogs, which are none of the application's. */
  readonly dialogs: PageWindow[] = []
  #lastId = 0

  constructor(browser: BrowserProcess, needs: WindowNeeds) {
    this.#browser = browser
    this.#needs = needs
    browser.on('pageClosed', (targetId) => this.#find(targetId)?.ended())
    browser.on('pageCrashed', (targetId, details) => this.#find(targetId)?.pageEnded(details))
    browser.on('ended', (isCrash) => {
      // Goes through a copy, because `ended` emits `closed` and that takes the window out of its
      // group; in the group itself, the loop would skip the next one.
      for (const window of [...this.#open, ...this.dialogs]) window.ended(isCrash)
    })
  }

  create(options: WindowOptions) {
    return this.#add(this.#open, { ...options, source: new PageFiles(options.pageFolder) })
  }

  all() {
    return [...this.#open]
  }

  focused() {
    return this.#open.find((window) => window.isFocused()) ?? null
  }

  /** A window with a living page that the user can see. */
  forDialog() {
    const usable = this.#open.filter(
      (window) => window.link.isConnected && window.isVisible() && !window.isMinimized(),
    )
    // Without a focused one, the window opened first is taken, and with none usable the result is
    // undefined.
    return usable.find((window) => window.isFocused()) ?? usable[0]
  }

  async openForDialog({ width, height }: WindowSize) {
    const size = { width, height, minimumWidth: width, minimumHeight: height }
    const window = await this.#add(this.dialogs, { ...size, source: blankPage })
    await window.frame.center(this.#open[0]?.frame)
    window.show()
    return window
  }

  async #add(group: PageWindow[], options: PageOptions) {
    const opened = await this.#browser.openPage(options)
    const window = new PageWindow(++this.#lastId, opened, options, this.#needs)
    group.push(window)
    // Must be in place before `open`, so that the `destroy` after a failure also empties the group
    // and closes the page.
    window.on('closed', () => {
      group.splice(group.indexOf(window), 1)
      this.#browser.closePage(opened.targetId)
    })
    try {
      await window.open()
    } catch (error) {
      window.destroy()
      throw error
    }
    return window
  }

  #find(targetId: string) {
    return [...this.#open, ...this.dialogs].find((window) => window.targetId === targetId)
  }
}
