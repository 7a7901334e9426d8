import type { DesktopWindows, WindowOptions } from '../Desktop.ts'
import type { BrowserProcess } from './BrowserProcess.ts'
import { PageWindow, type WindowNeeds } from './PageWindow.ts'

export class Windows implements DesktopWindows {
  #browser: BrowserProcess
  #needs: WindowNeeds
  #open: PageWindow[] = []
  #lastId = 0

  constructor(browser: BrowserProcess, needs: WindowNeeds) {
    this.#browser = browser
    this.#needs = needs
    browser.on('pageClosed', (targetId) => this.#find(targetId)?.ended())
    browser.on('pageCrashed', (targetId, details) => this.#find(targetId)?.pageEnded(details))
    browser.on('lost', () => {
      for (const window of this.all()) window.ended()
    })
  }

  async create(options: WindowOptions) {
    const opened = await this.#browser.openPage()
    const window = new PageWindow(++this.#lastId, opened, options, this.#needs)
    this.#open.push(window)
    window.on('closed', () => {
      this.#open = this.#open.filter((other) => other !== window)
    })
    await window.open(options.bridge)
    return window
  }

  all() {
    return [...this.#open]
  }

  focused() {
    return this.#open.find((window) => window.isFocused()) ?? null
  }

  #find(targetId: string) {
    return this.#open.find((window) => window.targetId === targetId)
  }
}
