/*
 * Keeps one JSON record at a fixed path, with the same schema for loading and saving.
 */
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import type * as z from 'zod'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'

/** One record in a file that only this computer's user may read. */
export class PrivateRecordFile<Schema extends z.ZodType> {
  #path: string
  #schema: Schema

  constructor(path: string, schema: Schema) {
    this.#path = path
    this.#schema = schema
  }

  load() {
    return readRecordFile(this.#path, this.#schema)
  }

  async save(record: z.output<Schema>) {
    // Parsing precedes every disk access, so an invalid record leaves the stored file alone.
    const text = JSON.stringify(this.#schema.parse(record))
    // The mode applies to folders created here; an existing one keeps its own.
    await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
    await writeFileAtomically(this.#path, text)
  }
}
