import { AsyncLocalStorage } from 'node:async_hooks'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import { type RunProfile, runProfileSchema } from '../../shared/records/runProfiles.ts'

interface Needs {
  /** Of this computer alone: on others the user may have chosen another AI. */
  folder: string
  /** What the user has chosen for work in the background. */
  selected(): RunProfile
  bindProfile(profile: RunProfile): Promise<RunProfile>
}

const current = new AsyncLocalStorage<RunProfile>()

/**
 * Lets a job in the background keep the AI and the account with which it was begun, also after a
 * restart and after the user has chosen another one.
 */
export class RunProfilePins {
  #needs: Needs
  #turns = new KeyedSerialQueue()
  #isClosed = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The profile of the job that this call belongs to, if it has one of its own. */
  static get current() {
    return current.getStore()
  }

  /** Runs work with this profile, and all that it starts. */
  run<T>(profile: RunProfile, work: () => T): T {
    return current.run(profile, work)
  }

  /** The profile of a job; the one that is selected now when it has none yet. */
  async capture(key: string) {
    this.#assertOpen()
    const selected = { ...this.#needs.selected() }
    return this.#inTurn(key, async (file) => {
      const pinned = await readRecordFile(file, runProfileSchema)
      if (pinned) return pinned
      // An account that can't be found now is looked for when the job runs.
      const profile = await this.#needs.bindProfile(selected).catch(() => selected)
      this.#assertOpen()
      await writeFileAtomically(file, `${JSON.stringify(profile)}\n`)
      return profile
    })
  }

  /** The next capture takes what is selected then. */
  forget(key: string) {
    return this.#inTurn(key, (file) => rm(file, { force: true }))
  }

  close() {
    this.#isClosed = true
  }

  /** Sixteen side by side: one document would wait long for the thousands of an import. */
  #inTurn<T>(key: string, work: (file: string) => Promise<T>) {
    const name = sha256Hex(key)
    return this.#turns.run(name.charAt(0), () => {
      this.#assertOpen()
      return work(join(this.#needs.folder, `${name}.json`))
    })
  }

  #assertOpen() {
    if (this.#isClosed) {
      throw new ProductError('cancelled', 'The background workspace has closed.')
    }
  }
}
