/*
 * Turns the texts of an export into a map of conversations, each with its candidate for listing
 * and its raw record for later extraction. The texts are parsed one after another and joined into
 * one list, whose records are then checked singly. A record without a usable id or any nodes is
 * skipped and counted, not treated as an error.
 */
import { asMap } from '../../shared/asMap.ts'
import type { SourceCandidate } from '../../shared/conversations/importProtocol.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { readImportTime, unknownTime } from '../readImportTime.ts'
import { readChatGptExport } from './readChatGptExport.ts'

const maximumConversations = 50_000

export interface ChatGptConversation {
  candidate: SourceCandidate
  /** As the export has it. */
  record: Record<string, unknown>
}

/** Reads an export with all its conversations by their ids, and counts those that aren't supported. */
export async function readChatGptConversations(path: string) {
  const records = await parseRecords(path)
  const conversations = new Map<string, ChatGptConversation>()
  let skippedCount = 0
  for (const record of records) {
    const conversation = readConversation(asMap(record) ?? {})
    if (!conversation) {
      skippedCount++
      continue
    }
    const { externalConversationId: id, lastActivityAt } = conversation.candidate
    // The same id can occur twice, for instance in two of the files. The one with the later
    // activity wins, and on a tie the one read last.
    const known = conversations.get(id)
    if (!known || lastActivityAt >= known.candidate.lastActivityAt)
      conversations.set(id, conversation)
  }
  // An empty array is accepted as an export without conversations. An array in which every record
  // was skipped is refused, as it is probably some other JSON file.
  if (records.length > 0 && conversations.size === 0) {
    throw new ProductError(
      'validation-failed',
      'No supported conversations were found. Choose ChatGPT’s original conversations.json or export ZIP.',
    )
  }
  return { conversations, skippedCount }
}

async function parseRecords(path: string): Promise<unknown[]> {
  const lists: unknown[] = []
  for await (const text of readChatGptExport(path)) lists.push(JSON.parse(text))
  // Flattening leaves a text that isn't an array, such as {}, as a single record. The check below
  // therefore looks at the lists, while the limit counts the records of all files together.
  const records = lists.flat()
  if (!lists.every(Array.isArray) || records.length > maximumConversations) {
    throw new ProductError(
      'validation-failed',
      'Expected a ChatGPT conversations array with at most 50,000 conversations.',
    )
  }
  return records
}

function readConversation(record: Record<string, unknown>): ChatGptConversation | undefined {
  // The second name is used only when the first is null or absent. A blank id isn't replaced, and
  // its record is skipped.
  const id = record.id ?? record.conversation_id
  const hasNodes = Object.keys(asMap(record.mapping) ?? {}).length > 0
  if (typeof id !== 'string' || !id.trim() || !hasNodes) return undefined
  // A title that is missing, blank or not a string ends up empty and gets the fallback below.
  const title = typeof record.title === 'string' ? cutText(record.title.trim(), 120) : ''
  const createdAt = readImportTime(record.create_time, 1000) ?? unknownTime
  return {
    record,
    candidate: {
      sourceId: 'chatgpt-export',
      containerId: 'chatgpt-conversations',
      externalConversationId: sha256Hex(id),
      title: title || 'ChatGPT conversation',
      sourceWorkspaceLabel: 'ChatGPT',
      createdAt,
      lastActivityAt: readImportTime(record.update_time, 1000) ?? createdAt,
      archived: record.is_archived === true,
    },
  }
}
