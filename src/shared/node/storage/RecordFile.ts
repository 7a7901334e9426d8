import { dirname, resolve } from 'node:path'
import * as z from 'zod'
import { isSameJson } from '../../isSameJson.ts'
import { KeyedSerialQueue } from '../../KeyedSerialQueue.ts'
import { makeFolder } from './makeFolder.ts'
import { readRecordFile } from './readRecordFile.ts'
import { removeFileSafely } from './removeFileSafely.ts'
import type { WriteCheck } from './writeCheck.ts'
import { writeJsonAtomically } from './writeFileAtomically.ts'

interface Options {
  /** Makes room for a new record where the file holds none; without it, a damaged file fails. */
  setAside?(): Promise<void>
}

/** Whether what was read is no such record, while the reading itself went well. */
export function isDamage(failure: unknown) {
  return failure instanceof SyntaxError || failure instanceof z.ZodError
}

/** By path, so that two objects for one file take turns, too. */
const queue = new KeyedSerialQueue()

/**
 * One record in a file that only this computer's user may read. Everything happens in the order in
 * which it was asked for. A check raises when a change is no longer wanted: it is asked before the
 * change, before anything is written, and before the file is replaced.
 */
export class RecordFile<Schema extends z.ZodType> {
  #path: string
  #schema: Schema
  #options: Options

  constructor(path: string, schema: Schema, options: Options = {}) {
    this.#path = resolve(path)
    this.#schema = schema
    this.#options = options
  }

  /** Nothing while there is no file. */
  read() {
    return this.#inOrder(() => this.#load())
  }

  write(record: z.input<Schema>, check?: WriteCheck) {
    return this.#inOrder(() => this.#save(this.#schema.parse(record), check))
  }

  /** Answers the record that counts afterwards. Writes nothing when the change leaves it as it was. */
  update(
    change: (stored: z.output<Schema> | undefined) => z.input<Schema> | Promise<z.input<Schema>>,
    check?: WriteCheck,
  ) {
    return this.#inOrder(async () => {
      await check?.()
      const stored = await this.#load()
      const changed = this.#schema.parse(await change(stored))
      if (!isSameJson(changed, stored)) await this.#save(changed, check)
      return changed
    })
  }

  remove(check?: WriteCheck) {
    return this.#inOrder(() => removeFileSafely(this.#path, check))
  }

  /** Resolves when all that was asked for so far has ended. */
  settled() {
    return this.#inOrder(() => {})
  }

  #inOrder<T>(work: () => T | Promise<T>) {
    return queue.run(this.#path, work)
  }

  async #load() {
    try {
      return await readRecordFile(this.#path, this.#schema)
    } catch (failure) {
      if (!isDamage(failure) || !this.#options.setAside) throw failure
      await this.#options.setAside()
      return undefined
    }
  }

  async #save(record: z.output<Schema>, check?: WriteCheck) {
    await check?.()
    // What is wrong with the folder, the write itself tells best.
    await makeFolder(dirname(this.#path), 0o700).catch(() => {})
    await writeJsonAtomically(this.#path, record, check)
  }
}
