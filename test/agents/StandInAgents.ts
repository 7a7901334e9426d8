import { existsSync, readFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { installPlugin } from './browser/installPlugin.ts'
import { buildAgents } from './buildAgents.js'
import { type TestMessage, testSocket } from './model/decide.ts'
import {
  type Asked,
  type Does,
  follow,
  isMeant,
  type Rule,
  StepFailed,
  type TakeStep,
  type When,
} from './model/Model.ts'
import { messagesOf } from './model/messagesOf.ts'
import { endSignIn } from './signIn.ts'
import { type Note, type ToolNote, World } from './World.ts'
import type { Order } from './worldFiles.ts'
import { type WorldContent, writeWorld } from './writeWorld.ts'

type Agent = 'claude' | 'codex'

/** What one start of an agent was given. */
type AgentStart = Extract<Note, { agent: string }> & {
  received: Record<string, unknown>[]
  /** What its model was asked, turn by turn. */
  asked: Asked[]
  calls: ToolNote[]
}

/** The two stand-ins, their world, and a test that plays their model. */
export class StandInAgents {
  /** Holds the programs and the world. */
  readonly folder: string
  /** The programs to choose in the settings. */
  readonly claude: string
  readonly codex: string
  readonly world: World
  #server: Server
  #sockets = new Set<Socket>()
  #rules: Rule[] = []
  #failure: unknown

  /** For a whole file of tests, which then also calls `close`. */
  static async start(content: WorldContent = {}) {
    const folder = await mkdtemp(join(tmpdir(), 'tavrin-agents-'))
    await buildAgents(folder)
    writeWorld(join(folder, 'world'), content)
    const agents = new StandInAgents(folder)
    await new Promise<void>((resolve) =>
      agents.#server.listen(testSocket(agents.world.folder), resolve),
    )
    return agents
  }

  private constructor(folder: string) {
    this.folder = folder
    this.claude = join(folder, 'claude')
    this.codex = join(folder, 'codex')
    this.world = new World(join(folder, 'world'))
    this.#server = createServer((socket) => {
      this.#sockets.add(socket)
      this.#playModel(socket)
    })
  }

  /** Fails when a rule has failed, since its agent could only be silent about it. */
  async close() {
    for (const socket of this.#sockets) socket.destroy()
    await new Promise((resolve) => this.#server.close(resolve))
    // A program that is just ending may still write into it.
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 })
    if (this.#failure) throw this.#failure
  }

  /** Notes the links that the application opens; no browser of this computer does. */
  get environment() {
    return { PATH: [join(this.folder, 'bin'), process.env.PATH].join(delimiter) }
  }

  /** Says what the model does when the prompt holds these words. The first rule that fits counts. */
  when(when: When, does: Does) {
    this.#rules.push({ when, does })
  }

  /** Something out of the ordinary for the next time: `order('auth status', { delay: 500 })`. */
  order(at: string, order: Omit<Order, 'at'>) {
    this.world.change('orders', (orders) => orders.push({ at, ...order }))
  }

  /** Gives a user's Codex home the browser plugin of ChatGPT, over the pages of this world. */
  installBrowserPlugin(codexHome: string) {
    installPlugin(this.folder, codexHome)
  }

  /** Ends a sign-in in the browser, or changes the account behind everybody's back. */
  signIn(agent: Agent, email = 'anna.berg@birkholm.example') {
    endSignIn(this.world, agent, email)
  }

  refuseSignIn(agent: Agent) {
    endSignIn(this.world, agent, null)
  }

  signOut(agent: Agent) {
    this.world.change(agent, (content) => {
      content.account = null
    })
  }

  /** All starts so far, the first one first. */
  starts(agent?: Agent | 'browser') {
    const starts = new Map<string, AgentStart>()
    for (const { start, ...note } of this.#lines('starts.jsonl').map((line) => JSON.parse(line))) {
      if ('agent' in note) starts.set(start, { ...note, received: [], asked: [], calls: [] })
      if ('received' in note) starts.get(start)!.received.push(note.received)
      if ('asked' in note) starts.get(start)!.asked.push(note.asked)
      if ('call' in note) starts.get(start)!.calls.push(note.call)
    }
    return [...starts.values()].filter((start) => !agent || start.agent === agent)
  }

  /** The links that the application has opened in the browser. */
  openedLinks() {
    return this.#lines('opened.txt')
  }

  #lines(file: string) {
    const path = join(this.world.folder, file)
    return existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []
  }

  async #playModel(socket: Socket) {
    const tell = (message: TestMessage) => socket.write(`${JSON.stringify(message)}\n`)
    const steps: { resolve: (value: unknown) => void; reject: (error: Error) => void }[] = []
    const take: TakeStep = (step) =>
      new Promise((resolve, reject) => {
        tell({ id: steps.length, take: step })
        steps.push({ resolve, reject })
      })
    for await (const message of messagesOf(socket)) {
      if ('agent' in message) this.#follow(message, take).then((end) => tell({ end }))
      else if ('error' in message) steps[message.id]!.reject(new StepFailed(message.error))
      else steps[message.id]!.resolve(message.value)
    }
    for (const { reject } of steps) reject(new StepFailed('The agent has ended.'))
  }

  async #follow(asked: Asked, take: TakeStep) {
    const rule = this.#rules.find(({ when }) => isMeant(when, asked))
    if (!rule) return null
    try {
      return await follow(rule.does, asked, take)
    } catch (error) {
      this.#failure ??= error
      return { failure: { message: `The test's rule has failed: ${error}` } }
    }
  }
}
