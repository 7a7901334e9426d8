import { existsSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { SourceError } from './sources/SourceTool.ts'
import { type Note, World } from './World.ts'
import type { Order } from './worldFiles.ts'

const worldFolder = fileURLToPath(new URL('world', import.meta.url))

/** What tests may read of the environment; other variables may hold somebody's secrets. */
const tellingVariables = [
  'CLAUDE_AGENT_SDK_CLIENT_APP',
  'CLAUDE_CODE_MAX_RETRIES',
  'CLAUDE_CONFIG_DIR',
  'CODEX_HOME',
  'ENABLE_TOOL_SEARCH',
]

/** One start of an agent, which lives in the world that lies beside its program. */
export class Start {
  readonly world = new World(worldFolder)
  readonly arguments = process.argv.slice(2)
  #id = crypto.randomUUID()

  constructor(agent: 'claude' | 'codex' | 'browser') {
    this.note({
      agent,
      pid: process.pid,
      arguments: this.arguments,
      folder: process.cwd(),
      environment: Object.keys(process.env),
      settings: Object.fromEntries(
        tellingVariables.flatMap((name) => {
          const value = process.env[name]
          return value === undefined ? [] : [[name, value]]
        }),
      ),
    })
  }

  note(note: Note) {
    this.world.note(this.#id, note)
  }

  /** Runs a command that prints something and ends, or does what an order wants instead. */
  async runCommand(name: string, perform: () => { output: string; exit?: number }) {
    const order = await this.beginAction(name)
    const { output, exit = 0 } = order?.output === undefined ? perform() : { output: order.output }
    process.stdout.write(output)
    process.exitCode = order?.exit ?? exit
  }

  /** Lets a tool answer the model, or fails it as an order wants. */
  async callTool(name: string, call: () => unknown) {
    const order = await this.beginAction(name)
    if (!order) return call()
    if (order.answer !== undefined) return order.answer
    const { status, error, retryAfter } = order
    const failure =
      status || error
        ? new SourceError(status ?? 500, error ?? statusTexts[status!] ?? 'Failed', retryAfter)
        : undefined
    if (failure && !order.actsFirst) throw failure
    const result = (await call()) as Record<string, unknown>
    if (failure) throw failure
    return spoil(result, order)
  }

  /**
   * Takes the order for an action and follows what every action can be made to do. Whoever acts at
   * once and only answers late waits by itself.
   */
  async beginAction(name: string, waits: 'first' | 'later' = 'first'): Promise<Order | undefined> {
    const order = this.world.takeOrder(name)
    if (order?.delay && waits === 'first') await wait(order.delay)
    if (order?.deaf) await hang(true)
    while (order?.endless) {
      process.stdout.write(order.output ?? '.')
      await wait(1)
    }
    if (order?.exit !== undefined && order.output === undefined) process.exit(order.exit)
    return order
  }
}

const statusTexts: Record<number, string> = {
  401: 'Request had invalid authentication credentials.',
  403: 'The caller does not have permission',
  410: 'The page token is no longer valid',
  429: 'Rate limit exceeded',
}

function spoil(result: Record<string, unknown>, order: Order) {
  const { leavesOut = 0, leavesOutLast = 0, hidesNextPage, padding } = order
  const lists = Object.entries(result).filter(([, value]) => Array.isArray(value))
  const shorter = lists.map(([name, value]) => {
    const list = value as unknown[]
    return [name, list.slice(leavesOut, list.length - leavesOutLast)]
  })
  return {
    ...result,
    ...Object.fromEntries(shorter),
    ...(hidesNextPage && { nextPageToken: undefined, nextOffset: undefined }),
    ...(padding && { padding: ' '.repeat(padding) }),
  }
}

/** Ends only by a signal. A deaf one reads nothing more and ends by none that it can refuse. */
export async function hang(isDeaf = false) {
  if (isDeaf) {
    process.stdin.pause()
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => {})
  }
  // Nothing else would end it after a test that has failed.
  setInterval(() => existsSync(worldFolder) || process.exit(), 500)
  await new Promise(() => {})
}
