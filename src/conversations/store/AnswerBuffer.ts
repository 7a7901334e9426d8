import { groupEventsByRun } from '../../shared/conversations/groupEventsByRun.ts'
import { isFragment } from '../../shared/conversations/joinFragments.ts'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { WorkspaceSaveError } from '../../shared/errors/storageErrors.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

/** How long streamed text waits for more: each write repeats what the answer already holds. */
const patienceMs = 1000

interface Needs {
  /** Runs the work in the conversation's turn. */
  inTurn(work: () => Promise<void>): Promise<void>
  /** Stores events of one run. */
  store(events: RunEvent[]): Promise<void>
}

/** The events of one conversation's running answer on their way to the disk. */
export class AnswerBuffer {
  #needs: Needs
  #events: RunEvent[] = []
  #timer: NodeJS.Timeout | undefined
  #writing: Promise<void> | undefined

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Resolves when the event is stored, with those before it; for a streamed fragment at once. */
  add(event: RunEvent) {
    this.#events.push(event)
    if (!isFragment(event)) return this.write()
    this.#timer ??= setTimeout(() => this.write().catch(recordStorageFailure), patienceMs)
    return Promise.resolve()
  }

  /** Whatever comes until the turn has come is written together. */
  write() {
    this.#writing ??= this.#needs.inTurn(() => {
      this.#writing = undefined
      return this.writeNow()
    })
    return this.#writing
  }

  /** For who has the conversation's turn. After a failure of the disk, the next write tries again. */
  async writeNow() {
    this.#stopTimer()
    for (const { events } of groupEventsByRun(this.#events)) {
      const failure = await this.#needs.store(events).then(
        () => undefined,
        (error) => error,
      )
      // What can never be stored must not hold up all that comes later.
      if (!(failure instanceof WorkspaceSaveError)) this.#events.splice(0, events.length)
      if (failure) throw failure
    }
  }

  clear() {
    this.#stopTimer()
    this.#events = []
  }

  #stopTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
