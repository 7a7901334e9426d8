import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { pathExists } from '../../shared/node/storage/pathExists.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import {
  type MutationRecord,
  memoryEffectSchema,
  mutationRecordSchema,
} from '../../shared/records/memoryChanges.ts'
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

  /** Announces a change. The journal of routine work may refuse it. */
  async prepare(planned: PlannedMutation): Promise<MutationRecord> {
    const prepared = {
      ...planned,
      mutationId: planned.mutationId ?? randomUUID(),
      occurredAt: new Date().toISOString(),
    }
    const journal = currentJournal()
    if (!journal) return prepared
    const { operation, beforePath, afterPath } = prepared
    const mutation = mutationResult(prepared)
    const phase = 'prepared'
    const effect = { operation, beforePath, afterPath, mutation, phase }
    await journal.prepare(memoryEffectSchema.parse(effect))
    await this.#write(prepared)
    await this.appendLedger('mutation-intent', prepared)
    await assertMutationScopeCurrent()
    return prepared
  }

  /** Records a change that was made. */
  async record(prepared: MutationRecord): Promise<MemoryMutation> {
    await this.#write(prepared)
    await this.appendLedger('mutation', prepared)
    const mutation = mutationResult(prepared)
    await currentJournal()?.committed(mutation)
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
    if (!(await pathExists(path))) await writeTextFile(path, text)
    else if (sha256Hex(await readFile(path)) !== revision) {
      const message = 'The saved original version could not be verified.'
      throw new ProductError('uncertain-outcome', message, { revision })
    }
  }

  /** The text that had this revision. */
  async readContent(revision: string) {
    const text = await readFile(this.#contentPath(revision), 'utf8')
    if (sha256Hex(text) === revision) return text
    const message = 'The saved original version could not be verified.'
    throw new ProductError('uncertain-outcome', message, { revision })
  }

  /** Adds a line to the account of everything that was done, which only people read. */
  async appendLedger(type: string, value: unknown) {
    const path = this.#productPath('actions', 'ledger.jsonl')
    const file = await openInFolder(path, 'a')
    const { size } = await file.stat()
    try {
      const entry = { schemaVersion: 1, type, value, occurredAt: new Date().toISOString() }
      await file.appendFile(`${JSON.stringify(entry)}\n`)
      await file.sync()
    } catch (failure) {
      // On a full disk half a line may have been written, which would spoil the next one, too.
      await file.truncate(size).catch(() => {})
      throw failure
    } finally {
      await file.close()
    }
  }

  #write(record: MutationRecord) {
    const path = this.#recordPath(record.mutationId)
    return writeTextFile(path, JSON.stringify(record, null, 2))
  }

  #recordPath(token: string) {
    return this.#productPath('history', 'mutations', `${token}.json`)
  }

  #contentPath(revision: string) {
    return this.#productPath('history', 'content', `${revision}.md`)
  }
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
