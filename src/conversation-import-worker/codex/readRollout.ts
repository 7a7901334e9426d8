import { asMap } from '../../shared/asMap.ts'
import type { ExtractedMessage } from '../../shared/conversations/importProtocol.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { plainImportedMessage } from '../plainImportedMessage.ts'
import { readImportTime } from '../readImportTime.ts'
import { readJsonLines } from '../readJsonLines.ts'
import { TextBudget } from '../TextBudget.ts'
import type { CodexSession } from './findCodexSessions.ts'
import { type RolloutMessage, readEventMessage, readResponseMessage } from './rolloutMessages.ts'

const maximumBytes = 1024 ** 3
const maximumRecords = 250_000
const maximumGatheredMessages = 40_000

/** A message with its place in the file. */
interface PlacedMessage extends ExtractedMessage {
  recordNumber: number
  isCommentary: boolean
}

/** Reads what a session's file says, and tells how much of it could be read. */
export async function readRollout({ path, candidate }: CodexSession) {
  // The same messages as the user saw them and as the model got them; mostly both are there.
  const seen: PlacedMessage[] = []
  const sent: PlacedMessage[] = []
  const budget = new TextBudget()
  const reading = {
    sourceRecordCount: 0,
    malformedRecordCount: 0,
    hasAttachments: false,
    /** Something was left out that may have belonged to the conversation. */
    isLimited: false,
  }
  let isIdentified = false

  const gather = (list: PlacedMessage[], found: RolloutMessage, timestamp: unknown) => {
    reading.hasAttachments ||= found.hasAttachments
    if (!found.text.trim()) return
    budget.spend(found.text)
    const occurredAt = readImportTime(timestamp, 1000) ?? candidate.createdAt
    list.push({
      ...plainImportedMessage(found.role, found.text, occurredAt),
      recordNumber: reading.sourceRecordCount,
      isCommentary: found.isCommentary,
    })
  }

  for await (const record of readJsonLines(path, maximumBytes)) {
    const gathered = seen.length + sent.length
    if (++reading.sourceRecordCount > maximumRecords || gathered > maximumGatheredMessages) {
      reading.isLimited = true
      break
    }
    const payload = asMap(record?.payload) ?? {}
    if (!record) reading.malformedRecordCount++
    else if (record.type === 'session_meta') {
      // Further ones belong to sessions whose history was copied here.
      if (!isIdentified && sha256Hex(String(payload.id)) !== candidate.externalConversationId) {
        throw new ProductError(
          'conflict',
          'The selected Codex session changed. Refresh and preview it again.',
        )
      }
      isIdentified = true
    } else if (record.type === 'response_item') {
      const found = readResponseMessage(payload)
      if (found) gather(sent, found, record.timestamp)
    } else if (record.type === 'event_msg' && payload.type === 'thread_rolled_back') {
      const { num_turns: count } = payload
      if (isCount(count)) for (const list of [seen, sent]) rollbackTurns(list, count)
      else reading.isLimited = true
    } else if (record.type === 'event_msg') {
      const found = readEventMessage(payload)
      if (found) gather(seen, found, record.timestamp)
      else if (found === null) reading.malformedRecordCount++
    }
  }

  const merged = mergeMessages(seen, sent)
  return {
    ...reading,
    ignoredRecordCount: Math.max(
      0,
      reading.sourceRecordCount - merged.length - reading.malformedRecordCount,
    ),
    messages: foldCommentary(merged, candidate.createdAt),
  }
}

function isCount(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0
}

/** Takes back the last questions with all that followed them. */
function rollbackTurns(messages: PlacedMessage[], count: number) {
  if (count === 0) return
  const questions = messages.flatMap(({ role }, index) => (role === 'user' ? index : []))
  messages.splice(questions.at(-count) ?? 0)
}

/** What the user saw, with what only the model's side has. */
function mergeMessages(seen: PlacedMessage[], sent: PlacedMessage[]) {
  const hasQuestions = seen.some(({ role }) => role === 'user')
  const answers = new Map<string, number>()
  for (const { role, text } of seen) {
    if (role === 'assistant') answers.set(text, (answers.get(text) ?? 0) + 1)
  }
  const missing = sent.filter(({ role, text }) => {
    // The model's side also holds instructions in the user's name.
    if (role === 'user') return !hasQuestions
    const count = answers.get(text) ?? 0
    answers.set(text, count - 1)
    return count <= 0
  })
  return [...seen, ...missing].sort((a, b) => a.recordNumber - b.recordNumber)
}

/** What the assistant said on its way becomes part of the answer that it led to. */
function foldCommentary(merged: PlacedMessage[], startedAt: string): ExtractedMessage[] {
  const messages: ExtractedMessage[] = []
  let progressText: string[] = []
  const withoutAnswer = (occurredAt: string) => {
    if (progressText.length === 0) return
    messages.push({ ...plainImportedMessage('assistant', '', occurredAt), progressText })
    progressText = []
  }
  for (const { recordNumber, isCommentary, ...message } of merged) {
    if (message.role === 'user') {
      withoutAnswer(message.occurredAt)
      messages.push(message)
    } else if (isCommentary) progressText.push(message.text)
    else {
      messages.push({ ...message, progressText })
      progressText = []
    }
  }
  withoutAnswer(merged.at(-1)?.occurredAt ?? startedAt)
  return messages
}
