import { join } from 'node:path'
import type * as z from 'zod'
import { productFolder } from '../shared/memory/workspaceLayout.ts'
import { RecordFile } from '../shared/node/storage/RecordFile.ts'
import type { WriteCheck } from '../shared/node/storage/writeCheck.ts'
import type { WorkspaceWriteCoordinator } from '../workspace/coordination/WorkspaceWriteCoordinator.ts'

export interface StatePlace {
  workspacePath: string
  writes: Pick<WorkspaceWriteCoordinator, 'run'>
}

/** What a routine keeps in the workspace, in one file that is read and written whole. */
export class StateFile<Schema extends z.ZodType> {
  #place: StatePlace
  #file: RecordFile<Schema>
  #makeEmpty: () => z.output<Schema>

  constructor(
    place: StatePlace,
    folder: string,
    schema: Schema,
    makeEmpty: () => z.output<Schema>,
  ) {
    this.#place = place
    this.#file = new RecordFile(
      join(place.workspacePath, productFolder, folder, 'state.json'),
      schema,
    )
    this.#makeEmpty = makeEmpty
  }

  async read() {
    return (await this.#file.read()) ?? this.#makeEmpty()
  }

  /** Changes the state in place. What the change or the guard raises leaves the file as it is. */
  async update(change: (state: z.output<Schema>) => void, guard?: WriteCheck) {
    const { writes, workspacePath } = this.#place
    await writes.run(workspacePath, async () => {
      const state = await this.read()
      await guard?.()
      change(state)
      await this.#file.write(state as z.input<Schema>, guard)
    })
  }
}
