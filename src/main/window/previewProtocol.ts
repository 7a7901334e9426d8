/*
 * Answers requests for preview addresses with the content of a file, whole or in part. The host of
 * the address picks a resolver, the path gives the id and the query the revision; the resolver
 * turns these into a file path and media type. The size on disk then decides which range can be
 * served. Failures on the way become short text answers.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { DesktopSession, PreviewRequest, PreviewResponse } from '../../platform/Desktop.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { parseByteRange } from './parseByteRange.ts'

/** Finds the file behind a preview, or fails when it changed or is gone. */
type PreviewResolver = (
  id: string,
  revision: string,
) => Promise<{ reference: { mediaType: string }; path: string }>

/** One for each host of a preview address. */
interface PreviewResolvers {
  library: PreviewResolver
  deliverable: PreviewResolver
}

/** Lets the window show documents of the open workspace without reading the disk itself. */
export function registerPreviewProtocol(session: DesktopSession, resolvers: PreviewResolvers) {
  session.handlePreviews((request) => answerPreview(request, resolvers))
}

export async function answerPreview(
  { method, url, headers }: PreviewRequest,
  resolvers: PreviewResolvers,
): Promise<PreviewResponse> {
  if (method !== 'GET' && method !== 'HEAD') return textResponse(405, 'Method not allowed')
  try {
    // Parsing stands inside the try, because a malformed address or percent escape throws and
    // should end as a 404 too.
    const { host, pathname, searchParams } = new URL(url)
    const resolve = resolvers[host as keyof PreviewResolvers]
    const id = decodeURIComponent(pathname.replace(/^\//, ''))
    const revision = searchParams.get('revision')
    // Asks for an own property, since a host such as "constructor" would otherwise find an
    // inherited function. The lookup above may have found one, but nothing is called before this
    // check.
    if (!Object.hasOwn(resolvers, host) || !id || !revision) return textResponse(404, 'Not found')
    const { reference, path } = await resolve(id, revision)
    const file = await stat(path)
    if (!file.isFile()) return textResponse(404, 'Not found')
    return fileResponse(path, file.size, reference.mediaType, method, headers.range)
  } catch (error) {
    // Only a ProductError has its message passed on to the page; other errors, such as one from
    // stat with a path in it, get a fixed sentence.
    if (!(error instanceof ProductError)) return textResponse(404, 'Preview unavailable')
    return textResponse(error.code === 'conflict' ? 409 : 404, error.message)
  }
}

function fileResponse(
  path: string,
  size: number,
  mediaType: string,
  method: string,
  rangeHeader: string | undefined,
): PreviewResponse {
  // Null means that no range was asked for and leads to a 200 with everything, unlike a range over
  // the whole file, which gets a 206.
  const range = parseByteRange(rangeHeader, size)
  if (range === 'unsatisfiable') {
    const headers = { ...anyOrigin, 'Content-Range': `bytes */${size}` }
    return { status: 416, headers, body: null }
  }
  // Both ends are included, so bytes 5 to 9 have a length of 5. An empty file gives an end of -1
  // and a length of 0, and gets no stream, as there is no valid range to read.
  const { start, end } = range ?? { start: 0, end: size - 1 }
  return {
    status: range ? 206 : 200,
    headers: {
      ...anyOrigin,
      ...notKept,
      'Content-Type': mediaType,
      'Accept-Ranges': 'bytes',
      'Access-Control-Expose-Headers': 'Accept-Ranges, Content-Length, Content-Range',
      'Content-Length': String(end - start + 1),
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    },
    body: method === 'HEAD' || size === 0 ? null : createReadStream(path, { start, end }),
  }
}

function textResponse(status: number, body: string): PreviewResponse {
  const headers = { ...anyOrigin, ...notKept, 'Content-Type': 'text/plain; charset=utf-8' }
  return { status, headers, body }
}

/**
 * These headers are spread into new objects for each answer, so the shared ones stay as they are.
 */
const anyOrigin = { 'Access-Control-Allow-Origin': '*' }
const notKept = { 'Cache-Control': 'private, no-store', 'X-Content-Type-Options': 'nosniff' }
