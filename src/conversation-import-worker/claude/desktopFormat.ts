/*
 * Tells readSession how to understand a Claude Desktop log: which records speak, what the user and
 * the assistant said, and whether a turn reached an answer. One message may be spread over several
 * records, so readEvent keeps its id and isAnswered uses it to find the message's last part.
 */
import { asMap } from '../../shared/asMap.ts'
import { readImportTime, unknownTime } from '../readImportTime.ts'
import { type ContentBlock, contentBlocks } from './contentBlocks.ts'
import { readUserContent } from './fileReferences.ts'
import type { SessionFormat } from './SessionFormat.ts'

/** The log that the Claude desktop application keeps of a session. */
export const desktopFormat: SessionFormat = {
  readEvent({ message, timestamp }) {
    const { role, id, content } = asMap(message) ?? {}
    const blocks = contentBlocks(content, 'Claude Desktop tool')
    if ((role !== 'user' && role !== 'assistant') || blocks.length === 0) return undefined
    // A timestamp that is not a string, or cannot be read, becomes unknownTime; the record itself
    // is kept.
    const occurredAt = (typeof timestamp === 'string' && readImportTime(timestamp)) || unknownTime
    return { role, occurredAt, ...(typeof id === 'string' && id && { messageId: id }), blocks }
  },

  readUser(blocks) {
    // A record with nothing but tool results is not the user speaking. A blank text does count,
    // and becomes Continued the conversation.
    if (!blocks.some(({ type }) => type === 'text' || type === 'image')) return undefined
    const { text, labels } = readUserContent(blocks)
    const silent = labels.length > 0 ? 'Shared an attachment.' : 'Continued the conversation.'
    return { text: text || silent, labels }
  },

  readAssistant: (blocks) => blocks.flatMap((block) => (isSpoken(block) ? block.text : [])),

  /** A turn cut off after the call of a tool also has texts, but none of them was the answer. */
  isAnswered(events) {
    // A later entry with the same key replaces the earlier one, which leaves the last record of
    // each message. If message a has a text and then a tool call, only the call is left and a
    // gives no answer.
    const lastParts = new Map(events.map((event) => [event.messageId ?? event.uuid, event]))
    return [...lastParts.values()].some(({ blocks }) => blocks.some(isSpoken))
  },

  reference: {
    idPrefix: 'claude-import-',
    detail: 'Referenced in the imported Claude Desktop conversation; file not copied',
  },
  refusals: {
    tooLarge: 'The selected Claude Desktop audit is too large to inspect safely.',
    tooManyRecords:
      'The selected Claude Desktop audit contains too many records to inspect safely.',
  },
}

function isSpoken(block: ContentBlock): block is Extract<ContentBlock, { type: 'text' }> {
  return block.type === 'text' && block.text.trim() !== ''
}
