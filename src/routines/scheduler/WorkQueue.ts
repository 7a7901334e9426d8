import { runDetached } from '../../shared/node/runDetached.ts'

/**
 * Does what the scheduler decides, one thing after the other: passes, and the requests of the user
 * and of other services. A request never waits for a whole pass, only for the step under way.
 */
export class WorkQueue {
  #pass: () => Promise<void>
  #requests: (() => Promise<void>)[] = []
  #isPassWanted = false
  #run: Promise<void> | null = null

  /** The pass must not fail, and must let requests in between its steps. */
  constructor(pass: () => Promise<void>) {
    this.#pass = pass
  }

  /** Who asks while a pass waits shares it. Nobody waits for its end, which may need what they do. */
  requestPass() {
    this.#isPassWanted = true
    this.#start()
  }

  /** Must not be awaited by what runs here itself. */
  request<T>(work: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.#requests.push(() => work().then(resolve, reject))
      this.#start()
    })
  }

  get hasRequests() {
    return this.#requests.length > 0
  }

  /** Runs the waiting requests in their order. Answers whether there were any. */
  async letRequestsIn() {
    const { hasRequests } = this
    for (let work = this.#requests.shift(); work; work = this.#requests.shift()) await work()
    return hasRequests
  }

  /** Resolves when nothing is left to do. */
  async idle() {
    while (this.#run) await this.#run
  }

  #start() {
    this.#run ??= runDetached(() => this.#work()).finally(() => {
      this.#run = null
      // Somebody may have asked after the last look, and before this.
      if (this.hasRequests || this.#isPassWanted) this.#start()
    })
  }

  async #work() {
    // What is asked for in the same moment comes before the pass that it may concern.
    await null
    while ((await this.letRequestsIn()) || this.#isPassWanted) {
      if (!this.#isPassWanted) continue
      this.#isPassWanted = false
      await this.#pass()
    }
  }
}
