/*
 * Finds a message's text in the fields or MIME parts of a connector's answer, and says how far
 * that result can be relied on. `extractMailBody` tries direct fields first, then
 * `extractMimeBody` on the payload, then a summary or snippet. Apart from that last preview, each
 * result is settled, which tells `groupMailThreads` that another read would bring no more. The
 * MIME and header helpers compare types and names in lower case.
 */
import { asMap } from '../../shared/asMap.ts'

export interface MailBody {
  value: string
  /** Undefined where nobody says. */
  format: 'html' | 'text' | undefined
  status: 'available' | 'empty' | 'unavailable'
  /** No other read would give more. */
  settled: boolean
}

type Fields = Record<string, unknown>

/** The first field that holds a text; an empty one is none. */
export function firstText(...values: unknown[]) {
  return values.find((value): value is string => typeof value === 'string' && value !== '')
}

/** What a connector says of a message's text; `isGmailRead` when it was asked for the message. */
export function extractMailBody(message: Fields, isGmailRead = false): MailBody {
  const { bodyHtml, htmlBody, html, text, bodyText, plaintextBody, body, content } = message
  const held = asMap(body) ?? {}
  const ownHtml = firstText(bodyHtml, htmlBody, html)
  if (ownHtml) return { value: ownHtml, format: 'html', status: 'available', settled: true }

  // `body` stands here too, since it may be the text itself instead of an object with `content`.
  const texts = [held.content, text, bodyText, plaintextBody, body, content]
  const found = firstText(...texts)
  if (found) {
    const type = firstText(held.contentType, message.contentType, message.mimeType)
    return { value: found, format: formatOf(type), status: 'available', settled: true }
  }
  // Reached when no field holds a text, so an empty string means that the message was given and is
  // blank. An absent field proves nothing, and the search goes on.
  if (texts.includes('')) return nothing('empty')
  if (held.content === null) return nothing('unavailable')
  const inline = extractMimeBody(message.payload)
  if (inline) return inline
  // A Gmail read that names an attachment but no text is final. Without this, the snippet below
  // would leave the message unsettled.
  if (isGmailRead && hasAttachment(message.attachments)) return nothing('unavailable')
  // A preview is kept to have something to show, but stays unsettled so that the full text is
  // still read.
  const value = firstText(message.summary, message.snippet) ?? ''
  return { value, format: 'text', status: 'unavailable', settled: false }
}

/** The text that lies in a message's parts: HTML, if there is any. */
export function extractMimeBody(part: unknown, depth = 0): MailBody | undefined {
  const fields = asMap(part)
  // Depth counts from 0, so parts at depth 18 are still read and deeper ones are dropped, which
  // bounds the recursion.
  if (!fields || depth > mostMimeLevels || !isInlineMimePart(fields)) return
  const type = mediaTypeOf(fields.mimeType)
  if (!type.startsWith('multipart/') && !isTextType(type)) return
  const data = asMap(fields.body)?.data
  if (typeof data === 'string') {
    const value = Buffer.from(data, 'base64url').toString()
    const format = type === 'text/html' ? 'html' : 'text'
    // Empty data is still an answer: the part exists and is blank, so it is settled as `empty`.
    return { value, format, status: data ? 'available' : 'empty', settled: true }
  }
  if (!Array.isArray(fields.parts)) return
  // `flatMap` drops the parts that gave `undefined`, because `[]` adds no element.
  const bodies = fields.parts.flatMap((inner) => extractMimeBody(inner, depth + 1) ?? [])
  return bodies.find(({ format }) => format === 'html') ?? bodies[0]
}

export const mostMimeLevels = 18

/** Whether a part belongs to the text, and is no file that came along. */
export function isInlineMimePart({ headers, filename }: Fields) {
  const disposition = mediaTypeOf(headerValue(headers, 'content-disposition'))
  // A file name marks a part as a file unless its disposition is `inline`: `a.txt` without a
  // disposition is left out.
  return disposition !== 'attachment' && (!filename || disposition === 'inline')
}

export function isTextType(type: string) {
  return type === 'text/plain' || type === 'text/html'
}

/** In lower case, without what follows a semicolon. */
export function mediaTypeOf(value: unknown) {
  // `Text/HTML; charset=utf-8` becomes `text/html`; what is no string becomes an empty type, which
  // matches none.
  return typeof value === 'string' ? value.split(';')[0]!.trim().toLowerCase() : ''
}

export function headerValue(headers: unknown, wanted: string) {
  if (!Array.isArray(headers)) return
  const header = headers
    .map(asMap)
    .find((header) => typeof header?.name === 'string' && header.name.toLowerCase() === wanted)
  return header?.value
}

function nothing(status: MailBody['status']): MailBody {
  return { value: '', format: 'text', status, settled: true }
}

function formatOf(type: string | undefined) {
  const name = mediaTypeOf(type)
  if (name === 'html' || name === 'text/html') return 'html'
  return name === 'text' || name === 'text/plain' ? 'text' : undefined
}

function hasAttachment(attachments: unknown) {
  return (
    Array.isArray(attachments) &&
    attachments.map(asMap).some((file) => {
      // An entry counts only with both an id and a type; one that is no object has neither.
      const { id, attachmentId, attachment_id, mimeType, mime_type, contentType } = file ?? {}
      return (
        firstText(id, attachmentId, attachment_id) && firstText(mimeType, mime_type, contentType)
      )
    })
  )
}
