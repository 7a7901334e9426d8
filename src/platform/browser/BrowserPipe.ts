/*
 * Carries commands to the browser and brings back answers and events over one pair of streams. A
 * command gets a number and waits in a map until the answer with that number settles its promise;
 * a message without a number is an event and goes to the listeners of its session. Many sessions
 * share the pipe, told apart by their id, with undefined standing for the browser itself. When a
 * stream fails or the input closes, all waiting commands are rejected, and so is every later one.
 */
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { Notices } from '../../shared/Notices.ts'
import { decodeMessage, encodeMessage, messageLength } from './protocolMessages.ts'

type Commands = ProtocolMapping.Commands
type Parameters<M extends keyof Commands> = WithBytes<Commands[M]['paramsType'][0]>
/** The types are made for JSON, in which a file's bytes have to be text. */
type WithBytes<P> = 'body' extends keyof P ? Omit<P, 'body'> & { body?: Uint8Array } : P
type ProtocolEvents = {
  [E in keyof ProtocolMapping.Events]: (details: ProtocolMapping.Events[E][0]) => void
}

interface Pending {
  sessionId: string | undefined
  method: string
  resolve: (result: never) => void
  reject: (error: Error) => void
}

interface IncomingMessage {
  id?: number
  sessionId?: string
  method: keyof ProtocolEvents
  params: never
  result: never
  error?: { message: string }
}

/** The browser, a page or a frame at the other end of the pipe. */
export interface ProtocolSession {
  send<M extends keyof Commands>(
    method: M,
    parameters?: Parameters<M>,
  ): Promise<Commands[M]['returnType']>
  on<E extends keyof ProtocolEvents>(event: E, listener: ProtocolEvents[E]): () => void
}

/** The browser's debugging pipe. */
export class BrowserPipe implements ProtocolSession {
  #out: Writable
  #lastId = 0
  #pending = new Map<number, Pending>()
  #notices = new Map<string | undefined, Notices<ProtocolEvents>>()
  #closed = false

  constructor(input: Readable, out: Writable) {
    this.#out = out
    // Writing to a browser that has just died must not end the application.
    out.on('error', () => this.#close())
    input.on('error', () => this.#close())
    input.on('close', () => this.#close())

    let parts: Buffer[] = []
    // How many bytes must still come before it is worth looking again. With 40 bytes of a message
    // of 100 it is 60, so further chunks are only collected until those have arrived, and joined
    // once.
    let missing = 0
    input.on('data', (data: Buffer) => {
      parts.push(data)
      missing -= data.length
      if (missing > 0) return
      let bytes = parts.length === 1 ? data : Buffer.concat(parts)
      let length = messageLength(bytes)
      // One chunk may end several messages. The loop relies on `messageLength` giving more than is
      // there when the rest is empty or incomplete.
      while (length <= bytes.length) {
        this.#receive(decodeMessage(bytes) as IncomingMessage)
        bytes = bytes.subarray(length)
        length = messageLength(bytes)
      }
      parts = bytes.length > 0 ? [bytes] : []
      missing = length - bytes.length
    })
  }

  send<M extends keyof Commands>(method: M, parameters?: Parameters<M>) {
    return this.#send(undefined, method, parameters)
  }

  on<E extends keyof ProtocolEvents>(event: E, listener: ProtocolEvents[E]) {
    return this.#noticesOf(undefined).on(event, listener)
  }

  /**
   * Keeps nothing of its own: two calls with the same id share their listeners.
   */
  session(sessionId: string): ProtocolSession {
    return {
      send: (method, parameters) => this.#send(sessionId, method, parameters),
      on: (event, listener) => this.#noticesOf(sessionId).on(event, listener),
    }
  }

  #send<M extends keyof Commands>(
    sessionId: string | undefined,
    method: M,
    params?: Parameters<M>,
  ): Promise<Commands[M]['returnType']> {
    return new Promise((resolve, reject) => {
      if (this.#closed) return reject(new BrowserGoneError(method))
      const id = ++this.#lastId
      // Entered before the write, so that an answer or a closing pipe finds the command.
      this.#pending.set(id, { sessionId, method, resolve, reject })
      this.#out.write(encodeMessage({ id, sessionId, method, params }))
    })
  }

  #receive(message: IncomingMessage) {
    if (message.id === undefined) {
      // An event of a session that nobody listens to is dropped, without creating an entry for it.
      this.#notices.get(message.sessionId)?.emit(message.method, ...([message.params] as never))
      // The ended session is named in the parameters; the message's own session id is that of the
      // one reporting it. Listeners hear of the end before its calls are rejected.
      if (message.method === 'Target.detachedFromTarget') {
        this.#endSession((message.params as { sessionId: string }).sessionId)
      }
      return
    }
    // Nothing is found if the session ended before the answer came, and the answer is then
    // ignored.
    const pending = this.#pending.get(message.id)
    this.#pending.delete(message.id)
    if (message.error) {
      pending?.reject(new Error(`${pending.method}: ${message.error.message}`))
    } else {
      pending?.resolve(message.result)
    }
  }

  #noticesOf(sessionId: string | undefined) {
    const notices = this.#notices.get(sessionId) ?? new Notices<ProtocolEvents>()
    this.#notices.set(sessionId, notices)
    return notices
  }

  // The browser leaves the open calls of a closed page without an answer.
  #endSession(ended: string) {
    this.#notices.delete(ended)
    // A Map may lose the current entry while it is being iterated, so no copy is needed.
    for (const [id, { sessionId, method, reject }] of this.#pending) {
      if (sessionId !== ended) continue
      this.#pending.delete(id)
      reject(new Error(`${method}: the page was closed.`))
    }
  }

  /**
   * May run more than once, for instance on an error and then on the close; the later runs find no
   * commands left.
   */
  #close() {
    this.#closed = true
    for (const { method, reject } of this.#pending.values()) reject(new BrowserGoneError(method))
    this.#pending.clear()
  }
}

/**
 * A class of its own lets `BrowserProcess` tell an ended browser from a refused command, and wait
 * for the exit code instead of failing at once.
 */
export class BrowserGoneError extends Error {
  override name = 'BrowserGoneError'

  constructor(method: string) {
    super(`${method}: the browser has ended.`)
  }
}
