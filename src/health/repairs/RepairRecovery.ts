import { join } from 'node:path'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { removeFileSafely } from '../../shared/node/storage/removeFileSafely.ts'
import type { MutationJournal } from '../../shared/records/memoryChanges.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { MemoryHealthWorkerClient } from '../worker/MemoryHealthWorkerClient.ts'
import { ManagedFiles } from './ManagedFiles.ts'
import { RepairUnderWay, readInterruptedRepair } from './RepairUnderWay.ts'

interface Needs {
  workspace: string
  deviceKey: string
  memory: MemoryRepository
  worker: Pick<MemoryHealthWorkerClient, 'repair'>
}

/** Takes back what repairs have changed, whatever made them stop. */
export class RepairRecovery {
  readonly managedFiles: ManagedFiles
  #needs: Needs
  /** Where the repair under way notes its changes. */
  #notesPath: string

  constructor(needs: Needs) {
    const { workspace, deviceKey } = needs
    this.#needs = needs
    this.managedFiles = new ManagedFiles(workspace)
    this.#notesPath = join(workspace, productFolder, 'health', deviceKey, 'repair-under-way.jsonl')
  }

  begin(repair: { receiptId: string; findingFingerprint: string }) {
    return RepairUnderWay.begin(this.#notesPath, repair)
  }

  /** Takes back what a crash left of the last repair. Answers whether there was anything. */
  async recover() {
    const interrupted = await readInterruptedRepair(this.#notesPath)
    if (!interrupted) return false
    const { receiptId, tokens } = interrupted
    // The crash may have come after its receipt was written: then all was done.
    const isDone = await this.#needs.worker.repair(receiptId).then(
      ({ status }) => status === 'succeeded',
      () => false,
    )
    if (!isDone) await this.takeBack(tokens)
    await removeFileSafely(this.#notesPath)
    return !isDone
  }

  /**
   * Undoes changes, newest first, where nobody has edited since. The journal refuses nothing: what made
   * the repair stop, such as a conversation that began, must not keep half of it in the documents.
   */
  takeBack(undoTokens: string[]) {
    const { memory } = this.#needs
    const newestFirst = undoTokens.toReversed()
    const undo = async () => {
      const undone = await memory.undoUnchanged(
        newestFirst.filter((token) => !ManagedFiles.owns(token)),
      )
      for (const token of newestFirst.filter(ManagedFiles.owns))
        undone.kept.push(...(await this.managedFiles.undo(token)))
      return undone
    }
    return memory.withWrite(() => memory.withMutationJournal(refusingNothing, undo))
  }
}

/** Still tells the journal of the routine, if there is one, what happens. */
function refusingNothing(outer: MutationJournal | undefined): MutationJournal {
  return {
    async prepare(effect) {
      try {
        await outer?.prepare(effect)
      } catch {}
    },
    async committed(mutation) {
      try {
        await outer?.committed(mutation)
      } catch {}
    },
  }
}
