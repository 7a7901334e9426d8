import { create } from 'zustand'
import type {
  ImportCandidate,
  ImportLifecycle,
  ImportProgress,
  ImportReceipt,
} from '../../../../shared/records/conversationImports.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { useAppStore } from '../../shell/state/AppStore.ts'
import { describeImportError } from './importTexts.ts'

/** The application takes no more in one batch. */
const batchSize = 100

interface ImportWorkState {
  lifecycle: ImportLifecycle
  /** Of the import under way, also of one that began before the page was opened. */
  progress: Pick<ImportProgress, 'completed' | 'total' | 'message'> | null
  /** Of the last import: one for each of its batches. */
  receipts: ImportReceipt[]
  isUndoing: boolean
  failure: string | null
}

const nothingToDo: ImportWorkState = {
  lifecycle: 'preserve',
  progress: null,
  receipts: [],
  isUndoing: false,
  failure: null,
}

/** Imports what is chosen, and takes it back, also while the user is on another page. */
class ImportWork {
  readonly use = create<ImportWorkState>()(() => nothingToDo)
  /** The import that this window has begun, and how much of it earlier batches have done. */
  #own: { done: number; total: number; isCancelled: boolean } | null = null
  #batchId: string | null = null

  constructor() {
    BridgeClient.onConversationImportProgress((progress) => this.#showProgress(progress))
    useAppStore.subscribe(({ manifest }, before) => {
      if (manifest?.workspaceId !== before.manifest?.workspaceId) this.#leaveWorkspace()
    })
  }

  chooseLifecycle(lifecycle: ImportLifecycle) {
    this.use.setState({ lifecycle })
  }

  /** All candidates are of one collection. */
  async import(candidates: ImportCandidate[]) {
    const [first] = candidates
    if (!first || this.use.getState().progress) return
    const { sourceId, containerId } = first
    const { lifecycle } = this.use.getState()
    const total = candidates.length
    const own = { done: 0, total, isCancelled: false }
    this.#own = own
    const message = 'Preparing conversation import'
    this.use.setState({ receipts: [], failure: null, progress: { completed: 0, total, message } })
    try {
      while (own.done < total && !own.isCancelled) {
        const selections = candidates
          .slice(own.done, own.done + batchSize)
          .map(({ externalConversationId }) => ({ externalConversationId, lifecycle }))
        const receipt = await BridgeClient.applyConversationImportBatch({
          sourceId,
          containerId,
          selections,
        })
        if (this.#own !== own) return
        own.done += selections.length
        own.isCancelled ||= receipt.cancelledCount > 0
        this.use.setState(({ receipts }) => ({ receipts: [...receipts, receipt] }))
      }
    } catch (error) {
      if (this.#own !== own) return
      this.#fail(error)
    }
    this.#own = null
    this.use.setState({ progress: null })
    useAppStore.getState().invalidateConversationLibrary()
  }

  /** The conversation at hand is still imported. */
  async cancel() {
    if (this.#own) this.#own.isCancelled = true
    if (this.#batchId === null) return
    try {
      await BridgeClient.cancelConversationImportBatch(this.#batchId)
    } catch (error) {
      this.#fail(error)
    }
  }

  /** Takes back all batches of the last import, the latest first. */
  async undo() {
    if (this.use.getState().isUndoing) return
    this.use.setState({ isUndoing: true, failure: null })
    try {
      for (const { batchId, undoAvailable } of this.use.getState().receipts.toReversed()) {
        if (!undoAvailable) continue
        const { undoneAt } = await BridgeClient.undoConversationImportBatch(batchId)
        this.use.setState(({ receipts }) => ({
          receipts: receipts.map((receipt) =>
            receipt.batchId === batchId ? { ...receipt, undoAvailable: false, undoneAt } : receipt,
          ),
        }))
      }
    } catch (error) {
      this.#fail(error)
    }
    this.use.setState({ isUndoing: false })
    useAppStore.getState().invalidateConversationLibrary()
  }

  forgetResult() {
    this.use.setState({ receipts: [], failure: null })
  }

  clearFailure() {
    this.use.setState({ failure: null })
  }

  #fail(error: unknown) {
    this.use.setState({ failure: describeImportError(error) })
  }

  /** What is left of the import must not go into the next one. */
  #leaveWorkspace() {
    this.#own = null
    this.#batchId = null
    this.use.setState(nothingToDo)
  }

  #showProgress({ batchId, phase, completed, total, message }: ImportProgress) {
    const isOver = phase === 'complete'
    this.#batchId = isOver ? null : batchId
    const own = this.#own
    // The user was quicker than the application.
    if (phase === 'preparing' && own?.isCancelled) void this.cancel()
    if (!own) this.use.setState({ progress: isOver ? null : { completed, total, message } })
    else if (!isOver) {
      // The user has chosen one import, whatever batches it is made of.
      const isWhole = total === own.total
      this.use.setState({
        progress: {
          completed: own.done + completed,
          total: own.total,
          message: isWhole ? message : 'Importing conversations',
        },
      })
    }
  }
}

/** Lives as long as the window: an import of several batches needs it to the end. */
export const importWork = new ImportWork()
