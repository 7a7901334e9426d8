import { join } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import {
  defaultLinkedInMessagesState,
  type LinkedInMessagesState,
  linkedInMessagesStateSchema,
} from '../../shared/records/linkedIn.ts'
import type { WorkspaceWriteCoordinator } from '../../workspace/coordination/WorkspaceWriteCoordinator.ts'

/** The conversations in `.tav/linkedin-messages` of the workspace, with the selected account. */
export class LinkedInMessagesStore {
  #workspace: string
  #writes: Pick<WorkspaceWriteCoordinator, 'run'>
  #file: RecordFile<typeof linkedInMessagesStateSchema>

  constructor(workspacePath: string, writes: Pick<WorkspaceWriteCoordinator, 'run'>) {
    const path = join(workspacePath, productFolder, 'linkedin-messages', 'state.json')
    this.#workspace = workspacePath
    this.#writes = writes
    this.#file = new RecordFile(path, linkedInMessagesStateSchema)
  }

  async read() {
    return (await this.#file.read()) ?? defaultLinkedInMessagesState()
  }

  /** Changes the state in place. What the change or the guard raises leaves the file as it is. */
  async update(change: (state: LinkedInMessagesState) => void, guard?: WriteCheck) {
    await this.#writes.run(this.#workspace, () =>
      this.#file.update((stored) => {
        const state = structuredClone(stored) ?? defaultLinkedInMessagesState()
        change(state)
        return state
      }, guard),
    )
  }
}

export function requireAccountReview({ accounts }: LinkedInMessagesState, profileUrl: string) {
  const review = accounts.find(({ account }) => account.profileUrl === profileUrl)
  if (review) return review
  throw new ProductError('conflict', 'Select the LinkedIn account again.')
}
