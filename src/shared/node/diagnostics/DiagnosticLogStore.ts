import { createHmac, randomBytes, randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { appendFile, lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { compareTexts } from '../../compareTexts.ts'
import { ifPresent } from '../../errors/ifPresent.ts'
import { KeyedSerialQueue } from '../../KeyedSerialQueue.ts'
import {
  type DiagnosticEnvironment,
  DiagnosticLimits,
  type DiagnosticRecord,
  diagnosticEnvironmentSchema,
} from '../../records/diagnostics.ts'
import { hexDigestSchema } from '../../records/scalars.ts'
import { isProcessAlive } from '../storage/isProcessAlive.ts'
import { TurnLock } from '../storage/TurnLock.ts'
import { writeFileAtomically } from '../storage/writeFileAtomically.ts'
import { retryDiagnosticFileStep } from './retryDiagnosticFileStep.ts'
import { parseSegment, renderHeader, renderRecord, type SegmentContent } from './segment.ts'

const stateFile = 'state.json'
const logStateSchema = z.strictObject({
  /** Of the keyed hash; stays when the log is cleared. */
  key: hexDigestSchema,
  /** Replaced when the log is cleared: who holds another one holds what is gone. */
  generation: z.uuid(),
})
type LogState = z.infer<typeof logStateSchema>

const segmentPattern = /^\d{13}-[a-f0-9-]{36}-\d+\.jsonl$/
const sessionPattern = /^session-[a-f0-9-]{36}\.json$/
const sessionSchema = z.object({ pid: z.number() })

interface Options {
  /** The operations that a record may name. */
  operations: ReadonlySet<string>
  now?: () => number
  limits?: { retentionMs: number; totalBytes: number; segmentBytes: number }
}

interface DiagnosticLog extends SegmentContent {
  generation: string
  bytes: number
}

/**
 * The log's folder: segments of one record a line, of which the oldest go when the log becomes too
 * large or too old. Several processes may use it at once, and each may end at any moment.
 */
export class DiagnosticLogStore {
  readonly directory: string
  #operations: ReadonlySet<string>
  #now: () => number
  #limits: Required<Options>['limits']
  #launchId = randomUUID()
  #state: LogState | undefined
  #header = ''
  /** Where this store appends, and nobody else; each day begins a new one. */
  #segment: { name: string; day: string } | undefined
  #segmentCount = 0
  #closed = false
  #steps = new KeyedSerialQueue()
  #lock: TurnLock

  constructor(
    directory: string,
    { operations, now = Date.now, limits = DiagnosticLimits }: Options,
  ) {
    this.directory = directory
    this.#operations = operations
    this.#now = now
    this.#limits = limits
    this.#lock = new TurnLock(directory, {
      waitMs: 3000,
      busyError: () => new Error('Diagnostic writer busy'),
      retry: retryDiagnosticFileStep,
    })
  }

  /** Opens the log, or begins it, and counts the earlier processes that ended without closing it. */
  async initialize(environment: DiagnosticEnvironment) {
    this.#header = renderHeader(diagnosticEnvironmentSchema.parse(environment))
    await retryDiagnosticFileStep(() => mkdir(this.directory, { recursive: true, mode: 0o700 }))
    return this.#inTurn(async () => {
      const { generation } = await this.#openState()
      const uncleanExits = await this.#removeDeadSessions()
      const session = JSON.stringify({ pid: process.pid })
      await writeFile(this.#path(this.#session), session, { mode: 0o600 })
      await this.#prune()
      return { generation, uncleanExits }
    })
  }

  /** What stands for an identifier in the log, the same in every process that uses the folder. */
  hash(text: string) {
    if (!this.#state) throw new Error('Diagnostic store is not ready')
    return createHmac('sha256', this.#state.key).update(text).digest('hex')
  }

  /** False, and nothing written, when the log was cleared since that generation. */
  async append(records: DiagnosticRecord[], generation: string) {
    if (this.#closed) return false
    return this.#inTurn(async () => {
      if ((await this.#refreshState()).generation !== generation) return false
      const day = new Date(this.#now()).toISOString().slice(0, 10)
      const current = this.#segment?.day === day && (await this.#entry(this.#segment.name))
      let size = current ? current.size : 0
      let lines = ''
      for (const record of records) {
        const line = renderRecord(record)
        const bytes = Buffer.byteLength(line)
        if (size === 0 || size + bytes > this.#limits.segmentBytes) {
          await this.#write(lines)
          this.#segment = { name: this.#nameSegment(), day }
          lines = this.#header
          size = Buffer.byteLength(lines)
        }
        lines += line
        size += bytes
      }
      await this.#write(lines)
      return true
    })
  }

  /** For a process that is about to end: writes at once, into a new segment, where it needs no turn. */
  appendLast(records: DiagnosticRecord[]) {
    const lines = [this.#header, ...records.map(renderRecord)].join('')
    writeFileSync(this.#path(this.#nameSegment()), lines, { flag: 'wx', mode: 0o600 })
  }

  /** Reads the whole log, in the order in which it was made. */
  snapshot(): Promise<DiagnosticLog> {
    return this.#inTurn(async () => {
      const { generation } = await this.#refreshState()
      await this.#prune()
      const log: DiagnosticLog = {
        generation,
        bytes: 0,
        records: [],
        environments: [],
        invalid: 0,
      }
      const oldest = this.#now() - this.#limits.retentionMs
      for (const { name, size } of await this.#segments()) {
        log.bytes += size
        // Not written by this system, so it may be of any size.
        if (size > this.#limits.segmentBytes + DiagnosticLimits.recordBytes) {
          log.invalid++
          continue
        }
        const text = await readFile(this.#path(name), 'utf8')
        const content = await parseSegment(text, this.#operations)
        log.invalid += content.invalid
        log.environments.push(...content.environments)
        for (const record of content.records) {
          if (Date.parse(record.timestamp) >= oldest) log.records.push(record)
        }
      }
      log.records = log.records
        .sort(inOrderOfMaking)
        .filter((record, index, records) => !isSame(record, records[index - 1]))
      return log
    })
  }

  generation() {
    return this.#inTurn(async () => (await this.#refreshState()).generation)
  }

  /** Empties the log and answers its new generation. Also replaces a damaged state. */
  clear() {
    return this.#inTurn(async () => {
      const { key } = (await this.#readState()) ?? newState()
      const { generation } = await this.#writeState({ key, generation: randomUUID() })
      for (const { name } of await this.#segments()) await this.#remove(name)
      this.#segment = undefined
      return generation
    })
  }

  /** Removes what has become too old. */
  maintain() {
    return this.#inTurn(async () => {
      await this.#openState()
      await this.#prune()
    })
  }

  close() {
    this.#closed = true
    return this.#inTurn(() => this.#remove(this.#session))
  }

  get #session() {
    return `session-${this.#launchId}.json`
  }

  #path(name: string) {
    return join(this.directory, name)
  }

  #inTurn<T>(work: () => Promise<T>) {
    return this.#steps.run('', () => this.#lock.run(work))
  }

  async #openState() {
    const state = await this.#readState()
    if (state) return state
    // A new key would part the hashes to come from those in the log, so a damaged file stays.
    if (await this.#entry(stateFile)) throw new Error('Diagnostic state unavailable')
    return this.#writeState(newState())
  }

  /** Another process may have cleared the log since this one last looked. */
  async #refreshState() {
    const known = this.#state?.generation
    const state = await this.#readState()
    if (!state) throw new Error('Diagnostic state unavailable')
    if (state.generation !== known) this.#segment = undefined
    return state
  }

  async #readState() {
    const { data } = logStateSchema.safeParse(await this.#readSmallJson(stateFile))
    if (data) this.#state = data
    return data
  }

  async #writeState(state: LogState) {
    await writeFileAtomically(this.#path(stateFile), JSON.stringify(state))
    this.#state = state
    return state
  }

  async #removeDeadSessions() {
    let dead = 0
    for (const name of await readdir(this.directory)) {
      if (!sessionPattern.test(name) || name === this.#session) continue
      const { data: session } = sessionSchema.safeParse(await this.#readSmallJson(name))
      // This process has only just begun: another marker with its number is an earlier process's.
      if (session && session.pid !== process.pid && isProcessAlive(session.pid)) continue
      dead++
      await this.#remove(name)
    }
    return dead
  }

  /** Makes room for more bytes, in every segment but the one that they go to. */
  async #prune(moreBytes = 0, keep?: string) {
    const oldest = this.#now() - this.#limits.retentionMs
    const segments = await this.#segments()
    let total = segments.reduce((sum, { size }) => sum + size, moreBytes)
    for (const { name, size } of segments) {
      const isTooOld = Number(name.slice(0, 13)) < oldest
      if (name === keep || !(isTooOld || total > this.#limits.totalBytes)) continue
      await this.#remove(name)
      total -= size
    }
    if (total > this.#limits.totalBytes) throw new Error('Diagnostic capacity unavailable')
  }

  async #write(lines: string) {
    if (!lines || !this.#segment) return
    const { name } = this.#segment
    try {
      await this.#prune(Buffer.byteLength(lines), name)
      await appendFile(this.#path(name), lines, { mode: 0o600 })
    } catch (failure) {
      // Half a line may stand at its end now, and would spoil the next one.
      this.#segment = undefined
      throw failure
    }
  }

  #nameSegment() {
    const time = String(this.#now()).padStart(13, '0')
    return `${time}-${this.#launchId}-${this.#segmentCount++}.jsonl`
  }

  /** Oldest first. */
  async #segments() {
    const names = (await readdir(this.directory)).filter((name) => segmentPattern.test(name)).sort()
    const entries = await Promise.all(names.map((name) => this.#entry(name)))
    return entries.flatMap((entry, index) =>
      entry?.isFile() ? [{ name: names[index]!, size: entry.size }] : [],
    )
  }

  /** Nothing when there is no such file. */
  #entry(name: string) {
    return ifPresent(retryDiagnosticFileStep(() => lstat(this.#path(name))))
  }

  /** Nothing when the file is none that this store would write. */
  async #readSmallJson(name: string): Promise<unknown> {
    try {
      const entry = await this.#entry(name)
      if (!entry?.isFile() || entry.size > 1024) return undefined
      return JSON.parse(await retryDiagnosticFileStep(() => readFile(this.#path(name), 'utf8')))
    } catch {
      return undefined
    }
  }

  #remove(name: string) {
    return retryDiagnosticFileStep(() => rm(this.#path(name), { force: true }))
  }
}

function newState(): LogState {
  return { key: randomBytes(32).toString('hex'), generation: randomUUID() }
}

/** A process that was about to end may have written a record twice, to be sure of it. */
function isSame(record: DiagnosticRecord, previous: DiagnosticRecord | undefined) {
  return record.launchId === previous?.launchId && record.sequence === previous.sequence
}

function inOrderOfMaking(a: DiagnosticRecord, b: DiagnosticRecord) {
  return (
    compareTexts(a.timestamp, b.timestamp) ||
    compareTexts(a.launchId, b.launchId) ||
    a.sequence - b.sequence
  )
}
