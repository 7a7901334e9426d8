import { asMap } from '../../shared/asMap.ts'
import { isForUser } from '../isForUser.ts'

/** A message as one record of a session's file tells it. */
export interface RolloutMessage {
  role: 'user' | 'assistant'
  text: string
  /** Said on the way to the answer. */
  isCommentary: boolean
  hasAttachments: boolean
}

type Fields = Record<string, unknown>

/**
 * The message in an event, which is what the user saw: a plain text, or since version 0.148 an item
 * with parts. Null when it should hold one and doesn't.
 */
export function readEventMessage(payload: Fields): RolloutMessage | null | undefined {
  if (payload.type === 'user_message' || payload.type === 'agent_message') {
    const { message, phase, images, local_images } = payload
    if (typeof message !== 'string') return null
    return {
      role: payload.type === 'user_message' ? 'user' : 'assistant',
      text: message,
      isCommentary: phase === 'commentary',
      hasAttachments: [images, local_images].some((list) => Array.isArray(list) && list.length > 0),
    }
  }
  const item = payload.type === 'item_completed' ? asMap(payload.item) : undefined
  if (item?.type !== 'UserMessage' && item?.type !== 'AgentMessage') return undefined
  if (!Array.isArray(item.content)) return null
  return {
    role: item.type === 'UserMessage' ? 'user' : 'assistant',
    ...readParts(item.content),
    isCommentary: item.phase === 'commentary',
  }
}

/** The message in a response item, which is what the model saw. */
export function readResponseMessage(payload: Fields): RolloutMessage | undefined {
  const item = payload.type ? payload : (asMap(payload.item) ?? {})
  const { type, role, content, phase } = item
  const isMessage = type === 'message' && (role === 'user' || role === 'assistant')
  if (!isMessage || !isForUser(item)) return undefined
  return {
    role,
    ...readParts(Array.isArray(content) ? content : []),
    isCommentary: phase === 'commentary',
  }
}

const textTypes = new Set(['input_text', 'output_text', 'text', 'Text'])

function readParts(content: unknown[]) {
  const parts = content.map((part) => asMap(part) ?? {})
  return {
    text: parts
      .flatMap(({ type, text }) =>
        textTypes.has(String(type)) && typeof text === 'string' ? text : [],
      )
      .join('\n'),
    hasAttachments: parts.some(({ type }) => /image/i.test(String(type))),
  }
}
