/*
 * Checks which links reach the browser callback and that a browser failing to start is reported.
 */
import { expect, test, vi } from 'vitest'
import { externalLinkHandler } from './externalLinks.ts'

test.each([
  ['https://example.com/a?b=c', true],
  ['http://localhost:8080', true],
  ['mailto:someone@example.com', false],
  ['file:///etc/passwd', false],
  ['https://user@example.com', false],
  ['https://:secret@example.com', false],
  ['javascript:alert(1)', false],
  ['example.com', false],
])('%s opens in the browser: %s', (url, opens) => {
  const openInBrowser = vi.fn(async () => {})
  const mayOpenWindow = externalLinkHandler(openInBrowser, () => {})(url)
  // The answer is false for opened and refused links alike; only the recorded calls tell them
  // apart.
  expect(mayOpenWindow).toBe(false)
  expect(openInBrowser.mock.calls).toEqual(opens ? [[url]] : [])
})

test('a browser that does not start is noticed', async () => {
  const noticeFailure = vi.fn()
  externalLinkHandler(() => Promise.reject(new Error('no browser')), noticeFailure)('https://a.b')
  // The handler returns before the rejection arrives, so the callback has to be waited for.
  await vi.waitFor(() => expect(noticeFailure).toHaveBeenCalledOnce())
})
