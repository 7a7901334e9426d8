/*
 * Opens an address in a private page and gives back a handle that tells the page's current
 * address, runs code in it and closes it. Listeners and settings are in place before the
 * navigation starts, so they hold from the first request on, and a failure on the way closes the
 * page before it is thrown.
 */
import type { DesktopForeignPages, ForeignPage, ForeignPageOptions } from '../Desktop.ts'
import type { BrowserProcess } from './BrowserProcess.ts'

/** Pages of strangers, for a short look at what they show. */
export class ForeignPages implements DesktopForeignPages {
  #browser: BrowserProcess

  constructor(browser: BrowserProcess) {
    this.#browser = browser
  }

  async open(address: string, options: ForeignPageOptions): Promise<ForeignPage> {
    const { width, height, userAgent, mayGoTo } = options
    const { targetId, session: page, close } = await this.#browser.openPrivatePage()
    let url = address
    let isClosed = false
    const removeListener = this.#browser.on('pageClosed', (closed) => {
      isClosed ||= closed === targetId
    })
    const closePage = async () => {
      removeListener()
      // With its page, the browser can have ended as well.
      if (!isClosed) await close().catch(() => {})
      isClosed = true
    }

    // Inner frames report here too; only the main frame, whose id is the target's, moves the
    // address.
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId) url = frame.url
    })
    page.on('Page.navigatedWithinDocument', (details) => {
      if (details.frameId === targetId) url = details.url
    })
    // A paused request waits until it is continued or failed, so both cases answer. Only a
    // document for the main frame can be refused: images and inner frames go on, as does the first
    // address, without asking mayGoTo.
    page.on('Fetch.requestPaused', ({ requestId, request, resourceType, frameId }) => {
      const isNavigation = resourceType === 'Document' && frameId === targetId
      const answer =
        isNavigation && request.url !== address && !mayGoTo(request.url)
          ? page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
          : page.send('Fetch.continueRequest', { requestId })
      // The page no longer wants it.
      answer.catch(() => {})
    })

    try {
      await Promise.all([
        page.send('Page.enable'),
        page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
        // A new window would wait for the layer, and the page for it.
        page.send('Page.addScriptToEvaluateOnNewDocument', { source: 'window.open = () => null' }),
        page.send('Emulation.setUserAgentOverride', { userAgent }),
        page.send('Emulation.setDeviceMetricsOverride', {
          width,
          height,
          deviceScaleFactor: 1,
          mobile: false,
        }),
      ])
      // A failed load comes back as errorText and doesn't reject.
      const { errorText } = await page.send('Page.navigate', { url: address })
      if (errorText) throw new Error(`The page could not be opened: ${errorText}`)
    } catch (error) {
      await closePage()
      throw error
    }
    return {
      get url() {
        return url
      },
      isClosed: () => isClosed,
      async run(code) {
        // Asked for on each run, as a navigation destroys the world of the document before. The
        // code sees the page's elements there but not its variables.
        const { executionContextId } = await page.send('Page.createIsolatedWorld', {
          frameId: targetId,
          worldName: 'reader',
        })
        const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
          expression: code,
          contextId: executionContextId,
          awaitPromise: true,
          returnByValue: true,
        })
        if (!exceptionDetails) return result.value
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      },
      close: closePage,
    }
  }
}
