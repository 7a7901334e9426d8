import { join } from 'node:path'
import { RecordFile } from '../shared/node/storage/RecordFile.ts'
import { type SetupDraft, setupDraftSchema } from '../shared/records/setupJourney.ts'

/** Keeps what the user answers before there is a workspace to keep it in. */
export class SetupDraftStore {
  #file: RecordFile<typeof setupDraftSchema>

  constructor(userData: string) {
    this.#file = new RecordFile(join(userData, 'setup-draft.json'), setupDraftSchema)
  }

  /** Null when there is none. Fails for a damaged one: the answers may still be rescued. */
  async read() {
    return (await this.#file.read()) ?? null
  }

  write(draft: SetupDraft) {
    return this.#file.write(draft)
  }

  clear() {
    return this.#file.remove()
  }
}
