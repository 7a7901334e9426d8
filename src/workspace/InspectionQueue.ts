const pauseMs = 50

/**
 * Turns a burst of events into calm work: one inspection at a time, each key once with its latest
 * value, and a pause before each.
 */
export class InspectionQueue<Value> {
  #inspect: (key: string, value: Value, signal: AbortSignal) => Promise<unknown>
  #onFailure: (error: unknown) => void
  #pending = new Map<string, Value>()
  #stop = new AbortController()
  #started = false
  #timer: NodeJS.Timeout | undefined
  #inspection: Promise<void> | undefined

  constructor(
    inspect: (key: string, value: Value, signal: AbortSignal) => Promise<unknown>,
    onFailure: (error: unknown) => void,
  ) {
    this.#inspect = inspect
    this.#onFailure = onFailure
  }

  enqueue(key: string, value: Value) {
    if (this.#stop.signal.aborted) return
    this.#pending.set(key, value)
    this.#arm()
  }

  /** What was put in before waits for this. */
  start() {
    this.#started = true
    this.#arm()
  }

  /** Ends when the inspection under way has ended. */
  async stop() {
    this.#stop.abort()
    clearTimeout(this.#timer)
    this.#pending.clear()
    await this.#inspection
  }

  #arm() {
    const isBusy = this.#timer !== undefined || this.#inspection !== undefined
    if (!this.#started || isBusy || !this.#pending.size || this.#stop.signal.aborted) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      this.#inspection = this.#inspectNext().then(() => {
        this.#inspection = undefined
        this.#arm()
      })
    }, pauseMs)
  }

  async #inspectNext() {
    const [key, value] = this.#pending.entries().next().value!
    this.#pending.delete(key)
    try {
      await this.#inspect(key, value, this.#stop.signal)
    } catch (error) {
      if (!this.#stop.signal.aborted) this.#onFailure(error)
    }
  }
}
