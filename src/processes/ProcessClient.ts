import type * as z from 'zod'
import type { DesktopServices, Remove } from '../platform/Desktop.ts'
import { ProductError } from '../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../shared/errors/storageErrors.ts'
import { Notices } from '../shared/Notices.ts'
import {
  type EventSchema,
  type MessageFromProcess,
  type MessageToProcess,
  messageFromProcessSchema,
  type ProcessEvent,
  type ProcessProtocol,
  type ProcessRequest,
  type ProgressSchema,
  type RequestEntry,
  type RequestSchema,
  type ResponseSchema,
} from '../shared/processProtocol.ts'
import { whileWanted } from '../shared/whileWanted.ts'
import { BackgroundProcess, type ProcessOptions } from './BackgroundProcess.ts'

interface ClientOptions<P> extends ProcessOptions {
  protocol: P
  /** How long an answer may take, unless its request says otherwise. */
  timeLimitMs: number
  /** A process that answers too late is taken for hung, and ended. */
  endWhenLate?: boolean
  /** Ends a process that has had nothing to do for so long. */
  idleMs?(): number
  /** What a new process must be asked before anybody else asks. */
  initialize?(ask: Ask<P>): Promise<unknown>
}

type Ask<P> = <Name extends ProcessRequest<P>>(
  name: Name,
  request: z.input<RequestSchema<P, Name>>,
  options?: AskOptions<z.output<ProgressSchema<P, Name>>>,
) => Promise<z.output<ResponseSchema<P, Name>>>

interface AskOptions<Progress> {
  /** Lets the caller go at once, and tells the process. */
  signal?: AbortSignal
  timeLimitMs?: number
  onProgress?(progress: Progress): void
}

type Failure = Extract<MessageFromProcess, { type: 'failure' }>

interface Waiting {
  resolve(value: unknown): void
  reject(failure: Error): void
  progress(value: unknown): void
}

/** Asks a background process and waits for its answers. The first request starts the process. */
export class ProcessClient<P extends ProcessProtocol> {
  #options: ClientOptions<P>
  #process: BackgroundProcess
  #waiting = new Map<string, Waiting>()
  #events = new Notices<Record<string, (value: never) => void>>()
  #openRequests = 0
  #idle: NodeJS.Timeout | undefined

  constructor(services: DesktopServices, options: ClientOptions<P>) {
    this.#options = options
    this.#process = new BackgroundProcess(options, {
      services,
      receive: (message) => this.#receive(message),
      initialize: async () => options.initialize?.(this.#ask),
      ended: (failure) => this.#failAll(failure),
    })
  }

  request: Ask<P> = async (name, request, options) => {
    options?.signal?.throwIfAborted()
    clearTimeout(this.#idle)
    this.#openRequests++
    try {
      await whileWanted(this.#process.start(), options?.signal)
      return await this.#ask(name, request, options)
    } finally {
      this.#openRequests--
      this.#endWhenIdle()
    }
  }

  on<Name extends ProcessEvent<P>>(
    event: Name,
    listener: (value: z.output<EventSchema<P, Name>>) => void,
  ): Remove {
    return this.#events.on(event, listener)
  }

  /** Ends the process; the next request starts another one. Resolves when it is gone. */
  end() {
    return this.#process.end()
  }

  /** Ends the process for good. Resolves when it is gone. */
  dispose() {
    clearTimeout(this.#idle)
    return this.#process.dispose()
  }

  #ask: Ask<P> = async (name, request, options = {}) => {
    const { signal, onProgress, timeLimitMs = this.#options.timeLimitMs } = options
    const schemas = this.#options.protocol[name] as RequestEntry
    const requestId = crypto.randomUUID()
    this.#post({ type: 'request', requestId, name, request })
    let deadline: NodeJS.Timeout | undefined
    const answer = new Promise((resolve, reject) => {
      const progress = (value: unknown) => {
        const { data, success } = schemas.progress!.safeParse(value)
        if (success) onProgress?.(data as never)
      }
      this.#waiting.set(requestId, { resolve, reject, progress })
      deadline = setTimeout(() => {
        if (this.#options.endWhenLate) this.#process.end('timed-out')
        else reject(this.#process.failure('timed-out'))
      }, timeLimitMs)
    })
    try {
      return schemas.response.parse(await whileWanted(answer, signal)) as never
    } finally {
      clearTimeout(deadline)
      // Still waiting, so it was the caller who gave up.
      if (this.#waiting.delete(requestId)) this.#post({ type: 'cancel', requestId })
    }
  }

  #post(message: MessageToProcess) {
    this.#process.post(message)
  }

  #receive(received: unknown) {
    const { data: message } = messageFromProcessSchema.safeParse(received)
    if (!message || message.type === 'ready') return
    if (message.type === 'event') return this.#announce(message.name, message.value)
    const waiting = this.#waiting.get(message.requestId)
    if (message.type === 'progress') return waiting?.progress(message.value)
    this.#waiting.delete(message.requestId)
    if (message.type === 'response') waiting?.resolve(message.value)
    else waiting?.reject(failureOf(message))
  }

  #announce(name: string, value: unknown) {
    const entry = this.#options.protocol[name]
    if (!entry || !('event' in entry)) return
    const { data, success } = entry.event.safeParse(value)
    if (success) this.#events.emit(name, data as never)
  }

  #failAll(failure: Error) {
    const waiting = [...this.#waiting.values()]
    this.#waiting.clear()
    for (const { reject } of waiting) reject(failure)
  }

  #endWhenIdle() {
    const { idleMs } = this.#options
    if (!idleMs || this.#openRequests > 0) return
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => this.#process.end(), idleMs()).unref()
  }
}

/** Whoever asked must know a full disk from a fault, since only the user can mend it. */
function failureOf({ code, message, detail, fullDiskCode }: Failure) {
  if (!fullDiskCode) return new ProductError(code, message, detail)
  return new WorkspaceSaveError(Object.assign(new Error(message), { code: fullDiskCode }))
}
