import { answerRequests } from './answerRequests.ts'
import type { BrowserProcess } from './BrowserProcess.ts'
import { blankPage, type PageSource } from './PageFiles.ts'
import { PageLink } from './PageLink.ts'
import type { Session } from './Session.ts'

interface HiddenPageNeeds {
  browser: BrowserProcess
  session: Session
  pageScript: string
}

/** A page without a window, for work that needs a browser. It opens when it is first wanted. */
export class HiddenPage {
  #needs: HiddenPageNeeds
  #opened: Promise<PageLink> | undefined
  #lent = new Map<string, Buffer>()
  #lastLent = 0

  constructor(needs: HiddenPageNeeds) {
    this.#needs = needs
    needs.browser.on('ended', () => {
      this.#opened = undefined
    })
  }

  async link() {
    const link = await this.#opened?.catch(() => undefined)
    // The page may have died of what it had to decode.
    if (link?.isConnected) return link
    this.#opened = this.#open()
    return this.#opened
  }

  /** Lets the page load data from an address while `use` runs. */
  async lend<T>(data: Buffer, use: (address: string) => Promise<T>) {
    const path = `/${++this.#lastLent}`
    this.#lent.set(path, data)
    return use(path).finally(() => this.#lent.delete(path))
  }

  #source: PageSource = {
    ...blankPage,
    answer: async (url, isDocument) => {
      const body = this.#lent.get(new URL(url).pathname)
      return body ? { status: 200, headers: {}, body } : blankPage.answer(url, isDocument)
    },
  }

  async #open() {
    const { browser, session, pageScript } = this.#needs
    const opened = await browser.openHiddenPage()
    const page = opened.session
    let connected = () => {}
    const ready = new Promise<void>((resolve) => {
      connected = resolve
    })
    const link = new PageLink(opened, {
      pageScript,
      connected: () => connected(),
      notice: () => {},
      allowMedia: async () => {},
      answer: async (_, id) => ['failure', id, 'Nothing is answered here.'],
    })
    answerRequests(opened, { source: this.#source, session, navigating: () => true })
    page.on('Inspector.targetCrashed', () => {
      link.disconnect()
      page.send('Page.close').catch(() => {})
    })
    await Promise.all([
      page.send('Page.enable'),
      page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      link.install(),
    ])
    await page.send('Page.navigate', { url: blankPage.start('') })
    await ready
    return link
  }
}
