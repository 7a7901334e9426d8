import type { RunEvent } from '../shared/records/runs.ts'

/** The events of one run on their way to its one reader. */
export class RunEventQueue implements AsyncIterableIterator<RunEvent> {
  #limit: number
  #events: RunEvent[] = []
  #ended = false
  #waitingReader: ((result: IteratorResult<RunEvent>) => void) | null = null

  constructor(limit = Number.POSITIVE_INFINITY) {
    this.#limit = limit
  }

  /** The reader has fallen behind by the whole limit: the run should end. */
  get isFull() {
    return !this.#ended && !this.#waitingReader && this.#events.length >= this.#limit
  }

  push(event: RunEvent) {
    if (this.#ended) return
    if (this.#waitingReader) this.#answer({ done: false, value: event })
    else this.#events.push(event)
  }

  /** The reader still gets what is waiting, and then the last event. */
  end(lastEvent?: RunEvent) {
    if (lastEvent) this.push(lastEvent)
    this.#ended = true
    this.#answer(done)
  }

  next(): Promise<IteratorResult<RunEvent>> {
    const event = this.#events.shift()
    if (event) return Promise.resolve({ done: false, value: event })
    if (this.#ended) return Promise.resolve(done)
    return new Promise((resolve) => {
      this.#waitingReader = resolve
    })
  }

  /** The reader has left the loop. */
  return() {
    this.#events = []
    this.end()
    return Promise.resolve(done)
  }

  [Symbol.asyncIterator]() {
    return this
  }

  #answer(result: IteratorResult<RunEvent>) {
    const reader = this.#waitingReader
    this.#waitingReader = null
    reader?.(result)
  }
}

const done: IteratorReturnResult<undefined> = { done: true, value: undefined }
