/*
 * Derives a session's title, its first and last times and whether the user said anything from the
 * first records of its file. A generator opens the file and yields one record at a time, and the
 * reader folds them into a single result. A custom title wins over the first typed words, and
 * these win over a bare command.
 */
import { open } from 'node:fs/promises'
import { asMap } from '../../shared/asMap.ts'
import { normalizeImportTitle } from '../../shared/conversations/normalizeImportTitle.ts'
import { readLines } from '../../shared/node/readLines.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { readImportTime } from '../readImportTime.ts'
import { isAddition, readTypedText } from './codeFormat.ts'
import type { CodeSession } from './findCodeProjects.ts'

const maximumBytes = 2_000_000
const maximumLines = 5000

export interface CodeSessionMetadata {
  /** Whether the user said anything. */
  isConversation: boolean
  title: string
  createdAt: string
  lastActivityAt: string
}

/** What a list shows of a session, read from the beginning of its file. */
export async function readCodeSessionMetadata({
  path,
  modifiedAt,
}: CodeSession): Promise<CodeSessionMetadata> {
  let createdAt: string | undefined
  // The file's own time is the starting value, because records beyond the part read here may be
  // later than those seen.
  let lastActivityAt = modifiedAt
  let customTitle = ''
  let firstWords = ''
  let firstCommand = ''
  for await (const record of readFirstRecords(path)) {
    if (isAddition(record)) continue
    const occurredAt = readImportTime(record.timestamp)
    if (occurredAt && (!createdAt || occurredAt < createdAt)) createdAt = occurredAt
    if (occurredAt && occurredAt > lastActivityAt) lastActivityAt = occurredAt
    if (record.type === 'custom-title' && typeof record.customTitle === 'string') {
      // A later title replaces an earlier one, but one that normalizes to nothing leaves it in
      // place.
      customTitle = normalizeImportTitle(record.customTitle) || customTitle
    }
    // Only the search for words ends here. Times and custom titles of later records still matter,
    // so this must stay below them. With "/clear" followed by "Fix the login", the second text
    // ends the search.
    if (firstWords) continue
    const text = readTypedText(record)
    // Many sessions begin with a bare command, which says nothing of what they are about.
    if (/^\/\S+$/.test(text)) firstCommand ||= text
    else firstWords = text
  }
  const title = customTitle || normalizeImportTitle(firstWords || firstCommand)
  return {
    isConversation: Boolean(firstWords || firstCommand),
    title: title || 'Untitled conversation',
    createdAt: createdAt ?? modifiedAt,
    lastActivityAt,
  }
}

/**
 * The finally block closes the file even when the consumer stops early or throws.
 */
async function* readFirstRecords(path: string) {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    let lineCount = 0
    for await (const line of readLines(file, Math.min(size, maximumBytes), maximumBytes)) {
      const record = asMap(parseJson(String(line)))
      if (record) yield record
      // Lines that gave no record count too, so a file full of unreadable lines also ends at the
      // limit.
      if (++lineCount === maximumLines) break
    }
  } finally {
    await file.close()
  }
}
