/*
 * Turns unticked checklist lines in notes about commitments into candidates marked for review,
 * then writes a marker file that makes later runs stop at once. A run picks the notes from the
 * memory's list, reads them in batches and hands over the lines note by note. The marker comes
 * last, so a run that is aborted or fails leaves none, and the next begins again with the first
 * note.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import * as z from 'zod'
import { foldQuote } from '../../shared/findQuote.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { ObligationCandidate } from '../../shared/records/tasks.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { statementFingerprint } from '../StatementFingerprints.ts'
import type { TaskSuggestions } from './TaskSuggestions.ts'

interface Needs {
  workspace: string
  memory: MemoryRepository
  suggestions: Pick<TaskSuggestions, 'promoteCandidates'>
  clock: { now(): Date }
  signal: AbortSignal
}

const markerSchema = z.object({ completedAt: z.string() })

/** Suggests what still stands unticked in notes about commitments, once for each workspace. */
export class LegacyTaskScan {
  #needs: Needs
  #marker: string

  constructor(needs: Needs) {
    this.#needs = needs
    this.#marker = join(needs.workspace, '.tav', 'obligations', 'legacy-scan.json')
  }

  async completed() {
    // A failed read counts as no marker, so the scan runs again instead of being skipped for good.
    const marker = await readRecordFile(this.#marker, markerSchema).catch(() => undefined)
    return marker !== undefined
  }

  /** Answers how many suggestions came of it. */
  async scanOnce() {
    if (await this.completed()) return 0
    const { memory, suggestions, clock, signal } = this.#needs
    const concerned = (await memory.list()).filter(isAboutCommitments)
    let staged = 0
    for await (const documents of memory.readByBatch(concerned))
      for (const document of documents) {
        // Checked before each note: an abort lets the note in hand finish, but no other begins.
        signal.throwIfAborted()
        const now = clock.now().toISOString()
        const items = uncheckedLines(document.markdown).map((line) => ({
          candidate: toCandidate(line, document, now),
          autoAccept: false,
        }))
        const results = await suggestions.promoteCandidates(items)
        staged += results.filter(({ status }) => status === 'queued').length
      }
    // Catches an abort during the last note, before the marker would end all later scans.
    signal.throwIfAborted()
    const completedAt = clock.now().toISOString()
    await writeJsonAtomically(this.#marker, { schemaVersion: 1, completedAt, staged })
    return staged
  }
}

function isAboutCommitments({ path, frontmatter }: Pick<MemoryDocument, 'path' | 'frontmatter'>) {
  const { recordRole, role } = frontmatter
  // A task's own note is no source of suggestions, even when it lies in a commitments folder.
  if (recordRole === 'obligation') return false
  const roles = [recordRole, role].filter((name) => typeof name === 'string')
  if (roles.join(' ').toLowerCase().includes('commitment')) return true
  // Here a folder or file must bear the whole name: 'Notes/Commitments/2029.md' counts, 'Notes/Old
  // commitments.md' doesn't.
  return /(?:^|\/)commitments?(?:\/|\.md$)/i.test(path)
}

interface ChecklistLine {
  line: string
  text: string
}

function uncheckedLines(markdown: string): ChecklistLine[] {
  return markdown.split(/\r?\n/).flatMap((line) => {
    const text = /^\s*[-*]\s+\[\s\]\s+(.+)$/.exec(line)?.[1]
    // A tab, say, has no place in the text of a task.
    const readable = text?.replace(/[\u0000-\u001f]+/g, ' ').trim()
    // Longer lines are dropped, not cut. The line itself goes along for the quote, so '- [ ]
    // Call\tAda' gives the text 'Call Ada' while the quote keeps its tab.
    return readable && readable.length <= 500 ? { line: line.trim(), text: readable } : []
  })
}

/**
 * The ids are new at each call, but the fingerprint is made from the line and the note's id. A
 * line met again after an interrupted run can thus be recognized as the same source.
 */
function toCandidate(
  { line, text }: ChecklistLine,
  { id, revision, title, createdAt, updatedAt }: MemoryDocument,
  now: string,
): ObligationCandidate {
  // The scan's own time stands in only when the note has neither a creation nor a change time.
  const occurredAt = createdAt ?? updatedAt ?? now
  return {
    schemaVersion: 1,
    candidateId: randomUUID(),
    draft: {
      text,
      scope: 'personal',
      direction: 'self_assigned',
      counterparty: null,
      project: null,
      committedAt: occurredAt,
      due: null,
      scheduledFor: null,
      sources: [
        {
          sourceId: randomUUID(),
          kind: 'legacy-memory',
          occurredAt,
          quote: line.slice(0, 2000),
          label: title.trim().slice(0, 300),
          fingerprint: statementFingerprint({ sentence: foldQuote(line), origin: id }),
          connectorId: null,
          providerId: null,
          providerItemId: null,
          documentId: id,
          documentRevision: revision,
        },
      ],
    },
    confidence: 'review',
    reviewReasons: ['legacy-memory'],
    createdAt: now,
  }
}
