import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { readLines } from '../../shared/node/readLines.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { TextBudget } from '../TextBudget.ts'
import { foldTurns } from './foldTurns.ts'
import type { SessionFormat, TurnEvent } from './SessionFormat.ts'

const maximumBytes = 1_000_000_000
const maximumRecords = 250_000
const maximumMessages = 10_000
/** Records hold whole pictures and documents; the text of a still longer one can't be in memory. */
const maximumLineBytes = 256 * 1024 * 1024
const carriageReturn = 0x0d

/** Reads a session's file into messages, and tells how much of it could be read. */
export async function readSession(
  path: string,
  format: SessionFormat,
  { conversationId, startedAt }: { conversationId: string; startedAt: string },
) {
  // A later record with the same id takes the place of the first.
  const events = new Map<string, TurnEvent>()
  const fingerprint = createHash('sha256')
  const budget = new TextBudget()
  const counts = { sourceRecordCount: 0, ignoredRecordCount: 0, malformedRecordCount: 0 }
  const file = await open(path)
  try {
    const { size } = await file.stat()
    if (size > maximumBytes) throw refusal(format.refusals.tooLarge)
    for await (const line of readLines(file, size, maximumLineBytes)) {
      const lineNumber = counts.sourceRecordCount++
      if (lineNumber === maximumRecords) throw refusal(format.refusals.tooManyRecords)
      // A copy from another system is still the same conversation.
      const content = line?.at(-1) === carriageReturn ? line.subarray(0, -1) : line
      fingerprint.update(content ?? '').update('\n')
      const value = content ? parseJson(String(content)) : undefined
      const record = asMap(value)
      const event = record && format.readEvent(record, startedAt)
      if (event) {
        const uuid = (typeof record.uuid === 'string' && record.uuid) || `line:${lineNumber}`
        events.set(uuid, { ...event, uuid })
        for (const block of event.blocks) if (block.type === 'text') budget.spend(block.text)
      } else if (value === undefined) counts.malformedRecordCount++
      else counts.ignoredRecordCount++
    }
  } finally {
    await file.close()
  }

  const messages = foldTurns([...events.values()], format, conversationId)
  if (messages.length > maximumMessages) {
    throw refusal(
      `This conversation contains more than ${maximumMessages} messages and cannot be imported safely.`,
    )
  }
  return {
    messages,
    ...counts,
    attachmentReferencesLimited: messages.some(({ contexts }) => contexts.length > 0),
    extractionStatus:
      counts.malformedRecordCount > 0 ? ('partial' as const) : ('complete' as const),
    sourceFingerprint: fingerprint.digest('hex'),
  }
}

function refusal(message: string) {
  return new ProductError('validation-failed', message)
}
