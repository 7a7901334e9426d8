import { randomUUID } from 'node:crypto'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { ProductError } from '../shared/errors/ProductError.ts'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'
import { productFolder } from '../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import { type SetupJourney, setupJourneySchema } from '../shared/records/setupJourney.ts'

/** Keeps the setup journey of one workspace; every change starts from the latest record. */
export class SetupStateStore {
  #folder: string
  #file: string
  #queue = new KeyedSerialQueue()
  #closed = false

  constructor(workspace: string) {
    this.#folder = join(workspace, productFolder, 'setup', 'v2')
    this.#file = join(this.#folder, 'state.json')
  }

  /** Null when there is no record, and once the store is closed. */
  async read() {
    return this.#closed ? null : this.#inOrder(() => this.#load())
  }

  /** Stores the record unless there is one already; answers the one that counts. */
  initialize(journey: SetupJourney) {
    return this.#inOrder(async () => (await this.#load()) ?? this.#save(journey))
  }

  /** Writes nothing when the change leaves the record as it was. */
  update(change: (journey: SetupJourney) => SetupJourney) {
    return this.#inOrder(async () => {
      const stored = await this.#load()
      if (!stored)
        throw new ProductError('not-found', 'The setup journey has not been initialized.')
      const changed = change(stored)
      return JSON.stringify(changed) === JSON.stringify(stored) ? stored : this.#save(changed)
    })
  }

  /** Ends when the work asked for so far has ended. */
  async close() {
    this.#closed = true
    await this.#queue.run('state', () => {})
  }

  async #inOrder<T>(work: () => Promise<T>) {
    if (this.#closed) throw new ProductError('runtime-unavailable', 'Setup state is closed.')
    return this.#queue.run('state', work)
  }

  async #load() {
    try {
      return (await readRecordFile(this.#file, setupJourneySchema)) ?? null
    } catch (error) {
      if (!(error instanceof SyntaxError || error instanceof z.ZodError)) throw error
      await this.#setAside()
      return null
    }
  }

  /** A damaged record must not block setup for ever, and is kept for whoever looks into it. */
  async #setAside() {
    try {
      await rename(this.#file, join(this.#folder, `state.corrupt-${randomUUID()}.json`))
    } catch (error) {
      if (systemErrorCode(error) !== 'ENOENT') throw error
    }
  }

  async #save(journey: SetupJourney) {
    const valid = setupJourneySchema.parse(journey)
    await writeJsonAtomically(this.#file, valid)
    return valid
  }
}
