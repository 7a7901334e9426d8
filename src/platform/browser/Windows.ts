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
  }

  async create(options: WindowOptions) {
    const page = await this.#browser.openPage()
    const window = new PageWindow(++this.#lastId, page, options.pageFolder, this.#needs)
    this.#open.push(window)
    await window.open(options)
    return window
  }

  all() {
    return [...this.#open]
  }

  focused() {
    return this.#open.find((window) => window.isFocused()) ?? null
  }
}
