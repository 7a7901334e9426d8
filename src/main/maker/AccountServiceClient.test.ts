import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { refusal, StandInMaker } from '../../../test/support/StandInMaker.ts'
import { AccountServiceClient } from './AccountServiceClient.ts'

const installation = {
  installationId: '6f1f7a52-5a0f-4a52-9d54-0f6d1b1d7c11',
  appVersion: '1.2.0',
}

let service: StandInMaker
let client: AccountServiceClient

beforeEach(async () => {
  service = await StandInMaker.start()
  // The extra path and query must vanish: requests are addressed from the root of the host.
  client = new AccountServiceClient(`${service.address}/ignored?path`)
})

afterEach(async () => {
  vi.useRealTimers()
  await service.close()
})

// The second address only begins like `localhost`, and the last has no scheme, so it does not
// parse as a URL.
test.each([
  'http://service.example',
  'http://localhost.example',
  'ftp://localhost',
  'service.example',
])('refuses the address %s', (address) => {
  expect(() => new AccountServiceClient(address)).toThrow('The account service requires HTTPS.')
})

test('shows the credential to the service, and only there', async () => {
  await client.announcements('secret', installation)
  expect(service.requests).toEqual([
    { path: 'announcements/query', authorization: 'Bearer secret', body: installation },
  ])

  const other = await StandInMaker.start()
  // A 307 asks for the same POST at the new place, so a client that followed it would show up in
  // `other.requests`.
  service.answer = () => ({ status: 307, headers: { location: other.address }, body: {} })
  await expect(client.announcements('secret', installation)).rejects.toMatchObject({
    code: 'service-unavailable',
  })
  expect(other.requests).toEqual([])
  await other.close()
})

/**
 * Trailing spaces keep the JSON valid, so the length alone decides whether the answer is accepted.
 */
const feedOf = (bytes: number) => {
  const feed = JSON.stringify({ checkedAt: '2030-05-01T08:00:00Z', items: [] })
  return feed + ' '.repeat(bytes - feed.length)
}

// A row without a code expects the fallback. The last row is one byte over the limit.
test.each([
  {
    name: 'a known refusal',
    answer: refusal(429, 'throttled', 30),
    code: 'throttled',
    retryAfter: 30,
  },
  { name: 'an unknown refusal', answer: refusal(403, 'no-idea') },
  { name: 'an error page', answer: { status: 500, body: '<h1>Sorry</h1>' } },
  { name: 'an empty answer', answer: { body: '' } },
  { name: 'an answer of any length', answer: { body: feedOf(2_097_153) } },
])('reports $name', async ({ answer, code = 'service-unavailable', retryAfter }) => {
  service.answer = () => answer
  const call = client.announcements('secret', installation)
  await expect(call).rejects.toMatchObject({ name: 'ServiceError', code, retryAfter })
})

test('reads a long answer whole, and refuses one of another shape', async () => {
  service.answer = () => ({ body: feedOf(2_097_152) })
  expect(await client.announcements('secret', installation)).toMatchObject({ items: [] })

  // The shape is checked after the exchange has succeeded, so the schema's own error comes through
  // and names the missing field.
  service.answer = () => ({ body: { items: [] } })
  await expect(client.announcements('secret', installation)).rejects.toThrow('checkedAt')
})

test('gives up an answer that never comes', async () => {
  // `setImmediate` stays real, because the test needs it below to let pending work finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asked = new Promise<void>((resolve) => {
    service.answer = () => {
      resolve()
      return new Promise(() => {})
    }
  })
  const failed = vi.fn()
  const call = client.announcements('secret', installation).catch(failed)
  // The request has arrived, so the client's timer is already set when the clock moves.
  await asked
  vi.advanceTimersByTime(4_999)
  await new Promise(setImmediate)
  expect(failed).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  await call
  expect(failed.mock.lastCall).toMatchObject([{ code: 'service-unavailable' }])
})

test('without an address the service is unavailable', async () => {
  const call = new AccountServiceClient(null).announcements('secret', installation)
  await expect(call).rejects.toMatchObject({ code: 'service-unavailable' })
})
