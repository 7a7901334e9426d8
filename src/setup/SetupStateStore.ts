import { randomUUID } from 'node:crypto'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { ifPresent } from '../shared/errors/ifPresent.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { manifestFile, productFolder } from '../shared/memory/workspaceLayout.ts'
import { pathExists } from '../shared/node/storage/pathExists.ts'
import { RecordFile } from '../shared/node/storage/RecordFile.ts'
import { type SetupJourney, setupJourneySchema } from '../shared/records/setupJourney.ts'

/** Keeps the setup journey of one workspace; every change starts from the latest record. */
export class SetupStateStore {
  #workspace: string
  #file: RecordFile<typeof setupJourneySchema>
  #closed = false

  constructor(workspace: string) {
    this.#workspace = workspace
    const folder = join(workspace, productFolder, 'setup', 'v2')
    this.#file = new RecordFile(join(folder, 'state.json'), setupJourneySchema, {
      setAside: () => setAside(folder),
    })
  }

  /** Null when there is no record, and once the store is closed. */
  async read() {
    return this.#closed ? null : ((await this.#file.read()) ?? null)
  }

  /** Stores the record unless there is one already; answers the one that counts. */
  initialize(journey: SetupJourney) {
    return this.#change((stored) => stored ?? journey)
  }

  /** Writes nothing when the change leaves the record as it was. */
  update(change: (journey: SetupJourney) => SetupJourney) {
    return this.#change((stored) => {
      if (stored) return change(stored)
      throw new ProductError('not-found', 'The setup journey has not been initialized.')
    })
  }

  /** Ends when the work asked for so far has ended. */
  async close() {
    this.#closed = true
    await this.#file.settled()
  }

  async #change(change: (stored: SetupJourney | undefined) => SetupJourney) {
    if (this.#closed) throw new ProductError('runtime-unavailable', 'Setup state is closed.')
    return this.#file.update(change, () => this.#assertThere())
  }

  /**
   * Written all the same, the record would take the place of a workspace that is only away, or keep
   * one whose files are just being deleted.
   */
  async #assertThere() {
    if (await pathExists(join(this.#workspace, productFolder, manifestFile))) return
    throw new ProductError('not-found', 'The workspace folder is no longer at its place.')
  }
}

/** A damaged record must not block setup for ever, and is kept for whoever looks into it. */
async function setAside(folder: string) {
  const kept = join(folder, `state.corrupt-${randomUUID()}.json`)
  await ifPresent(rename(join(folder, 'state.json'), kept))
}
