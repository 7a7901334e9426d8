/*
 * Keeps a line in the day's journal for a finalized meeting. One function only works out the
 * change to the journal file, so that a creation can commit it together with the meeting; the
 * repair uses the same function and commits the change as a mutation of its own. A hidden marker
 * with the meeting's ID tells whether the line is there.
 */
import { randomUUID } from 'node:crypto'
import { Temporal } from 'temporal-polyfill'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { memoryLinkText } from '../../shared/memory/memoryLinkText.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { WorkspaceManifest } from '../../shared/records/workspaceManifest.ts'
import { journalPath } from './documentPlaces.ts'
import { documentText, withAddition } from './editDocument.ts'
import { unchangedResult } from './MutationHistory.ts'
import { type OpenMemory, readDocument } from './OpenMemory.ts'
import { commitTransaction, type TransactionOperation } from './transactions.ts'

/** Notes a finalized meeting in today's journal, where it is not noted yet. */
export async function meetingLineOperation(
  memory: OpenMemory,
  meeting: Pick<MemoryDocument, 'id' | 'title' | 'path'>,
): Promise<TransactionOperation> {
  // The day is today in the chosen time zone, not the date of the meeting.
  const timezone = currentTimezone(memory.timezone(), memory.folder.manifest)
  const today = Temporal.Now.plainDateISO(timezone).toString()
  const path = journalPath(memory.folder.manifest, today)
  const before = (await memory.folder.readEditable(path))?.text ?? null
  const marker = `<!-- meeting:${meeting.id} -->`
  // Equal contents tell the caller that there is nothing to write.
  if (before?.includes(marker)) return { path, beforeContent: before, afterContent: before }

  const line = `- Meeting finalized: ${linkTo(meeting)} ${marker}`
  // Null means that there is no file. An empty journal is text too, and gets the line added.
  if (before !== null)
    return { path, beforeContent: before, afterContent: withAddition(before, line) }
  const now = new Date().toISOString()
  const frontmatter = {
    id: randomUUID(),
    type: 'journal',
    schemaVersion: 1,
    date: today,
    createdAt: now,
    updatedAt: now,
  }
  const afterContent = documentText(frontmatter, `# ${today}\n\n${line}\n`)
  return { path, beforeContent: null, afterContent }
}

/** Puts back the journal line of a meeting when it is missing. */
export async function repairMeetingBreadcrumb(memory: OpenMemory, documentId: string) {
  const { folder, history, index } = memory
  const meeting = await readDocument(memory, documentId)
  if (meeting.kind !== 'meeting')
    throw new ProductError('validation-failed', 'The target is not a Meeting memory')
  const operation = await meetingLineOperation(memory, meeting)
  const { path, beforeContent, afterContent } = operation
  if (beforeContent === afterContent) return unchangedResult(meeting)

  const beforeRevision = beforeContent === null ? null : sha256Hex(beforeContent)
  // The old text is kept before the file is replaced, under the hash that the record names as its
  // earlier revision.
  if (beforeContent !== null) await history.retain(sha256Hex(beforeContent), beforeContent)
  // A journal that doesn't exist yet is parsed from its new text, so the record carries the ID
  // just generated for it.
  const dayNote = await index.parse({ path, text: beforeContent ?? afterContent })
  const prepared = await history.prepare({
    documentId: dayNote.id,
    operation: beforeRevision ? 'write' : 'create',
    beforePath: beforeRevision && path,
    afterPath: path,
    beforeRevision,
    afterRevision: sha256Hex(afterContent),
  })
  await commitTransaction(folder, history, [operation])
  const mutation = await history.confirm(prepared)
  await index.refreshSaved([path])
  return mutation
}

/** Weekly meetings share one title, so the path has to name the meeting, if a link can hold it. */
function linkTo({ title, path }: Pick<MemoryDocument, 'title' | 'path'>) {
  // These characters would break a link. If the path has one, the link uses the title with each of
  // them turned into a space, so "A|B" gives [[A B]].
  const marks = /[|#[\]\r\n]/g
  return path.search(marks) === -1
    ? memoryLinkText({ title, path })
    : `[[${title.replace(marks, ' ').trim()}]]`
}

export function currentTimezone(timezone: string | undefined, manifest: WorkspaceManifest) {
  // The setting wins over the manifest, and "system" from either means the zone of this computer.
  const known = timezone ?? manifest.timezone
  return known === 'system' ? Temporal.Now.timeZoneId() : known
}
