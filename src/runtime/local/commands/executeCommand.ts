import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { killProcessTree } from './endProcesses.ts'
import { shellCommand } from './executionEnvironment.ts'

interface Command {
  command: string
  folder: string
  environment: Record<string, string>
  /** Ends the command and all that it has started. */
  signal: AbortSignal
}

const outputLimitBytes = 256_000
const lastWordsMs = 2000

/** Answers when the shell has ended, or fails with the signal's reason when all of it was ended. */
export async function executeCommand({ command, folder, environment, signal }: Command) {
  signal.throwIfAborted()
  const mark = randomUUID()
  const [program, given] = shellCommand(command)
  const child = spawn(program, given, {
    cwd: folder,
    env: { ...environment, TAVRIN_COMMAND: mark },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    // Leads a group of its own, which can be ended as a whole.
    detached: process.platform !== 'win32',
  })
  const output = new CommandOutput(child)
  let end = () => {}
  const ended = new Promise<never>((_, reject) => {
    end = () => void killProcessTree(child, mark).finally(() => reject(signal.reason))
  })
  signal.addEventListener('abort', end, { once: true })
  try {
    const exitCode = await Promise.race([endOf(child), ended])
    if (signal.aborted) await ended
    return { exitCode, ...output.read() }
  } finally {
    signal.removeEventListener('abort', end)
    output.leave()
  }
}

async function endOf(child: ChildProcess) {
  const closed = once(child, 'close')
  closed.catch(() => {})
  const [exitCode] = (await once(child, 'exit')) as [number | null]
  // A program that goes on in the background may hold the output for hours.
  await Promise.race([closed, wait(lastWordsMs, undefined, { ref: false })])
  return exitCode
}

/** The first that a command prints, on both of its ways together. */
class CommandOutput {
  #streams: Readable[]
  #pieces: [Buffer[], Buffer[]] = [[], []]
  #room = outputLimitBytes
  #isTruncated = false

  constructor({ stdout, stderr }: ChildProcess) {
    this.#streams = [stdout!, stderr!]
    for (const [index, stream] of this.#streams.entries()) {
      stream.on('data', (piece: Buffer) => this.#keep(piece, this.#pieces[index]!))
      stream.on('error', () => {})
    }
  }

  #keep(piece: Buffer, pieces: Buffer[]) {
    if (piece.length > this.#room) this.#isTruncated = true
    if (this.#room === 0) return
    pieces.push(piece.subarray(0, this.#room))
    this.#room -= Math.min(piece.length, this.#room)
  }

  read() {
    const [stdout, stderr] = this.#pieces.map((pieces) =>
      // A character that was cut at the end is left out.
      new TextDecoder().decode(Buffer.concat(pieces), { stream: true }),
    ) as [string, string]
    return { stdout, stderr, outputTruncated: this.#isTruncated }
  }

  /**
   * What still runs was meant to, like a program that shows a document. Its output is taken on, since
   * the next line would end it otherwise, but doesn't keep this process.
   */
  leave() {
    for (const stream of this.#streams) {
      stream.removeAllListeners('data')
      stream.resume()
      ;(stream as Readable & { unref?(): void }).unref?.()
    }
  }
}
