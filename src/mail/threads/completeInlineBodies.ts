/*
 * Walks the parts of a message, fetches texts that came as attachment ids and writes them back as
 * encoded body data. The limits on parts and bytes hold for the whole message, so the parts are
 * read one after another. An answer counts only if it matches the request and is whole; otherwise
 * the same error ends the work.
 */
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isInlineMimePart, isTextType, mediaTypeOf, mostMimeLevels } from './extractMailBody.ts'

/** Answers what the connector gives for one attachment of a message. */
export type ReadAttachment = (messageId: string, attachmentId: string) => Promise<unknown>

const mostParts = 8
const mostBytes = 500_000

/**
 * Puts long texts into a message for which the provider has only given the ids of attachments. Fails on
 * any doubt: half a mail would look like a whole one.
 */
export async function completeInlineBodies(
  message: Record<string, unknown>,
  readAttachment: ReadAttachment,
  signal?: AbortSignal,
) {
  let parts = 0
  let bytes = 0

  const complete = async (value: unknown, depth: number): Promise<void> => {
    signal?.throwIfAborted()
    const part = asMap(value)
    if (!part || !isInlineMimePart(part)) return
    if (depth > mostMimeLevels) throw inlineBodyIncomplete()
    const type = mediaTypeOf(part.mimeType)
    if (type.startsWith('multipart/')) {
      for (const inner of Array.isArray(part.parts) ? part.parts : []) {
        await complete(inner, depth + 1)
      }
      // A container has no text of its own to fetch.
      return
    }
    const body = asMap(part.body)
    const attachmentId = body?.attachment_id
    // A body whose data is a string is complete, even if empty, and one without an attachment id
    // offers nothing to fetch.
    if (!body || !isTextType(type) || typeof body.data === 'string' || !attachmentId) return
    parts++
    // The stated size is tested before fetching: with 480,000 bytes read, a part of 30,000 is
    // refused because 20,000 remain. The ninth fetched part fails too.
    const isReadable =
      typeof message.id === 'string' &&
      typeof attachmentId === 'string' &&
      part.read_attachment_supported === true &&
      parts <= mostParts &&
      Number(body.size ?? 0) <= mostBytes - bytes
    if (!isReadable) throw inlineBodyIncomplete()
    const asked = { message_id: message.id as string, attachment_id: attachmentId, mime_type: type }
    const text = textOf(await readAttachment(asked.message_id, attachmentId), asked)
    signal?.throwIfAborted()
    // Counts what really came, since the stated size may be missing and then passes as 0.
    bytes += text.length
    if (bytes > mostBytes) throw inlineBodyIncomplete()
    body.data = text.toString('base64url')
  }

  await complete(message.payload, 0)
}

function textOf(answer: unknown, asked: Record<string, string>) {
  const result = asMap(answer)
  const given = asMap(result?.structuredContent) ?? result
  // The answer must repeat both ids and the media type, so the text of another attachment can't
  // slip in.
  const isAsked = Object.entries(asked).every(([name, value]) => given?.[name] === value)
  const content = Array.isArray(given?.content) ? given.content.map(asMap) : []
  // Truncation must be denied outright: a missing flag fails like a true one, and so does an empty
  // content list.
  const isWhole =
    result?.isError !== true &&
    given?.content_truncated === false &&
    isAsked &&
    content.length > 0 &&
    content.every((item) => item?.type === 'text' && typeof item.text === 'string')
  if (!isWhole) throw inlineBodyIncomplete()
  // A buffer, so that its length counts bytes and not letters: é counts as two.
  return Buffer.from(content.map((item) => item!.text).join('\n'))
}

function inlineBodyIncomplete() {
  return new ProductError(
    'runtime-unavailable',
    'The inline email body could not be retrieved completely.',
    { failure: { stage: 'read', code: 'incomplete', count: 1, issue: 'body-unavailable' } },
  )
}
