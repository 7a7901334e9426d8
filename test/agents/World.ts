import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { HookDecision } from './claude/Host.ts'
import type { Asked } from './model/Model.ts'
import { ordinaryWorld, type WorldFiles } from './worldFiles.ts'

/** A line of the notes that each start of an agent keeps. */
export type Note =
  | {
      agent: 'claude' | 'codex' | 'browser'
      pid: number
      arguments: string[]
      folder: string
      environment: string[]
      settings: Record<string, string>
    }
  | { received: Record<string, unknown> }
  | { asked: Asked }
  | { call: ToolNote }

export interface ToolNote {
  tool: string
  input: unknown
  /** What the program that started the agent said of the call before and after it. */
  decision?: HookDecision
  after?: HookDecision
  result?: unknown
  error?: string
}

/** The folder that both agents read, and in which they keep what changes. */
export class World {
  readonly folder: string

  constructor(folder: string) {
    this.folder = folder
  }

  /** What one file says. What it leaves out is as in an ordinary world. */
  read<Name extends keyof WorldFiles>(name: Name): WorldFiles[Name] {
    const file = this.#file(name)
    const ordinary = structuredClone(ordinaryWorld[name])
    if (!existsSync(file)) return ordinary
    const stored = JSON.parse(readFileSync(file, 'utf8'))
    return Array.isArray(ordinary) ? stored : { ...ordinary, ...stored }
  }

  /** Several agents run at once: each change reads, changes and writes while the others wait. */
  change<Name extends keyof WorldFiles, Answer>(
    name: Name,
    change: (content: WorldFiles[Name]) => Answer,
  ) {
    const unlock = lock(join(this.folder, `${name}.lock`))
    try {
      const content = this.read(name)
      const answer = change(content)
      const file = this.#file(name)
      writeFileSync(`${file}.new`, JSON.stringify(content, null, 2))
      renameSync(`${file}.new`, file)
      return answer
    } finally {
      unlock()
    }
  }

  /** Takes the next order for something that an agent is about to do. */
  takeOrder(action: string) {
    const isMeant = ({ at }: { at: string }) => action.toLowerCase().includes(at.toLowerCase())
    if (!this.read('orders').some(isMeant)) return
    return this.change('orders', (orders) => {
      const index = orders.findIndex(isMeant)
      const order = orders[index]
      if (order && !order.always) orders.splice(index, 1)
      return order
    })
  }

  note(start: string, note: Note) {
    appendFileSync(join(this.folder, 'starts.jsonl'), `${JSON.stringify({ start, ...note })}\n`)
  }

  #file(name: string) {
    return join(this.folder, `${name}.json`)
  }
}

/** Long enough for any change: an older lock was left by an agent that was killed. */
const longestChangeMs = 5000

function lock(folder: string) {
  let giveUp = Date.now() + longestChangeMs
  for (;;) {
    try {
      mkdirSync(folder)
      return () => rmSync(folder, { recursive: true, force: true })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      if (Date.now() > giveUp) {
        rmSync(folder, { recursive: true, force: true })
        giveUp = Date.now() + longestChangeMs
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2)
    }
  }
}
