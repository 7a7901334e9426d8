/*
 * Carries JSON messages both ways between this process and a child program, one a line over the
 * child's stdin and stdout. Requests, notices and our own answers leave through `#send`; incoming
 * pieces pass `#read`, are cut into lines and reach `#receive`, which tells answers to pending
 * requests from what the program asks or reports. Pending requests wait in a map by id until an
 * answer, a timeout or the closing settles them. Failures of the connection end in `dispose`,
 * which rejects what still waits, emits `closed` and ends the child.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { asMap } from '../../shared/asMap.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { toWellFormed } from '../toWellFormed.ts'
import { LineReader } from './LineReader.ts'

export type RpcParameters = Record<string, unknown>

/** Answers what the program asks of us. */
export type RpcRequestHandler = (method: string, parameters: RpcParameters) => unknown

/**
 * The method is kept so that a refusal can be read in its light. Whoever settles the request also
 * clears its timer.
 */
interface PendingRequest {
  method: string
  resolve(result: unknown): void
  reject(failure: Error): void
  timer: NodeJS.Timeout
}

interface Notices {
  notification: [method: string, parameters: RpcParameters]
  closed: []
}

/**
 * Bytes that may be held back for a line that has not ended. One more and the reader throws, which
 * closes the connection.
 */
const longestLine = 32 * 1024 * 1024
const requestLimit = 45_000
const lifeSignLimit = 15_000
/** How long a program may leave its input unread: messages wait for it meanwhile. */
const drainLimit = 45_000
const exitLimit = 3000

/** Speaks JSON-RPC with a child process, one message a line. Once closed, it stays closed. */
export class JsonRpcStdioClient extends EventEmitter<Notices> {
  #child: ChildProcessWithoutNullStreams
  #version: { jsonrpc?: '2.0' }
  #lines = new LineReader(longestLine)
  #sequence = 0
  #pending = new Map<number, PendingRequest>()
  #answer: RpcRequestHandler | null = null
  #closed = false
  /** How many pieces have come. */
  #heard = 0
  /**
   * Runs from the first write that finds the buffer full until the next `drain`.
   */
  #drainTimer: NodeJS.Timeout | undefined

