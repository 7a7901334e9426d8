import { groupEventsByRun } from '../../shared/conversations/groupEventsByRun.ts'
import { isFragment } from '../../shared/conversations/joinFragments.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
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
    this.#timer ??= setTimeout(() => {
      this.write().catch((error) =>
        diagnostics.capture('storage.failed', error, { stage: 'storage', outcome: 'failed' }),
      )
    }, patienceMs)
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

  /** For who has the conversation's turn. What could not be stored waits for the next write. */
  async writeNow() {
    this.#stopTimer()
    for (const { events } of groupEventsByRun(this.#events)) {
      await this.#needs.store(events)
      this.#events.splice(0, events.length)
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
