/*
 * Turns the different shapes in which the apps answer into one that the rest of the mail code can
 * read. The connector's wrapping comes off first, then the message list is found and each message
 * is normalized, down through its nested parts to the encoded body. Answers without such a list
 * pass through with their fields unchanged.
 */
import { unwrapConnectorAnswer } from '../../runtime/connectors/unwrapConnectorAnswer.ts'
import { asMap } from '../../shared/asMap.ts'

type Fields = Record<string, unknown>

/** What ChatGPT's apps have answered, with the names that Google and Microsoft themselves use. */
export function unwrapCodexToolResult(result: unknown): unknown {
  const answer = unwrapConnectorAnswer(result)
  const fields = asMap(answer)
  if (!fields) return answer
  // The first matching shape wins. Batch responses keep nothing but their messages; the others
  // keep their remaining fields, such as the position of the next page.
  const { responses, emails, messages, value } = fields
  if (Array.isArray(responses)) return { messages: responses.map(normalizeCodexMessage) }
  if (Array.isArray(emails)) return { ...fields, messages: emails.map(normalizeCodexMessage) }
  if (Array.isArray(messages)) return { ...fields, messages: messages.map(normalizeCodexMessage) }
  if (Array.isArray(value)) return { ...fields, value: value.map(normalizeCodexMessage) }
  // Here value is an object whose entries are the messages, so its keys are dropped.
  const byId = asMap(value)
  return byId ? { ...fields, messages: Object.values(byId).map(normalizeCodexMessage) } : fields
}

/**
 * Bare ids in a list are no objects and come back as they are.
 */
function normalizeCodexMessage(message: unknown) {
  const fields = asMap(message)
  if (!fields) return message
  const { label_ids, labelIds, internal_date, internalDate, payload } = fields
  const { web_link, webLink, display_url } = fields
  return {
    ...fields,
    labelIds: label_ids ?? labelIds,
    internalDate: internal_date ?? internalDate,
    webLink: web_link ?? webLink ?? display_url,
    payload: normalizeCodexPart(payload),
  }
}

/**
 * The outermost part has depth 0, so depth 20 is still kept and depth 21 becomes undefined.
 */
const mostLevels = 20

function normalizeCodexPart(part: unknown, depth = 0): unknown {
  const fields = asMap(part)
  if (!fields || depth > mostLevels) return
  const { mime_type, mimeType, parts, body } = fields
  return {
    ...fields,
    mimeType: mime_type ?? mimeType,
    parts: Array.isArray(parts) ? parts.map((inner) => normalizeCodexPart(inner, depth + 1)) : [],
    body: withData(asMap(body)),
  }
}

/**
 * Prefers text that is already encoded, then encodes plain content, then takes data: the content
 * Yes becomes WWVz. If none is a string, data is undefined, which is how completeInlineBodies
 * recognizes a text still to be fetched.
 */
function withData(body: Fields | undefined) {
  if (!body) return
  const { base64_url_content, content, data } = body
  const written = typeof content === 'string' ? Buffer.from(content).toString('base64url') : data
  const known = typeof base64_url_content === 'string' ? base64_url_content : written
  return { ...body, data: typeof known === 'string' ? known : undefined }
}
