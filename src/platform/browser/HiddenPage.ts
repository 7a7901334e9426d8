/*
 * Opens a blank page on demand and hands out the link to it, again and again while the page stays
 * connected. A page that crashed, failed to open or ended with its browser is replaced at the next
 * call.
 */
import { answerRequests } from './answerRequests.ts'
import type { BrowserProcess } from './BrowserProcess.ts'
import { blankPage } from './PageFiles.ts'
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

  constructor(needs: HiddenPageNeeds) {
    this.#needs = needs
    needs.browser.on('ended', () => {
      this.#opened = undefined
    })
  }

  async link() {
    // A failed opening counts as no page, so an earlier error isn't thrown again and the opening
    // is retried.
    const link = await this.#opened?.catch(() => undefined)
    // The page may have died of what it had to decode.
    if (link?.isConnected) return link
    this.#opened = this.#open()
    return this.#opened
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
    answerRequests(opened, { source: blankPage, session, link, navigating: () => true })
    // Disconnecting fails the tasks that still wait and makes the next call open another page.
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
    // Until the layer's world exists in the page, perform would throw.
    await ready
    return link
  }
}
