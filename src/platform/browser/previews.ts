import type { Protocol } from 'devtools-protocol'
import type { PreviewRequest, PreviewResponse } from '../Desktop.ts'
import type { Answer } from './answerRequests.ts'
import { pageOrigin } from './browserSwitches.ts'

const scheme = 'tav-preview:'
/** Where the page's own code finds previews, since `fetch` takes no scheme of ours. */
const previewPath = `${pageOrigin}/${scheme}`

/**
 * The user's documents come from anywhere. As a page or a script of our own origin, one of them
 * could do whatever the application's page can; so they are only ever data.
 */
export const previewUses = new Set<Protocol.Network.ResourceType>([
  'Image',
  'Media',
  'Fetch',
  'XHR',
])

/** A media file reaches the page in pieces of this size, so that a long film needs no more room. */
const pieceSize = 2 * 1024 * 1024

/** The preview that an address stands for, or null. */
export function previewAddress(url: string) {
  if (url.startsWith(scheme)) return url
  return url.startsWith(previewPath) ? url.slice(pageOrigin.length + 1) : null
}

export async function answerPreview(
  handler: (request: PreviewRequest) => Promise<PreviewResponse>,
  url: string,
  request: Protocol.Network.Request,
  resourceType: Protocol.Network.ResourceType,
): Promise<Answer> {
  // A media element seeks only in what comes by way of the web's own schemes.
  if (resourceType === 'Media' && request.url.startsWith(scheme)) {
    return { status: 307, headers: { Location: `${pageOrigin}/${url}` }, body: null }
  }
  const headers: Record<string, string> = {}
  for (const [name, value] of Object.entries(request.headers)) headers[name.toLowerCase()] = value
  if (headers.range) headers.range = onePiece(headers.range, resourceType)

  const response = await handler({ method: request.method, url, headers })
  return { ...response, body: await readBody(response.body) }
}

/**
 * Cuts an open range, and any that a media element asks for: it comes back for the next piece. The
 * page's own code gets exactly what it names.
 */
function onePiece(range: string, resourceType: Protocol.Network.ResourceType) {
  const [, start, end] = /^bytes=(\d+)-(\d*)$/.exec(range) ?? []
  if (start === undefined || (end && resourceType !== 'Media')) return range
  const last = Number(start) + pieceSize - 1
  return `bytes=${start}-${end ? Math.min(Number(end), last) : last}`
}

async function readBody(body: PreviewResponse['body']) {
  if (body === null || typeof body === 'string') return body === null ? null : Buffer.from(body)
  const parts: Buffer[] = []
  for await (const part of body) parts.push(part)
  return Buffer.concat(parts)
}
