import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { systemErrorCode } from '../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'
import { type SetupDraft, setupDraftSchema } from '../shared/records/setupJourney.ts'
import { removeFileSafely } from '../shared/storage/removeFileSafely.ts'
import { writeJsonAtomically } from '../shared/storage/writeFileAtomically.ts'

/** Keeps what the user answers before there is a workspace to keep it in. */
export class SetupDraftStore {
  #file: string
  #queue = new KeyedSerialQueue()

  constructor(userData: string) {
    this.#file = join(userData, 'setup-draft.json')
  }

  /** Null when there is none. Fails for a damaged one: the answers may still be rescued. */
  read() {
    return this.#queue.run('draft', async () => {
      try {
        return setupDraftSchema.parse(JSON.parse(await readFile(this.#file, 'utf8')))
      } catch (error) {
        if (systemErrorCode(error) === 'ENOENT') return null
        throw error
      }
    })
  }

  write(draft: SetupDraft) {
    return this.#queue.run('draft', () =>
      writeJsonAtomically(this.#file, setupDraftSchema.parse(draft)),
    )
  }

  clear() {
    return this.#queue.run('draft', () => removeFileSafely(this.#file))
  }
}
