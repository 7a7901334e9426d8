import { Worker } from 'node:worker_threads'
import * as z from 'zod'
import { EvidenceUnavailableError } from '../../errors/storageErrors.ts'
import { fileReaderWorkerSource } from './fileReaderWorkerSource.ts'

interface Options {
  /** Whether the last text may be remembered, to skip reading an unchanged file again. */
  advisory?: boolean
  timeLimitMs?: number
  unavailableError?: () => Error
}

interface Flight {
  file: string
  worker: Worker
  result: Promise<string | undefined>
}

interface RememberedText {
  file: string
  text: string
  revision: string
}

const answerSchema = z.union([
  z.object({ unchanged: z.string() }),
  z.object({ text: z.string(), revision: z.string() }),
  z.object({ missing: z.literal(true) }),
])

/**
 * Reads one file at a time on a thread of its own, so that a slow or disconnected drive stalls
 * neither the window nor, beyond the time limit, the caller.
 */
export class WorkerFileReader {
  #advisory: boolean
  #timeLimitMs: number
  #unavailableError: () => Error
  #flight: Flight | undefined
  #remembered: RememberedText | undefined
  #closed = false

  constructor({
    advisory = false,
    timeLimitMs = 5000,
    unavailableError = () => new EvidenceUnavailableError('storage-unavailable'),
  }: Options = {}) {
    this.#advisory = advisory
    this.#timeLimitMs = timeLimitMs
    this.#unavailableError = unavailableError
  }

  /** The file's whole text, or nothing when the file is missing. */
  async read(file: string) {
    if (this.#closed) throw this.#unavailableError()
    this.#flight ??= this.#start(file)
    if (this.#flight.file !== file) throw this.#unavailableError()
    return this.#flight.result
  }

  /** Does not wait for the thread: one that hangs on a dead drive may never end. */
  close() {
    this.#closed = true
    this.#remembered = undefined
    this.#flight?.worker.terminate().catch(() => {})
  }

  #start(file: string): Flight {
    const remembered = this.#remembered?.file === file ? this.#remembered : undefined
    const worker = new Worker(fileReaderWorkerSource, {
      eval: true,
      execArgv: [],
      workerData: { file, knownRevision: remembered?.revision },
    })
    worker.unref()
    const answer = new Promise((resolve, reject) => {
      worker.once('message', resolve)
      worker.once('error', reject)
      worker.once('exit', reject)
    })
    const result = this.#withinTimeLimit(
      answer.then(
        (answer) => this.#take(answer, file, remembered),
        () => Promise.reject(this.#unavailableError()),
      ),
    )
    const flight = { file, worker, result }
    // Not at the time limit: while a thread hangs on a dead drive, no more threads must join it.
    const end = () => {
      if (this.#flight === flight) this.#flight = undefined
    }
    answer.then(end, end)
    return flight
  }

  #take(answer: unknown, file: string, remembered: RememberedText | undefined) {
    const { data } = answerSchema.safeParse(answer)
    if (this.#closed || !data) throw this.#unavailableError()
    if ('missing' in data) {
      this.#remembered = undefined
      return undefined
    }
    if ('text' in data) {
      if (this.#advisory) this.#remembered = { file, ...data }
      return data.text
    }
    if (data.unchanged !== remembered?.revision) throw this.#unavailableError()
    return remembered.text
  }

  #withinTimeLimit<T>(reading: Promise<T>) {
    return new Promise<T>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#remembered = undefined
        reject(this.#unavailableError())
      }, this.#timeLimitMs).unref()
      reading.then(resolve, reject).finally(() => clearTimeout(timer))
    })
  }
}
