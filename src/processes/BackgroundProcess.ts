import type { DesktopServices, ServicePort } from '../platform/Desktop.ts'
import type { DiagnosticOrigin } from '../shared/records/diagnostics.ts'
import { killWorker, monitorWorker } from './monitorWorker.ts'
import { ProcessError, type ProcessProblem, ProcessProblems } from './ProcessError.ts'
import { withDiagnosticContext } from './withDiagnosticContext.ts'

export interface ProcessOptions {
  /** The program's file, beside the main process's own. */
  program: string
  /** As the system lists the process. */
  title: string
  /** Whose records its diagnostics are. */
  origin: DiagnosticOrigin
  /** How its failures call it, as in "Memory Health worker crashed". */
  label: string
  /** Whole sentences in place of those made with the label. */
  messages?: Partial<Record<ProcessProblem, string>>
  /** After so many crashes nothing is started any more. */
  maximumCrashes?: number
}

interface Needs {
  services: DesktopServices
  receive(message: unknown): void
  /** What a new process must be told before anybody uses it. */
  initialize?(): Promise<unknown>
  /** The process can't answer any more. The next start makes another one. */
  ended(failure: Error): void
}

/** From one start until its end. */
interface Life {
  ready: Promise<void>
  port?: ServicePort
  /** Aborted with the reason of the end. */
  end: AbortController
}

const readyMs = 10_000

/** A background process that is started when it is needed, and again after its end. */
export class BackgroundProcess {
  #options: ProcessOptions
  #needs: Needs
  #life: Life | undefined
  #gone: Promise<void> = Promise.resolve()
  #crashes = 0
  #isDisposed = false

  constructor(options: ProcessOptions, needs: Needs) {
    this.#options = options
    this.#needs = needs
  }

  /** Resolves when the process takes messages. Whoever asks meanwhile waits for the same start. */
  start(): Promise<void> {
    if (this.#isDisposed) return Promise.reject(this.failure('stopped'))
    this.#life ??= this.#begin()
    return this.#life.ready
  }

  post(message: object) {
    if (!this.#life?.port) throw this.failure(this.#isDisposed ? 'stopped' : 'unavailable')
    this.#life.port.post(withDiagnosticContext(message))
  }

  /** Ends the process, which is no crash. Resolves when it is gone. */
  end(problem: ProcessProblem = 'stopped'): Promise<void> {
    if (this.#life) this.#finish(this.#life, this.failure(problem))
    return this.#gone
  }

  /** Ends the process for good. */
  dispose() {
    this.#isDisposed = true
    return this.end()
  }

  failure(problem: ProcessProblem) {
    const { label, messages, origin } = this.#options
    const message = messages?.[problem] ?? `${label} ${ProcessProblems[problem]}`
    return new ProcessError(problem, message, origin)
  }

  #begin() {
    // Two at once would write the same files.
    const ready = this.#gone.then(() => this.#launch(life))
    const life: Life = { ready, end: new AbortController() }
    ready.catch((failure) => this.#finish(life, failure))
    return life
  }

  async #launch(life: Life) {
    const { signal } = life.end
    signal.throwIfAborted()
    const { program, title, origin, maximumCrashes = 2 } = this.#options
    if (this.#crashes >= maximumCrashes) throw this.failure('given-up')

    const { services, receive, initialize } = this.#needs
    const process = services.fork(program, title)
    monitorWorker(process, origin)
    this.#gone = new Promise((resolve) => process.on('exit', () => resolve()))
    const [port, far] = services.createPortPair()
    life.port = port

    await new Promise<void>((resolve, reject) => {
      let exitProblem: ProcessProblem = 'start-failed'
      const deadline = setTimeout(() => this.#crash(life, 'not-ready'), readyMs)
      process.on('exit', () => this.#crash(life, exitProblem))
      signal.addEventListener('abort', () => {
        clearTimeout(deadline)
        port.close()
        killWorker(process)
        reject(signal.reason)
      })
      // The first thing that a process says is that it is ready.
      port.on('message', (message) => {
        clearTimeout(deadline)
        exitProblem = 'crashed'
        resolve()
        receive(message)
      })
      port.start()
      process.post({ type: 'connect' }, [far])
    })
    await initialize?.()
    signal.throwIfAborted()
  }

  #crash(life: Life, problem: ProcessProblem) {
    if (life.end.signal.aborted) return
    this.#crashes++
    this.#finish(life, this.failure(problem))
  }

  #finish(life: Life, failure: Error) {
    if (life.end.signal.aborted) return
    if (this.#life === life) this.#life = undefined
    life.end.abort(failure)
    this.#needs.ended(failure)
  }
}
