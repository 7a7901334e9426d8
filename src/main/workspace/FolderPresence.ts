import { stat } from 'node:fs/promises'

interface Handlers {
  onLost(): void
  /** May fail while the folder is still being copied back; it is then called again. */
  onReturn(): Promise<void>
}

const checkMs = 2000
const pauseAfterFailureMs = 15_000

/**
 * Learns that a folder has gone, as with an unplugged disk, and when it or another one is in its place.
 */
export class FolderPresence {
  #folder: string
  #handlers: Handlers
  #timer: NodeJS.Timeout | undefined
  /** Which folder is there, as far as anybody was told; nothing while it is lost. */
  #known: Promise<string | undefined>
  isClosed = false

  constructor(folder: string, handlers: Handlers) {
    this.#folder = folder
    this.#known = identityOf(folder)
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
    const [known, present] = [await this.#known, await identityOf(this.#folder)]
    if (this.isClosed || present === known) return
    if (present) await this.#handlers.onReturn()
    else this.#handlers.onLost()
    this.#known = Promise.resolve(present)
  }
}

/** Tells a folder from any other one that has its path; nothing when none is there. */
async function identityOf(folder: string) {
  const status = await stat(folder, { bigint: true }).catch(() => undefined)
  // Most disks give the number of a deleted folder to the next new one, such as its own copy.
  return status && `${status.dev} ${status.ino} ${status.birthtimeNs}`
}