  constructor(child: ChildProcessWithoutNullStreams, { jsonRpc = false } = {}) {
    super()
    this.#child = child
    this.#version = jsonRpc ? { jsonrpc: '2.0' } : {}
    child.stdout.on('data', (piece: Buffer) => this.#read(piece))
    // Unread, it would fill its pipe and stop the program.
    child.stderr.resume()
    child.stdin.on('drain', () => this.#stopDrainTimer())
    // Without a listener, an `error` event would be thrown and could end this process.
    child.stdin.on('error', () => this.dispose())
    child.on('error', () => this.dispose())
    child.on('exit', () => this.dispose())
  }

  setRequestHandler(handler: RpcRequestHandler) {
    this.#answer = handler
  }

  request(method: string, parameters: RpcParameters = {}, timeoutMs = requestLimit) {
    return new Promise<unknown>((resolve, reject) => {
      // Thrown inside the promise's executor, this reaches the caller as a rejection, not as an
      // exception.
      if (this.#closed) throw stoppedError()
      const id = ++this.#sequence
      const heard = this.#heard
      const timer = setTimeout(() => {
        // An answer that comes after this finds no entry and is dropped.
        this.#pending.delete(id)
        reject(unavailable('The ChatGPT runtime did not respond in time.'))
        // Silence counts only after a full wait of 45 s in which no piece came at all. The
        // question itself waits just 15 s, so its own timeout can't ask again.
        if (timeoutMs >= requestLimit && this.#heard === heard) void this.#askForLife()
      }, timeoutMs)
      this.#pending.set(id, { method, resolve, reject, timer })
      this.#send({ id, method, params: parameters })
    })
  }

  notify(method: string, parameters: RpcParameters = {}) {
    this.#send({ method, params: parameters })
  }

  get isClosed() {
    return this.#closed
  }

  /** Ends the program, too. */
  dispose() {
    // Killing the child brings its `exit` event, which calls this again; the flag is set before
    // anything else happens.
    if (this.#closed) return
    this.#closed = true
    this.#stopDrainTimer()
    for (const { timer, reject } of this.#pending.values()) {
      clearTimeout(timer)
      reject(stoppedError())
    }
    this.#pending.clear()
    this.emit('closed')
    endProgram(this.#child)
  }

  /**
   * Only the mailbox that it was to read may be silent, and other work go on. One that can't even tell
   * who is signed in hangs: the next use starts another.
   */
  async #askForLife() {
    const heard = this.#heard
    await this.request('account/read', { refreshToken: false }, lifeSignLimit).catch(() => {})
    // A refusal is a sign of life, too: what counts is that some piece came. A mute program is
    // thus ended after about 60 s, 45 for the request and 15 for this.
    if (this.#heard === heard) this.dispose()
  }

  #send(message: object) {
    if (this.#closed) return
    // JSON escapes line feeds within strings, so a message can't break into two lines.
    const line = JSON.stringify(toWellFormed({ ...this.#version, ...message }))
    // `false` means only that the buffer is full: the message is queued, not lost. Later full
    // writes don't restart the timer.
    if (this.#child.stdin.write(`${line}\n`)) return
    this.#drainTimer ??= setTimeout(() => this.dispose(), drainLimit)
  }

  #stopDrainTimer() {
    clearTimeout(this.#drainTimer)
    // Must be emptied, or `??=` would not start a timer the next time.
    this.#drainTimer = undefined
  }

  #read(piece: Buffer) {
    if (this.#closed) return
    this.#heard++
    try {
      for (const line of this.#lines.read(piece)) {
        // A line that is not JSON throws and closes the connection. JSON that is no map becomes
        // `{}`, which matches no request and is ignored.
        if (/\S/.test(line)) this.#receive(asMap(JSON.parse(line)) ?? {})
      }
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure, { stage: 'transport' })
      this.dispose()
    }
  }

  #receive({ id, method, params, result, error }: Record<string, unknown>) {
    // Looked at before the id, since both sides number their own requests: the program's request 1
    // must not be taken for the answer to ours.
    if (typeof method === 'string') {
      const parameters = asMap(params) ?? {}
      if (id == null) this.#pass(method, parameters)
      else void this.#answerRequest(id, method, parameters)
      return
    }
    const request = this.#pending.get(id as number)
    if (!request) return
    this.#pending.delete(id as number)
    clearTimeout(request.timer)
    if (error == null) request.resolve(result)
    else request.reject(refusal(request.method, error))
  }

  #pass(method: string, parameters: RpcParameters) {
    try {
      this.emit('notification', method, parameters)
    } catch (failure) {
      // Only one listener's work is spoilt, not the connection of all.
      diagnostics.capture('runtime.failed', failure)
    }
  }

  async #answerRequest(id: unknown, method: string, parameters: RpcParameters) {
    try {
      // Thrown within the `try`, so the program gets an error answer instead of waiting.
      if (!this.#answer) {
        throw new ProductError('unsupported', 'This runtime request is not supported.')
      }
      this.#send({ id, result: await this.#answer(method, parameters) })
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure)
      const message = 'Tavrin could not complete this request.'
      this.#send({ id, error: { code: -32603, message } })
    }
  }
}

/** A program that does not end by itself is killed, at the latest when Tavrin ends. */
function endProgram(child: ChildProcessWithoutNullStreams) {
  if (child.exitCode !== null || child.signalCode !== null) return
  child.stdin.destroy()
  child.kill()
  const kill = () => child.kill('SIGKILL')
  // `unref` lets this process end before the 3 s are over; the `exit` listener then does the
  // killing.
  const timer = setTimeout(kill, exitLimit).unref()
  process.once('exit', kill)
  // Takes the listener off `process` again, or one would stay behind for each program started.
  child.once('exit', () => {
    clearTimeout(timer)
    process.off('exit', kill)
  })
}

function refusal(method: string, error: unknown) {
  const { code, message } = asMap(error) ?? {}
  const cause = new Error(typeof message === 'string' ? message : 'No reason given', {
    cause: code,
  })
  // Only this refusal of `thread/resume` means a lost history; the same code with another text is
  // an ordinary rejection.
  const isSessionGone =
    method === 'thread/resume' &&
    code === -32600 &&
    cause.message.startsWith('no rollout found for thread id ')
  return isSessionGone
    ? new ProductError(
        'not-found',
        'The native conversation history is unavailable.',
        {},
        { cause },
      )
    : unavailable('The ChatGPT runtime rejected the request.', cause)
}

function stoppedError() {
  return unavailable('The ChatGPT runtime stopped. Reconnect to continue.')
}

function unavailable(message: string, cause?: Error) {
  return new ProductError('runtime-unavailable', message, {}, { cause })
}
