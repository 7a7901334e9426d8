/*
 * Holds the record of each workspace in memory after loading it from its encrypted file at first
 * use. Reads and changes of one workspace pass through the same queue, so a change starts from
 * what the one before it stored. Records are handed out as they lie in memory, so callers must not
 * alter them.
 */
import { join } from 'node:path'
import type * as z from 'zod'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { removeUnfinishedWrites } from '../../shared/node/storage/unfinishedWrites.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { fileNameFor } from './fileNameFor.ts'

/** One encrypted record for each workspace. Read once, since attachments can make it large. */
export class WorkspaceRecords<Schema extends z.ZodType> {
  #folder: string
  #files: EncryptedFiles
  #schema: Schema
  /**
   * Shared by the workspaces that have no file yet, so altering it in place would show in all of
   * them.
   */
  #empty: z.output<Schema>
  #records = new Map<string, z.output<Schema>>()
  #turns = new KeyedSerialQueue()

  constructor(folder: string, files: EncryptedFiles, schema: Schema, empty: z.output<Schema>) {
    this.#folder = folder
    this.#files = files
    this.#schema = schema
    this.#empty = empty
  }

  read(workspaceId: string) {
    return this.#turns.run(workspaceId, () => this.#load(workspaceId))
  }

  /**
   * Stores the record that the change makes, and answers what the change answers beside it. When the
   * writing fails, the record stays as it was.
   */
  change<Answer>(
    workspaceId: string,
    change: (record: z.output<Schema>) => [changed: z.output<Schema>, answer: Answer],
  ) {
    return this.#turns.run(workspaceId, async () => {
      const record = await this.#load(workspaceId)
      const [changed, answer] = change(record)
      // Compared by identity: a change that altered the record in place and returned it would
      // never reach the file.
      if (changed !== record) {
        await this.#files.write(this.#fileOf(workspaceId), this.#schema.parse(changed))
        this.#records.set(workspaceId, changed)
      }
      return answer
    })
  }

  async #load(workspaceId: string) {
    const known = this.#records.get(workspaceId)
    if (known) return known
    await removeUnfinishedWrites(this.#folder, nameOf(workspaceId))
    const stored = await this.#files.read(this.#fileOf(workspaceId))
    // A record that fails the schema isn't remembered, so the next call reads the file again.
    const record = stored === undefined ? this.#empty : this.#schema.parse(stored)
    this.#records.set(workspaceId, record)
    return record
  }

  #fileOf(workspaceId: string) {
    return join(this.#folder, nameOf(workspaceId))
  }
}

function nameOf(workspaceId: string) {
  return `${fileNameFor(workspaceId)}.enc`
}
