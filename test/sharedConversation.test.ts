/*
 * Reads shared conversations in a real browser from a small local site and checks the messages,
 * the refusals and the requests that reach the site. The browser and the site are started once; a
 * test sets the page that the site serves and then resolves a link to it. Resolving loads the
 * page, and extracting afterwards works from what was read. The log of requests shows what the
 * browser asked for and whether it brought a cookie.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ClaudeSharedLinkSource } from '../src/conversations/import/ClaudeSharedLinkSource.ts'
import { startTestBrowser, type TestBrowser } from '../src/platform/browser/openTestWindow.ts'

/**
 * Mixed case, so that the requests below show the ID being put into lower case.
 */
const id = 'ABCDEF01-2345-4678-9abc-def012345678'
let browser: TestBrowser
let site: Awaited<ReturnType<typeof startShareSite>>
beforeAll(async () => {
  browser = await startTestBrowser()
  site = await startShareSite()
})
// Either may be missing if the preparation failed, and the other must still be closed.
afterAll(async () => {
  site?.close()
  await browser?.close()
})

test('a shared conversation is read from its page, once that shows all of it', async () => {
  const source = new ClaudeSharedLinkSource(browser.foreignPages, site.origin)
  // Message by message, as the site does.
  site.page = `
    <script>
      const rows = ${JSON.stringify([question, answer, '<h2 data-find-omitted>Menu</h2>', empty])}
      const timer = setInterval(() => {
        const row = rows.shift()
        if (row) document.body.insertAdjacentHTML('beforeend', row)
        else clearInterval(timer)
      }, 300)
      document.cookie = 'known=yes'
    </script>`
  // The trailing slash and the query must be gone from the address that is requested.
  const link = { kind: 'shared-link', value: `${site.origin}/share/${id}/?utm=1` } as const
  const externalId = await source.resolveLocator(link)
  const { messages, candidate, ...extraction } = await source.extract(externalId)
  expect(candidate).toMatchObject({
    title: 'Plan the week',
    lastActivityAt: messages[1]!.occurredAt,
  })
  // Two of the four rows are messages. The menu heading and the reply without content account for
  // the other two counts.
  expect(extraction).toMatchObject({
    extractionStatus: 'partial',
    ignoredRecordCount: 1,
    malformedRecordCount: 1,
  })
  // The line break becomes a newline, the typed asterisks stay as they are, and 10:00 at +02:00
  // becomes 08:00 UTC.
  expect(messages).toMatchObject([
    {
      role: 'user',
      text: '**Plan** the week\nplease',
      occurredAt: '2030-05-01T08:00:00.000Z',
      contexts: [{ label: 'plan.pdf' }],
    },
    { role: 'assistant', text: answerText },
  ])

  // The same conversation has the same fingerprint, and nothing was kept of the first visit.
  expect(await source.resolveLocator(link)).toBe(externalId)
  const again = await source.extract(externalId)
  expect(again.sourceFingerprint).toBe(extraction.sourceFingerprint)
  // Two requests for two resolved links: the extractions have added none, and neither visit
  // brought a cookie.
  expect(site.requests).toEqual([
    { path: `/share/${id.toLowerCase()}`, cookie: undefined },
    { path: `/share/${id.toLowerCase()}`, cookie: undefined },
  ])
  // Resolving the same conversation twice counts it once.
  expect(await source.listContainers()).toMatchObject({ items: [{ eligibleConversationCount: 1 }] })
})

test.each([
  ['a page that says so', '<p>This conversation is not found.'],
  ['the sign-in', '<script>location.href = "/login"</script>'],
])('a conversation that is not public is told by %s', async (_, page) => {
  site.page = page
  const source = new ClaudeSharedLinkSource(browser.foreignPages, site.origin)
  await expect(resolve(source, `${site.origin}/share/${id}`)).rejects.toMatchObject({
    code: 'not-found',
    message: expect.stringContaining('is not publicly accessible'),
  })
})

test('the page leads nowhere else', async () => {
  // The log is shared by the tests, so earlier visits are dropped first.
  site.requests = []
  // Tries a new window and a change of address while the page is being read. Neither path may
  // reach the site.
  const leave = "open('/popup'); location.href = '/elsewhere'"
  site.page = `${question}${answer}<script>setTimeout(() => { ${leave} }, 100)</script>`
  const source = new ClaudeSharedLinkSource(browser.foreignPages, site.origin)
  await resolve(source, `${site.origin}/share/${id}`)
  expect(site.requests.map(({ path }) => path)).toEqual([`/share/${id.toLowerCase()}`])
})

// In order: no scheme, no encryption, another port, a user name, a host that merely begins like
// the right one, and a longer path.
test.each([
  ['validation-failed', 'claude.ai/share'],
  ['unsupported', `http://claude.ai/share/${id}`],
  ['unsupported', `https://claude.ai:444/share/${id}`],
  ['unsupported', `https://ana@claude.ai/share/${id}`],
  ['unsupported', `https://claude.ai.example/share/${id}`],
  ['unsupported', `https://claude.ai/share/${id}/more`],
])('refused as %s: %s', async (code, link) => {
  // Without an origin of its own the source takes its default, against which these links are
  // measured.
  const source = new ClaudeSharedLinkSource(browser.foreignPages)
  await expect(resolve(source, link)).rejects.toMatchObject({ code })
})

function resolve(source: ClaudeSharedLinkSource, value: string) {
  return source.resolveLocator({ kind: 'shared-link', value })
}

const question = `
  <div class="group/message-row">
    <div><h2 data-find-omitted>You said: Plan</h2></div>
    <div data-testid="user-message">**Plan** the week<br>please</div>
    <div data-testid="file-attachment" aria-label="plan.pdf"></div>
    <time datetime="2030-05-01T10:00:00+02:00"></time>
  </div>`
/**
 * Holds one of each kind of formatting that the expected text below shows. The heading and the
 * hidden span must not appear in that text.
 */
const answer = `
  <div class="group/message-row"><div>
    <h2 data-find-omitted>Claude responded: Sure</h2>
    <div class="standard-markdown"><h3>Monday</h3><p>Do <strong>this</strong> and <a href="https://example.com/">that</a>.</p><ol><li>One</li><li>Two <em>times</em></li></ol><pre><code>a \`b\`
c</code></pre><span class="sr-only">hidden</span>
    </div>
  </div></div>`
const answerText = `### Monday

Do **this** and [that](https://example.com/).

1. One
2. Two _times_

\`\`\`
a \`b\`
c
\`\`\``
const empty = `<div><h2 data-find-omitted>Claude responded:</h2></div>`

/**
 * Returns the same object that the server reads at every request, so a test can change the page or
 * replace the log while the server runs.
 */
async function startShareSite() {
  const state = {
    page: '',
    requests: [] as { path: string | undefined; cookie: string | undefined }[],
    origin: '',
    close: () => void server.close(),
  }
  const server = createServer((request, response) => {
    // Browsers ask for the icon on their own, which would disturb the exact lists of requests.
    if (request.url !== '/favicon.ico') {
      state.requests.push({ path: request.url, cookie: request.headers.cookie })
    }
    response.setHeader('content-type', 'text/html; charset=utf-8')
    response.end(`<!doctype html><body>${request.url === '/login' ? 'Sign in' : state.page}`)
  })
  // Port 0 lets the system choose a free one, so the origin is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  state.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return state
}
