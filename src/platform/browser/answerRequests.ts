/*
 * Decides for each paused request of a page whether it is refused, left to the browser or answered
 * here, and then sends that decision. `answer` only chooses; the listener below turns its result
 * into one protocol command. The order of the checks matters, since previews come before the
 * page's own addresses, and lent content before the source's files.
 */
import type { Protocol } from 'devtools-protocol'
import type { OpenedPage } from './BrowserProcess.ts'
import { pageOrigin } from './browserSwitches.ts'
import type { PageSource } from './PageFiles.ts'
import type { PageLink } from './PageLink.ts'
import { answerPreview, previewAddress, previewUses } from './previews.ts'
import type { Session } from './Session.ts'

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Buffer | null
}

interface RequestNeeds {
  source: PageSource
  session: Session
  link: PageLink
  /** Asks whether the main frame may go to an address. */
  navigating(url: string): boolean
}

/** Answers everything that a page loads; only what lies elsewhere is left to the browser. */
export function answerRequests({ targetId, session: page }: OpenedPage, needs: RequestNeeds) {
  const { source, session, link, navigating } = needs

  const answer = async ({ request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent) => {
    const preview = previewAddress(request.url)
    if (preview && !previewUses.has(resourceType)) return 'refused'
    const isDocument = resourceType === 'Document'
    // The main frame's id equals the target's, so documents in inner frames aren't asked about. In
    // `PageWindow` the question also emits notices, so it comes only after the preview check has
    // passed.
    if (isDocument && frameId === targetId && !navigating(request.url)) return 'refused'
    if (preview && session.previewHandler) {
      return answerPreview(session.previewHandler, preview, request, resourceType)
    }
    if (!request.url.startsWith(`${pageOrigin}/`)) return 'elsewhere'
    // What the link has lent goes out with no headers but the session's.
    const lent = link.lentAt(request.url)
    if (lent) return { status: 200, headers: {}, body: lent }
    return source.answer(request.url, isDocument)
  }

  page.on('Fetch.requestPaused', async (paused) => {
    const { requestId } = paused
    // A paused request waits until it is answered, so an error while choosing must end in a reply
    // too.
    try {
      const given = await answer(paused)
      if (given === 'refused') {
        await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      } else if (given === 'elsewhere') {
        await page.send('Fetch.continueRequest', { requestId })
      } else {
        // The session's headers come last and win where the spelling is the same; `content-type`
        // beside `Content-Type` would send both.
        await page.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: given.status,
          responseHeaders: Object.entries({ ...given.headers, ...session.responseHeaders }).map(
            ([name, value]) => ({ name, value }),
          ),
          body: given.body ?? undefined,
        })
      }
    } catch {
      // The page may have gone meanwhile, and then takes no answer any more.
      page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(() => {})
    }
  })
}
