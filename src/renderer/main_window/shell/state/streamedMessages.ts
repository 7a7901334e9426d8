import type { AssistantEvent } from '../../../../shared/conversations/messageEvents.ts'

const keptMessages = 200

/** A message as far as it has been streamed. */
export interface StreamedMessage {
  /** The last fragment, with the text of all. */
  event: AssistantEvent
  fragments: number
  /** The sequence number of the first fragment. */
  firstSequence: number
}

/**
 * Joins the fragments of one message as they come, so that thousands of them stay one thing.
 * @param count How many the given one joins already.
 */
export function addFragment(
  messages: readonly StreamedMessage[],
  fragment: AssistantEvent,
  count = 1,
) {
  const firstSequence = fragment.sequence - count + 1
  const index = messages.findLastIndex((message) => continues(message, fragment, firstSequence))
  const known = messages[index]
  if (!known)
    return [
      ...messages.slice(1 - keptMessages),
      { event: fragment, fragments: count, firstSequence },
    ]
  return messages.with(index, {
    event: { ...fragment, text: known.event.text + fragment.text },
    fragments: known.fragments + count,
    firstSequence: known.firstSequence,
  })
}

function continues({ event }: StreamedMessage, fragment: AssistantEvent, firstSequence: number) {
  if (event.runId !== fragment.runId || event.itemId !== fragment.itemId) return false
  // Without an id, a message ends where something else happens.
  return event.itemId !== undefined || event.sequence === firstSequence - 1
}
