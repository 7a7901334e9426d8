import type { ExtractedMessage } from '../shared/conversations/importProtocol.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'

const maximumMessages = 10_000

/** The messages with their fingerprint, when there is a conversation in them that can be imported. */
export function requireConversation(
  messages: ExtractedMessage[],
  name: 'session' | 'conversation',
) {
  if (!messages.some(({ role }) => role === 'user')) {
    throw new ProductError('unsupported', `This ${name} has no visible user messages to import.`)
  }
  if (messages.length > maximumMessages) {
    throw new ProductError(
      'validation-failed',
      'This conversation exceeds the 10,000-message import limit.',
    )
  }
  return { messages, sourceFingerprint: sha256Hex(JSON.stringify(messages)) }
}
