import { asMap } from '../../shared/asMap.ts'
import { readImportTime, unknownTime } from '../readImportTime.ts'
import { contentBlocks } from './contentBlocks.ts'
import { readUserContent } from './fileReferences.ts'
import { markedTexts, withoutMarkedTexts } from './markedParts.ts'
import type { SessionFormat } from './SessionFormat.ts'

/** The file that Claude Code keeps of a session. */
export const codeFormat: SessionFormat = {
  readEvent(record, startedAt) {
    if (isAddition(record) || (record.type !== 'user' && record.type !== 'assistant')) {
      return undefined
    }
    const { role, content } = asMap(record.message) ?? {}
    const blocks = contentBlocks(content, 'Claude Code tool')
    if ((role !== 'user' && role !== 'assistant') || blocks.length === 0) return undefined
    return { role, occurredAt: readImportTime(record.timestamp) ?? startedAt, blocks }
  },

  readUser(blocks) {
    const content = readUserContent(blocks)
    const text = withoutMarks(content.text)
    if (!text && content.labels.length === 0) return undefined
    return { text: text || 'Shared an attachment.', labels: content.labels }
  },

  readAssistant(blocks) {
    const texts = blocks.flatMap((block) =>
      block.type === 'text' && block.text.trim() ? block.text : [],
    )
    return texts.length > 0 ? [texts.join('\n\n').trim()] : []
  },

  isAnswered: () => true,

  reference: {
    idPrefix: 'claude-code-import-',
    detail: 'Referenced in the imported Claude Code session; file not copied',
  },
  refusals: {
    tooLarge: 'The selected Claude Code session is too large to inspect safely.',
    tooManyRecords: 'The selected Claude Code session contains too many records to inspect safely.',
  },
}

/** What another agent or the program itself has added to the conversation. */
export function isAddition({ isSidechain, isMeta, isCompactSummary }: Record<string, unknown>) {
  return isSidechain === true || isMeta === true || isCompactSummary === true
}

/** What the user typed in a record; empty for any other record. */
export function readTypedText(record: Record<string, unknown>) {
  const event = codeFormat.readEvent(record, unknownTime)
  return event?.role === 'user' ? withoutMarks(readUserContent(event.blocks).text) : ''
}

/** A command is kept in marks, and what it printed as if the user had said it. */
function withoutMarks(text: string) {
  if (text.startsWith('<command-')) {
    const parts = ['command-name', 'command-args'].flatMap((mark) => markedTexts(text, mark))
    return parts.join(' ').trim()
  }
  return withoutMarkedTexts(
    withoutMarkedTexts(text, 'local-command-stdout'),
    'local-command-stderr',
  )
}
