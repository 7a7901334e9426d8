import { randomUUID } from 'node:crypto'
import type { DesktopServices } from '../../platform/Desktop.ts'
import { BackgroundProcess } from '../../processes/BackgroundProcess.ts'
import { ProcessError } from '../../processes/ProcessError.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  type AgentWorkerInboundMessage,
  type AgentWorkerOutboundMessage,
  agentWorkerOutboundMessageSchema,
} from '../../shared/records/agentWorkerProtocol.ts'
import { toWellFormed } from '../toWellFormed.ts'

interface Needs {
  services: DesktopServices
  receive(message: AgentWorkerOutboundMessage): void
  /** Whether anybody waits for it, or soon will. */
  isNeeded(): boolean
  /** All that it was doing is lost. */
  ended(hasCrashed: boolean): void
}

const probeMs = 5000
/** In a row. Measured by the clock, each sleep of the computer would be a silence. */
const longestSilence = 3
/**
 * One minute. While the window is in front, it asks for the usage every five, and a longer rest would
 * never be over. A new process starts while the agent's program tells who is signed in.
 */
const longestRest = 12

/** The process that runs Claude's model turns. One that no longer answers, or isn't needed, is ended. */
export class AgentProcess {
  #needs: Needs
  #process: BackgroundProcess
  #heartbeat: NodeJS.Timeout | undefined
  #silentProbes = 0
  #restingProbes = 0

  constructor(needs: Needs) {
    this.#needs = needs
    this.#process = new BackgroundProcess(
      {
        program: 'agent-worker.js',
        title: 'Tavrin Agent Runtime',
        origin: 'agent',
        label: 'The Claude runtime',
        maximumCrashes: Number.POSITIVE_INFINITY,
      },
      {
        services: needs.services,
        receive: (message) => this.#receive(message),
        ended: (failure) => this.#end(failure),
      },
    )
  }

  start() {
    return this.#process.start()
  }

  /** A text that was cut by length may end in half a character, for which a provider refuses it all. */
  post(message: AgentWorkerInboundMessage) {
    this.#process.post(toWellFormed(message))
  }

  /** The next start makes another one. */
  end() {
    void this.#process.end()
  }

  #receive(received: unknown) {
    this.#silentProbes = 0
    const { data: message } = agentWorkerOutboundMessageSchema.safeParse(received)
    if (message?.type === 'worker-ready') {
      this.#restingProbes = 0
      this.#heartbeat = setInterval(() => this.#probe(), probeMs)
    } else if (message) this.#needs.receive(message)
  }

  #probe() {
    this.#restingProbes = this.#needs.isNeeded() ? 0 : this.#restingProbes + 1
    if (this.#restingProbes >= longestRest) return this.end()
    if (this.#silentProbes < longestSilence) {
      this.#silentProbes++
      this.post({ type: 'ping', nonce: randomUUID() })
      return
    }
    diagnostics.emit('worker.failed', { stage: 'transport', outcome: 'timeout' })
    void this.#process.end('timed-out')
  }

  #end(failure: Error) {
    clearInterval(this.#heartbeat)
    this.#needs.ended(!(failure instanceof ProcessError && failure.problem === 'stopped'))
  }
}
