import { randomUUID } from 'node:crypto'
import type { DesktopServices } from '../../platform/Desktop.ts'
import { ProcessClient } from '../../processes/ProcessClient.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import {
  routineStoreProtocol,
  type StoreAnswer,
} from '../../shared/node/routineStore/routineStoreProtocol.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { type IssueEvidence, IssueReader } from './IssueReader.ts'
import { answeredError, processFailure, storageError } from './storeError.ts'

interface Needs {
  services: DesktopServices
  clock: SystemClock
  databasePath: string
}

interface Options extends IssueEvidence {
  /** The store as a whole can't be used now, whatever it was asked. */
  onUnavailable?(failure: unknown): void
  /** Revisions count within one stream: a process that was started anew has a new one. */
  onRevision?(change: { streamId: string; revision: number }): void
}

/** These take longer the more there is. An answer that nobody waited for would leave it in doubt. */
const longOperations = new Set(['snapshot', 'restore', 'prune', 'clearHistory', 'resetTracking'])
const longLimitMs = 10 * 60_000

/** Readers get one announcement for the changes that come together. */
const announcementMs = 50

/** Asks the routine store of one workspace, which is a process of its own. */
export class RoutineStoreClient {
  readonly store: RoutineStore
  /** The same for recovery itself, which must not wait for what it adds to the notices. */
  readonly records: RoutineStore
  /** The notices, also for those who plan recoveries. */
  readonly issues: IssueReader
  #client: ProcessClient<typeof routineStoreProtocol>
  #needs: Needs
  #options: Options
  #openRequests = 0
  #integrityFailure: unknown
  /** Settles when a move of the file is over, which all requests wait for. */
  #move: Promise<unknown> | undefined
  #stream = { id: '', revision: -1 }
  #cancelAnnouncement: (() => void) | undefined

  constructor(needs: Needs, options: Options = {}) {
    this.#needs = needs
    this.#options = options
    this.#client = new ProcessClient(needs.services, {
      program: 'routine-store-worker.js',
      title: 'Tavrin Routines',
      origin: 'routines',
      label: 'Routine storage',
      messages: { stopped: 'Routine storage has stopped.' },
      protocol: routineStoreProtocol,
      timeLimitMs: 60_000,
      maximumCrashes: Number.POSITIVE_INFINITY,
      initialize: async (ask) => this.#begin(await ask('open', needs.databasePath)),
    })
    const process = askByName((operation, args) => this.#request(operation, args))
    this.records = process
    this.issues = new IssueReader(process, options)
    this.store = Object.assign(Object.create(process), {
      issues: (workspaceId) => this.issues.list(workspaceId),
      dismissIssue: (workspaceId, dismissal) => this.issues.dismiss(workspaceId, dismissal),
    } satisfies Partial<RoutineStore>)
  }

  /** Starts the process anew after a fault. Refused while somebody waits for an answer. */
  async restart() {
    if (this.#openRequests > 0) throw storageError('storage-busy')
    this.#integrityFailure = undefined
    await this.#client.end()
    await this.store.revision()
  }

  /** Has the file moved while nobody uses it. From then on, the store is what lies in its place. */
  async moveFile(move: (databasePath: string) => Promise<void>) {
    const moved = this.#client.end().then(() => move(this.#needs.databasePath))
    this.#move = moved.catch(() => {})
    try {
      await moved
    } finally {
      this.#integrityFailure = undefined
      this.#move = undefined
    }
  }

  /** Ends the process for good. */
  dispose() {
    this.#cancelAnnouncement?.()
    this.#integrityFailure = undefined
    return this.#client.dispose()
  }

  #begin(answer: StoreAnswer) {
    this.#cancelAnnouncement?.()
    this.#cancelAnnouncement = undefined
    this.#stream = { id: randomUUID(), revision: -1 }
    if (!('failure' in answer)) return this.#observe(answer.revision)
    const failure = answeredError(answer)
    // To open a damaged database again and again would help nobody.
    if (answer.failure === 'uncertain-outcome') this.#integrityFailure = failure
    // Also a busy one: without the database nothing can be done.
    this.#options.onUnavailable?.(failure)
    throw failure
  }

  async #request(operation: string, args: unknown[]) {
    this.#openRequests++
    try {
      await this.#move
      if (this.#integrityFailure) throw this.#integrityFailure
      const limit = longOperations.has(operation) ? { timeLimitMs: longLimitMs } : {}
      const answer = await this.#client.request('run', { operation, args }, limit)
      if ('failure' in answer) throw answeredError(answer)
      this.#observe(answer.revision)
      return answer.value
    } catch (error) {
      const failure = processFailure(error)
      if (isOfWholeStore(failure)) this.#options.onUnavailable?.(failure)
      throw failure
    } finally {
      this.#openRequests--
    }
  }

  #observe(revision: number) {
    const { onRevision } = this.#options
    if (revision <= this.#stream.revision) return
    this.#stream.revision = revision
    if (!onRevision) return
    this.#cancelAnnouncement ??= this.#needs.clock.after(announcementMs, () => {
      this.#cancelAnnouncement = undefined
      const { id, revision } = this.#stream
      onRevision({ streamId: id, revision })
    })
  }
}

/** Every operation is a method that sends its own name. */
function askByName(request: (operation: string, args: unknown[]) => Promise<unknown>) {
  return new Proxy({} as RoutineStore, {
    get(_, name) {
      // Whoever awaits the store itself looks for this one.
      if (typeof name === 'symbol' || name === 'then') return undefined
      return (...args: unknown[]) => request(name, args)
    },
  })
}

function isOfWholeStore(failure: unknown) {
  if (failure instanceof WorkspaceSaveError) return failure.reason !== 'storage-busy'
  return (
    failure instanceof ProductError &&
    failure.code === 'uncertain-outcome' &&
    failure.detail.routineStorageScope !== undefined
  )
}
