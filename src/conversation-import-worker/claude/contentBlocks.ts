import { asMap } from '../../shared/asMap.ts'
import { maximumMessageLength } from '../../shared/conversations/importProtocol.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'

/** A part of a message. `other` stands for tool results and whatever comes in later versions. */
export type ContentBlock =
  | { type: 'text'; text: string }
  | { type: 'tool'; toolCallId: string; toolName: string }
  | { type: 'image' | 'document' | 'thinking' | 'other' }

const maximumNameLength = 1000

/** The parts of a message, which is stored as a text or as a list. */
export function contentBlocks(content: unknown, unnamedTool: string): ContentBlock[] {
  if (typeof content === 'string') return [textBlock(content)]
  return Array.isArray(content) ? content.map((part) => contentBlock(part, unnamedTool)) : []
}

function contentBlock(part: unknown, unnamedTool: string): ContentBlock {
  const { type, text, id, name } = asMap(part) ?? {}
  switch (type) {
    case 'text':
      return typeof text === 'string' ? textBlock(text) : { type: 'other' }
    case 'tool_use':
      return {
        type: 'tool',
        toolCallId: nameOf(id) ?? `tool-${sha256Hex(JSON.stringify(part)).slice(0, 24)}`,
        toolName: nameOf(name) ?? unnamedTool,
      }
    case 'image':
    case 'document':
    case 'thinking':
      return { type }
    default:
      return { type: 'other' }
  }
}

function textBlock(text: string): ContentBlock {
  return { type: 'text', text: cutText(text, maximumMessageLength) }
}

function nameOf(value: unknown) {
  return typeof value === 'string' && value ? cutText(value, maximumNameLength) : undefined
}
