/*
 * Runs the agent runtime as a real process and plays its counterpart, so that tests can start runs
 * and watch the messages. Programs and environment are prepared first, then the process is forked
 * and given one end of a port pair. What comes back is checked against the schema, kept in order,
 * answered if it is a request, and then announced to those who wait. Runs are told apart by their
 * ID, and scripts by the workspace folder in which an agent starts.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { ServicePort, ServiceProcess } from '../../src/platform/Desktop.ts'
import { Services } from '../../src/platform/system/Services.ts'
import {
  type AgentWorkerInboundMessage,
  type AgentWorkerOutboundMessage,
  agentWorkerOutboundMessageSchema,
} from '../../src/shared/records/agentWorkerProtocol.ts'
import type { RunRequest } from '../../src/shared/records/runRequests.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'
import type { Does, Model, Step } from '../agents/model/Model.ts'
import { StandInAgents } from '../agents/StandInAgents.ts'
import { buildPrograms } from './buildPrograms.ts'
import { sessionFolders } from './prepareStart.ts'

type Sent<Type> = Extract<AgentWorkerOutboundMessage, { type: Type }>
/**
 * The messages that expect an answer and carry an ID to match it.
 */
type Request = Sent<'tool-request' | 'policy-request' | 'action-outcome-request'>
/**
 * Leaves out the request ID, which is copied from the request when the answer is posted.
 */
type Answer = Omit<
  Extract<
    AgentWorkerInboundMessage,
    { type: 'tool-response' | 'policy-response' | 'action-outcome-response' }
  >,
  'requestId'
>

export type StartedRun = Awaited<ReturnType<AgentWorkerHost['startRun']>>

/** Stands for the main process: starts the real agent runtime process and answers its requests. */
export class AgentWorkerHost {
  /** Everything that the process sent, in order. */
  readonly messages: AgentWorkerOutboundMessage[] = []
  readonly process: ServiceProcess
  /** How the main process answers; null leaves the process waiting. */
  answer: (request: Request) => Answer | null = () => null
  /** The agent that the process drives, unless a test names another. */
  readonly agents: StandInAgents
  #services: Services
  #port: ServicePort
  /**
   * Wakes those who wait in next. Each entry serves for one message and is then dropped.
   */
  #listeners = new Set<() => void>()
  #workspaces = 0

  static async start() {
    const agents = await StandInAgents.start()
    // The process inherits them.
    Object.assign(process.env, sessionFolders(agents.folder))
    // Must be finished before the constructor, which forks the built program from this folder.
    await buildPrograms(agents.folder, { 'agent-worker': 'src/agent-worker/agent-worker.ts' })
    return new AgentWorkerHost(agents)
  }

  constructor(agents: StandInAgents) {
    this.agents = agents
    this.#services = new Services(agents.folder)
    this.process = this.#services.fork('agent-worker.mjs', 'Tavrin Agent Runtime')
    this.process.stderr.pipe(process.stderr)
    this.process.stdout.pipe(process.stdout)
    const [port, far] = this.#services.createPortPair()
    this.#port = port
    // Listens before the port is started and before the process receives its end, so that no early
    // message is missed.
    port.on('message', (message) => this.#receive(message))
    port.start()
    this.process.post({ type: 'connect' }, [far])
  }

  async stop() {
    // Listens for the exit before the kill, as the event could otherwise be missed. The agents are
    // closed once the process that uses them is gone.
    const ended = new Promise((resolve) => this.process.on('exit', resolve))
    this.process.kill()
    await ended
    await this.agents.close()
  }

  post(message: unknown) {
    this.#port.post(message)
  }

  /** Hears of every message when it has been checked. */
  onMessage(listener: (message: unknown) => void) {
    return this.#port.on('message', listener)
  }

  /** Waits for a message that is or was sent. */
  async next<Type extends AgentWorkerOutboundMessage['type']>(
    type: Type,
    isMeant: (message: Sent<Type>) => boolean = () => true,
  ) {
    // Every message wakes the loop, which searches again from the beginning. Nothing is awaited
    // between the search and the new listener, so no message can slip through. The earliest match
    // is returned, even one that an earlier call already got, so use isMeant to tell repeated
    // types apart. There is no time limit here.
    for (;;) {
      const found = this.messages.find(
        (message) => message.type === type && isMeant(message as Sent<Type>),
      )
      if (found) return found as Sent<Type>
      await new Promise<void>((resolve) => this.#listeners.add(resolve))
    }
  }

  /** A workspace of its own. Each agent that is started for it does this. */
  async prepareWorkspace(does: Does | Step[]) {
    const workspacePath = join(this.agents.folder, `workspace-${++this.#workspaces}`)
    await mkdir(workspacePath)
    // Matching by folder keeps the scripts of several workspaces apart, even if their prompts are
    // the same.
    const isMeant = ({ folder }: { folder: string }) => folder === workspacePath
    this.agents.when(isMeant, Array.isArray(does) ? takeSteps(does) : does)
    const executablePath = this.agents.claude
    // Looks up the first start in this folder when called, so it gives undefined before an agent
    // has started there.
    const notes = () => this.agents.starts().find(isMeant)!
    return { workspacePath, executablePath, notes }
  }

  async startRun(does: Does | Step[], changes?: Partial<RunRequest>) {
    const { workspacePath, executablePath, notes } = await this.prepareWorkspace(does)
    const runId = crypto.randomUUID()
    // Changes come last and override the defaults. They must not bring another run ID, since the
    // functions returned below look for this one.
    const request = { runId, workspaceId: 'w', workspacePath, prompt: 'Hello', ...changes }
    this.post({ type: 'start', request, executablePath })
    return {
      runId,
      notes,
      /** The run's events, from the first to the last. */
      ended: async () => {
        // A run ends with either of these two events, so a failed run resolves too.
        const isEnd = ({ type, runId: id }: RunEvent) =>
          id === runId && (type === 'completed' || type === 'failed')
        await this.next('run-event', ({ event }) => isEnd(event))
        return this.eventsOf(runId)
      },
    }
  }

  eventsOf(runId: string) {
    return this.messages
      .filter((message) => message.type === 'run-event')
      .map(({ event }) => event)
      .filter((event) => event.runId === runId)
  }

  #receive(received: unknown) {
    // Throws if a message does not fit the schema, so it is neither kept nor answered.
    const message = agentWorkerOutboundMessageSchema.parse(received)
    this.messages.push(message)
    // Requests carry the run ID at the top, whereas a run event has it inside its event and passes
    // by.
    if ('runId' in message) {
      const answer = this.answer(message)
      if (answer) this.post({ ...answer, requestId: message.requestId })
    }
    // Woken callers go on after this method has returned, so clearing the set does not remove
    // listeners that they add anew.
    for (const resolve of this.#listeners) resolve()
    this.#listeners.clear()
  }
}

/**
 * Takes the steps in order. A failed step is passed over, so the ones after it are still tried.
 */
function takeSteps(steps: Step[]) {
  return async (model: Model) => {
    for (const step of steps) await model.take(step).catch(() => {})
  }
}
