import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, vi } from 'vitest'
import type {
  RequestChannel,
  RequestInput,
  ResponseOf,
} from '../../src/shared/contract/ChannelContract.ts'
import type { Order } from '../programs/application.ts'
import { findProcesses } from './findProcesses.ts'
import { type ChosenAgents, prepareStart } from './prepareStart.ts'

interface Answer {
  id: number
  value?: unknown
  failure?: string
}

// Nothing is locked for the system's administrator, so there the application gives up that right.
const unprivileged = [
  'setpriv',
  '--bounding-set=-dac_override,-dac_read_search',
  '--inh-caps=-dac_override',
]
const [command, ...before] = [...(process.getuid?.() === 0 ? unprivileged : []), process.execPath]

/** Starts the built application as a process of its own, which ends with the test at the latest. */
export function runApplication(
  program: string,
  userData: string,
  bus = 'unix:path=/there/is/no/desktop',
  agents?: ChosenAgents,
) {
  const child = spawn(command!, [...before, program, '--headless', `--user-data-dir=${userData}`], {
    env: {
      ...prepareStart(userData, { agents }),
      DBUS_SESSION_BUS_ADDRESS: bus,
      TAVRIN_TEST: userData,
    },
    stdio: ['ignore', 'inherit', 'pipe', 'ipc'],
  })
  let errors = ''
  child.stderr!.on('data', (text) => {
    errors += text
  })
  const ended = once(child, 'exit').then(([code, signal]) => ({ code, signal, errors }))

  const waiting = new Map<number, (answer: Answer) => void>()
  const answerTo = (id: number) =>
    new Promise<Answer>((resolve) => waiting.set(id, resolve)).then(({ value, failure }) => {
      if (failure === undefined) return value
      throw new Error(failure)
    })
  child.on('message', (answer: Answer) => waiting.get(answer.id)?.(answer))
  let lastId = 0
  const ask = (message: object) => {
    const id = ++lastId
    child.send({ id, ...message })
    return answerTo(id)
  }

  const processes = (kind?: string) => findProcesses(userData, kind)
  // Unlike `process.kill`, the command does not mind that some have just ended.
  const kill = (kind?: string) => void spawnSync('kill', ['-KILL', ...processes(kind).map(String)])
  onTestFinished(async () => {
    kill()
    await vi.waitFor(() => expect(processes()).toEqual([]))
  })
  return {
    /** Resolves when the next page can ask. */
    nextPage: () => answerTo(0),
    /** Asks as the page does. */
    invoke: async <C extends RequestChannel>(channel: C, payload: RequestInput<C>) =>
      (await ask({ channel, payload })) as ResponseOf<C>,
    order: (order: Order) => ask({ order }),
    quit: () => child.kill('SIGTERM'),
    ended,
    processes,
    /** Ends it at once, or only its processes of one kind. */
    kill,
  }
}
