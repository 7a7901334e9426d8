/*
 * Tests the reading of pages against a plain HTTP server on the loopback address, started anew
 * before each test, which notes the host and path of its requests. TestAgent leads https requests
 * for invented hosts there, so redirects, errors and sizes can be checked without leaving the
 * machine. The test of forbidden addresses uses readPublicPage with its own agent instead, and
 * expects the notes to stay empty.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import { Agent } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { cpuTime } from '../../../test/support/cpuTime.ts'
import { pageTexts } from './pageTexts.ts'
import { readPage, readPublicPage } from './readPublicPage.ts'

const asked: string[] = []
let port: number
beforeEach(async () => {
  asked.length = 0
  const server = createServer(({ url = '', headers }, response) => {
    asked.push(`${headers.host}${url}`)
    const location = redirects[url]
    if (location) response.writeHead(302, { location }).end('Moved')
    else if (url === '/large') response.end('ü'.repeat(1_500_000))
    else if (url === '/gone') response.writeHead(404).end('Nothing')
    else response.end('<h1>Mara &amp; Co</h1>')
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  port = (server.address() as AddressInfo).port
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
})

const redirects: Record<string, string> = {
  '/moved': 'https://other.example/page',
  '/unsafe': 'http://other.example/page',
  '/for-ever': '/for-ever',
}

/** Brings every address to the test's server, without encryption. */
class TestAgent extends Agent {
  override createConnection() {
    return connect(port, '127.0.0.1')
  }
}

/**
 * Each read needs an agent of its own, because readPage destroys the one it is given.
 */
const read = (path: string) =>
  readPage(`https://page.example${path}`, { signal: undefined, agent: new TestAgent() })

test('a page is read where it has moved to, as far as it is of use', async () => {
  expect(await read('/moved')).toBe('<h1>Mara &amp; Co</h1>')
  expect(asked).toEqual(['page.example/moved', 'other.example/page'])
  // The server sends 1,500,000 letters of two bytes each, and reading stops at 2,000,000 bytes,
  // hence 1,000,000 letters.
  expect(await read('/large')).toHaveLength(1_000_000)
  // One is a 404, one leads to plain http, and one leads to itself until the redirects run out.
  expect(await Promise.all(['/gone', '/unsafe', '/for-ever'].map(read))).toEqual([null, null, null])
})

test('nothing in the own network is ever asked, whatever a model names', async () => {
  const places = [
    `https://127.0.0.1:${port}/`,
    `https://localhost:${port}/`,
    `https://[::1]:${port}/`,
    `https://[::ffff:127.0.0.1]:${port}/`,
    `https://2130706433:${port}/`,
    `http://127.0.0.1:${port}/`,
    'https://192.168.0.1/',
    'https://169.254.169.254/latest/meta-data',
    'file:///etc/passwd',
    'no address',
  ]
  expect(await Promise.all(places.map((place) => readPublicPage(place)))).toEqual(
    places.map(() => null),
  )
  expect(asked).toEqual([])
})

test('the words of a page are read in one pass, however it is made', () => {
  const page = '<style>p {}</style><p>Mara&nbsp;Lind<br>leads <b>R&amp;D</b>.<script>x<p>'
  expect(pageTexts(page)).toEqual(['Mara Lind leads R&D .', 'Mara Lindleads R&D.'])
  const spent = cpuTime(() => {
    // Repeated openings that are never closed would take quadratic time if the rest were searched
    // again at each one.
    for (const part of ['<', '<a', '<script', '&', '<!--']) pageTexts(part.repeat(200_000))
  })
  expect(spent).toBeLessThan(3000)
})
