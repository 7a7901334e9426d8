/*
 * Asks for previews of two real files in a temporary folder and checks status, range, length and
 * body of each answer. The helper builds the request and reads a streamed body to its end, so that
 * expectations can be plain strings. Both hosts share one fake resolver, which fails on certain
 * ids and revisions to bring out the error answers.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { answerPreview } from './previewProtocol.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preview-'))
  await writeFile(join(folder, 'ten'), '0123456789')
  await writeFile(join(folder, 'empty'), '')
})
afterAll(() => rm(folder, { recursive: true }))

async function ask(address: string, range?: string, method = 'GET') {
  const resolve = async (id: string, revision: string) => {
    if (revision === 'old') throw new ProductError('conflict', 'This document changed.')
    if (id === 'closed') throw new ProductError('runtime-unavailable', 'Open a workspace first')
    // The path is not checked here, so an id without a file gets through and fails later, when the
    // file's size is read.
    return { reference: { mediaType: 'text/plain' }, path: join(folder, id) }
  }
  const url = `tav-preview://${address}`
  const headers: Record<string, string> = range ? { range } : {}
  const answer = await answerPreview(
    { method, url, headers },
    { library: resolve, deliverable: resolve },
  )
  const { status, body } = answer
  // A body is a string for messages, a stream for file content, or null; only the stream has to be
  // read out.
  return {
    status,
    range: answer.headers['Content-Range'],
    length: answer.headers['Content-Length'],
    body: typeof body === 'string' ? body : body && (await text(body as Readable)),
  }
}

/**
 * The range header still tells the full size, so that the asker can correct its request.
 */
const unsatisfiable = { status: 416, contentRange: 'bytes */10', body: null }

// With ten bytes the last position is 9: an end of 100 is cut to 9, the last 20 bytes become all
// ten, and a start of 10 lies just past the end. Several ranges at once are refused like a
// malformed header.
test.each<{ range?: string; status: number; contentRange?: string; body: string | null }>([
  { status: 200, body: '0123456789' },
  { range: 'bytes=0-', status: 206, contentRange: 'bytes 0-9/10', body: '0123456789' },
  { range: ' bytes=5-100 ', status: 206, contentRange: 'bytes 5-9/10', body: '56789' },
  { range: 'bytes=-3', status: 206, contentRange: 'bytes 7-9/10', body: '789' },
  { range: 'bytes=-20', status: 206, contentRange: 'bytes 0-9/10', body: '0123456789' },
  { range: 'bytes=10-', ...unsatisfiable },
  { range: 'bytes=3-2', ...unsatisfiable },
  { range: 'bytes=-0', ...unsatisfiable },
  { range: 'bytes=-', ...unsatisfiable },
  { range: 'bytes=0-1,3-4', ...unsatisfiable },
  { range: 'lines=1-2', ...unsatisfiable },
])('answers $range of ten bytes with $status', async ({ range, status, contentRange, body }) => {
  // The content is plain ASCII, so its count of characters is also its count of bytes. A refused
  // range carries no length at all.
  const length = body === null ? undefined : `${body.length}`
  const expected = { status, range: contentRange, body, length }
  expect(await ask('library/ten?revision=1', range)).toEqual(expected)
  // HEAD must give the same status and headers as GET, the length included, and leave out just the
  // body.
  const head = await ask('library/ten?revision=1', range, 'HEAD')
  expect(head).toEqual({ ...expected, body: null })
})

// The constructor host is a name that every object inherits, so it must not pass for a resolver.
// The broken percent escape makes decoding throw, which ends in the general sentence, while a
// ProductError keeps its own.
test.each([
  ['library/empty?revision=1', 'GET', 200, null],
  ['library/ten?revision=1', 'POST', 405, 'Method not allowed'],
  ['library/ten', 'GET', 404, 'Not found'],
  ['elsewhere/ten?revision=1', 'GET', 404, 'Not found'],
  ['constructor/ten?revision=1', 'GET', 404, 'Not found'],
  ['library/missing?revision=1', 'GET', 404, 'Preview unavailable'],
  ['library/%E0%A4%A?revision=1', 'GET', 404, 'Preview unavailable'],
  ['library/closed?revision=1', 'GET', 404, 'Open a workspace first'],
  ['deliverable/ten?revision=old', 'GET', 409, 'This document changed.'],
])('answers %s by %s with %i', async (address, method, status, body) => {
  expect(await ask(address, undefined, method)).toMatchObject({ status, body })
})
