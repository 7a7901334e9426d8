import { pathExists } from '../../shared/node/storage/pathExists.ts'

interface Handlers {
  onLost(): void
  /** May fail while the folder is still being copied back; it is then called again. */
  onReturn(): Promise<void>
}

const checkMs = 2000
const pauseAfterFailureMs = 15_000

/** Learns that a folder has gone, as with an unplugged disk, and when it is back. */
export class FolderPresence {
  #folder: string
  #handlers: Handlers
  #timer: NodeJS.Timeout | undefined
  #isLost = false
  isClosed = false

  constructor(folder: string, handlers: Handlers) {
    this.#folder = folder
    this.#handlers = handlers
    this.#checkIn(checkMs)
  }

  close() {
    this.isClosed = true
    clearTimeout(this.#timer)
  }

  #checkIn(delayMs: number) {
    if (this.isClosed) return
    this.#timer = setTimeout(() => {
      this.#check().then(
        () => this.#checkIn(checkMs),
        () => this.#checkIn(pauseAfterFailureMs),
      )
    }, delayMs)
    this.#timer.unref()
  }

  async #check() {
    const isThere = await pathExists(this.#folder)
    if (this.isClosed || isThere !== this.#isLost) return
    if (isThere) await this.#handlers.onReturn()
    else this.#handlers.onLost()
    this.#isLost = !isThere
  }
}
