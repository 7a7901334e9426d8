import type { ReadPage } from './readPublicPage.ts'

const mostPages = 8

/** The web pages at which the checks of one pass look. What gave nothing is looked at again. */
export class PageCache {
  #read: ReadPage
  #signal: AbortSignal
  #pages = new Map<string, Promise<string | null>>()

  constructor(read: ReadPage, signal: AbortSignal) {
    this.#read = read
    this.#signal = signal
  }

  async read(url: string) {
    this.#signal.throwIfAborted()
    const known = this.#pages.get(url)
    if (known) return known
    if (this.#pages.size >= mostPages) this.#pages.delete(this.#pages.keys().next().value!)
    const page = this.#read(url, this.#signal)
    this.#pages.set(url, page)
    const text = await page
    if (text === null && this.#pages.get(url) === page) this.#pages.delete(url)
    return text
  }
}
