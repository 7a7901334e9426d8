import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import {
  type MutationJournal,
  type MutationRecord,
  memoryEffectSchema,
  mutationRecordSchema,
} from '../../shared/records/memoryChanges.ts'
import { finishAll } from './finishAll.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { assertMutationScopeCurrent, currentJournal } from './mutationScope.ts'
import { openInFolder, writeTextFile } from './writeTextFile.ts'

type PlannedMutation = Omit<MutationRecord, 'mutationId' | 'occurredAt'> &
  Partial<Pick<MutationRecord, 'mutationId'>>

const tokenPattern = /^[a-zA-Z0-9-]{1,200}$/

/** Whether the text can name an undo or trash record: it becomes part of a path. */
export function isToken(text: string) {
  return tokenPattern.test(text)
}

/**
 * Keeps what every change of memory needs to be undone: a record of the change, and each replaced
 * text by its revision. Nothing of it is ever deleted.
 */
export class MutationHistory {
  #productPath: MemoryFolder['productPath']

  constructor(folder: MemoryFolder) {
    this.#productPath = (...segments) => folder.productPath(...segments)
  }

  /**
   * Records a change that is about to be made: were it recorded afterwards, a full disk or a crash
   * could leave one that nobody can undo. The journal of routine work may refuse it; the record that
   * is left then belongs to no change, as after a crash.
   */
  async prepare(planned: PlannedMutation): Promise<MutationRecord> {
    const prepared = {
      ...planned,
      mutationId: planned.mutationId ?? randomUUID(),
      occurredAt: new Date().toISOString(),
    }
    const journal = currentJournal()
    await finishAll([
      journal && announce(journal, prepared),
      journal && this.appendLedger('mutation-intent', prepared, { isDurable: false }),
      writeTextFile(this.#recordPath(prepared.mutationId), JSON.stringify(prepared, null, 2)),
    ])
    await assertMutationScopeCurrent()
    return prepared
  }

  /** Tells that a prepared change was made. */
  async confirm(prepared: MutationRecord): Promise<MemoryMutation> {
    const mutation = mutationResult(prepared)
    await finishAll([this.appendLedger('mutation', prepared), confirmToJournal(mutation)])
    return mutation
  }

  /** The record of a change, or nothing when there is none with this token. */
  async find(token: string) {
    return isToken(token)
      ? readRecordFile(this.#recordPath(token), mutationRecordSchema)
      : undefined
  }

  /** Keeps a text before it is replaced. */
  async retain(revision: string, text: string) {
    if (sha256Hex(text) !== revision) {
      const message = 'Memory changed before its original version could be saved.'
      throw new ProductError('conflict', message)
    }
    const path = this.#contentPath(revision)
    const kept = await readFile(path).catch(() => undefined)
    // A damaged copy is as good as none.
    if (!kept || sha256Hex(kept) !== revision) await writeTextFile(path, text)
  }

  /** The text that had this revision. */
  async readContent(revision: string) {
    const text = await readFile(this.#contentPath(revision), 'utf8')
    if (sha256Hex(text) === revision) return text
    const message = 'The saved original version could not be verified.'
    throw new ProductError('uncertain-outcome', message, { revision })
  }

  /**
   * Adds a line to the account of everything that was done. Only people read it, so a line that cannot
   * be written makes no change fail. One that is not durable is safe with the next that is.
   */
  async appendLedger(type: string, value: unknown, { isDurable = true } = {}) {
    const entry = { schemaVersion: 1, type, value, occurredAt: new Date().toISOString() }
    try {
      const file = await openInFolder(this.#productPath('actions', 'ledger.jsonl'), 'a+')
      try {
        const { size } = await file.stat()
        const { buffer } = await file.read(Buffer.from('\n'), 0, 1, Math.max(size - 1, 0))
        // A crash or a full disk may have left half a line, which would spoil this one, too.
        const start = buffer.toString() === '\n' ? '' : '\n'
        await file.appendFile(`${start}${JSON.stringify(entry)}\n`)
        if (isDurable) await file.sync()
      } finally {
        await file.close()
      }
    } catch (failure) {
      recordStorageFailure(failure)
    }
  }

  #recordPath(token: string) {
    return this.#productPath('history', 'mutations', `${token}.json`)
  }

  #contentPath(revision: string) {
    return this.#productPath('history', 'content', `${revision}.md`)
  }
}

async function announce(journal: MutationJournal, prepared: MutationRecord) {
  const { operation, beforePath, afterPath } = prepared
  const mutation = mutationResult(prepared)
  const effect = { operation, beforePath, afterPath, mutation, phase: 'prepared' }
  await journal.prepare(memoryEffectSchema.parse(effect))
}

async function confirmToJournal(mutation: MemoryMutation) {
  await currentJournal()?.committed(mutation)
}

/** The result of a change as callers receive it. */
export function mutationResult(record: MutationRecord): MemoryMutation {
  const { mutationId, documentId, beforePath, afterPath, occurredAt } = record
  return {
    schemaVersion: 1,
    mutationId,
    documentId,
    beforeRevision: record.beforeRevision,
    afterRevision: record.afterRevision,
    affectedPaths: [beforePath, afterPath].filter((path) => path !== null),
    undoToken: mutationId,
    occurredAt,
  }
}

/** The result of a change that changed nothing. */
export function unchangedResult({
  id,
  revision,
}: {
  id: string
  revision: string
}): MemoryMutation {
  return {
    schemaVersion: 1,
    mutationId: `noop-${randomUUID()}`,
    documentId: id,
    beforeRevision: revision,
    afterRevision: revision,
    affectedPaths: [],
    undoToken: null,
    occurredAt: new Date().toISOString(),
  }
}
