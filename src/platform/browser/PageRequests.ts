/*
 * Stands between one page and the network: once `start` has run, the page's requests pause until
 * they are answered here. Addresses under `pageOrigin` are served from `PageFiles`, with 404 where
 * nothing is found, and others go on to the browser. The session's headers are read for each
 * answer, so a change holds from the next request on.
 */
import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from './BrowserPipe.ts'
import { pageOrigin } from './browserSwitches.ts'
import type { PageFiles } from './PageFiles.ts'
import type { Session } from './Session.ts'

/** Answers everything that a page loads. */
export class PageRequests {
  #page: ProtocolSession
  #files: PageFiles
  #session: Session

  constructor(page: ProtocolSession, files: PageFiles, session: Session) {
    this.#page = page
    this.#files = files
    this.#session = session
    page.on('Fetch.requestPaused', (request) => {
      // A page that has just gone takes no answer any more.
      this.#answer(request).catch(() => {})
    })
  }

  start() {
    return this.#page.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  }

  async #answer({ requestId, request, resourceType }: Protocol.Fetch.RequestPausedEvent) {
    // The slash ends the host name, so a longer host that merely begins with the same text goes to
    // the browser.
    if (!request.url.startsWith(`${pageOrigin}/`)) {
      return this.#page.send('Fetch.continueRequest', { requestId })
    }
    const found = await this.#files.read(request.url, resourceType === 'Document')
    return this.#page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: found ? 200 : 404,
      responseHeaders: headerList({
        'Content-Type': found?.mediaType ?? 'text/plain',
        ...this.#session.responseHeaders,
      }),
      body: found?.body.toString('base64') ?? '',
    })
  }
}

function headerList(headers: Record<string, string>) {
  return Object.entries(headers).map(([name, value]) => ({ name, value }))
}
