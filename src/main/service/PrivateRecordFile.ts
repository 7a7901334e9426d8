import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type * as z from 'zod'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { writeFileAtomically } from '../../shared/storage/writeFileAtomically.ts'

/** One record in a file that only this computer's user may read. */
export class PrivateRecordFile<Schema extends z.ZodType> {
  #path: string
  #schema: Schema

  constructor(path: string, schema: Schema) {
    this.#path = path
    this.#schema = schema
  }

  /** Nothing while there is no file; a damaged one fails, so that it is not taken for none. */
  async load(): Promise<z.output<Schema> | undefined> {
    const text = await readFile(this.#path, 'utf8').catch((failure) => {
      if (systemErrorCode(failure) === 'ENOENT') return undefined
      throw failure
    })
    return text === undefined ? undefined : this.#schema.parse(JSON.parse(text))
  }

  async save(record: z.output<Schema>) {
    const text = JSON.stringify(this.#schema.parse(record))
    await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 })
    await writeFileAtomically(this.#path, text)
  }
}
