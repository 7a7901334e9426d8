import { join } from 'node:path'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import {
  type ContentPulseState,
  contentPulseStateSchema,
  defaultContentPulseState,
} from '../../shared/records/contentPulse.ts'
import type { WorkspaceWriteCoordinator } from '../../workspace/coordination/WorkspaceWriteCoordinator.ts'

/** The user's posts and their figures, in `.tav/linkedin-content-pulse` of the workspace. */
export class ContentPulseStore {
  #workspace: string
  #writes: Pick<WorkspaceWriteCoordinator, 'run'>
  #file: RecordFile<typeof contentPulseStateSchema>

  constructor(workspacePath: string, writes: Pick<WorkspaceWriteCoordinator, 'run'>) {
    const path = join(workspacePath, productFolder, 'linkedin-content-pulse', 'state.json')
    this.#workspace = workspacePath
    this.#writes = writes
    this.#file = new RecordFile(path, contentPulseStateSchema)
  }

  async read() {
    return (await this.#file.read()) ?? defaultContentPulseState()
  }

  /** Changes the state in place. What the change or the guard raises leaves the file as it is. */
  async update(change: (state: ContentPulseState) => void, guard?: WriteCheck) {
    await this.#writes.run(this.#workspace, () =>
      this.#file.update((stored) => {
        const state = structuredClone(stored) ?? defaultContentPulseState()
        change(state)
        state.revision += 1
        return state
      }, guard),
    )
  }
}
