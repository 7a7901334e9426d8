import { join } from 'node:path'
import { KeyedSerialQueue } from '../shared/KeyedSerialQueue.ts'
import { readRecordFile } from '../shared/node/storage/readRecordFile.ts'
import { removeFileSafely } from '../shared/node/storage/removeFileSafely.ts'
import { writeJsonAtomically } from '../shared/node/storage/writeFileAtomically.ts'
import { type SetupDraft, setupDraftSchema } from '../shared/records/setupJourney.ts'

/** Keeps what the user answers before there is a workspace to keep it in. */
export class SetupDraftStore {
  #file: string
  #queue = new KeyedSerialQueue()

  constructor(userData: string) {
    this.#file = join(userData, 'setup-draft.json')
  }

  /** Null when there is none. Fails for a damaged one: the answers may still be rescued. */
  read() {
    return this.#queue.run(
      'draft',
      async () => (await readRecordFile(this.#file, setupDraftSchema)) ?? null,
    )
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
