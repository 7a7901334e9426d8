import {
  type ExtractedMessage,
  maximumMessageLength,
} from '../shared/conversations/importProtocol.ts'
import { ProductError } from '../shared/errors/ProductError.ts'

/** A message of which only the words are known. */
export function plainImportedMessage(
  role: ExtractedMessage['role'],
  text: string,
  occurredAt: string,
): ExtractedMessage {
  if (text.length > maximumMessageLength) {
    throw new ProductError(
      'validation-failed',
      'This conversation contains a message too large to import.',
    )
  }
  // Fingerprints are made of the messages' JSON text, so the order of the keys must stay.
  return {
    role,
    text,
    occurredAt,
    contexts: [],
    progressText: [],
    thinkingStepCount: 0,
    tools: [],
  }
}
