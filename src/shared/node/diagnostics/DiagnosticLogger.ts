import { AsyncLocalStorage } from 'node:async_hooks'
import { randomUUID } from 'node:crypto'
import type { DiagnosticsTarget } from '../../diagnostics/DiagnosticsFacade.ts'
import { RepeatedFailures } from '../../diagnostics/RepeatedFailures.ts'
import { summarizeErrorForDiagnostics } from '../../diagnostics/summarizeErrorForDiagnostics.ts'
import {
  type DiagnosticEvent,
  DiagnosticEventCatalog,
  type DiagnosticLevel,
} from '../../records/diagnosticEvents.ts'
import type { DiagnosticFields } from '../../records/diagnosticFields.ts'
import {
  type DiagnosticContext,
  type DiagnosticEnvironment,
  type DiagnosticErrorSummary,
  DiagnosticLimits,
  type DiagnosticOrigin,
  type DiagnosticRecord,
  type DiagnosticStatus,
  diagnosticContextSchema,
  diagnosticRecordSchema,
} from '../../records/diagnostics.ts'
import type { DiagnosticLogStore } from './DiagnosticLogStore.ts'
import { RecordQueue } from './RecordQueue.ts'

interface Needs {
  store: DiagnosticLogStore
  environment: DiagnosticEnvironment
  /** The names of the request channels: no other text may become a record's operation. */
  operations: ReadonlySet<string>
  now?: () => number
}

interface Scope {
  context: DiagnosticContext
  operation?: string
}

interface Happening {
  event: DiagnosticEvent
  fields: DiagnosticFields
  error?: DiagnosticErrorSummary
  origin?: DiagnosticOrigin
  /** The event whose repeats are counted. */
  repeatedEvent?: DiagnosticEvent
}

const maintenanceMs = 3_600_000
const notificationMs = 5000
const expiryMs = 5000

/**
 * The main process's log, for its own events and for those of the other processes. Recording never
 * waits and never fails: records are written in batches, and those that are lost are counted.
 */
export class DiagnosticLogger implements DiagnosticsTarget {
  readonly environment: DiagnosticEnvironment
  #store: DiagnosticLogStore
  #operations: ReadonlySet<string>
  #now: () => number
  #launchId = randomUUID()
  #sequence = 0
  #scope = new AsyncLocalStorage<Scope>()
  #workspaceHash: string | undefined
  #queue = new RecordQueue()
  /** On their way from the queue to the log. */
  #writing: DiagnosticRecord[] = []
  #repeated = new RepeatedFailures()
  #captured = new WeakSet<object>()
  /** Of the log that the queue belongs to; empty until the log was opened. */
  #generation = ''
  #available = false
  #clearing = false
  #closed = false
  #flushing: Promise<void> | undefined
  #nextFlush: NodeJS.Timeout | undefined
  #dropped = 0
  #reportedDrops = 0
  #debugUntil = 0
  #timers: NodeJS.Timeout[] = []
  #listeners = new Set<() => void>()
  #notifiedAt = 0

  constructor({ store, environment, operations, now = Date.now }: Needs) {
    this.#store = store
    this.environment = environment
    this.#operations = operations
    this.#now = now
  }

  /** What was recorded before waits and is written now. Never fails: `status` tells. */
  async start() {
    this.#timers = [
      setInterval(() => this.#expire(), expiryMs).unref(),
      setInterval(() => this.maintain(), maintenanceMs).unref(),
    ]
    await this.#begin().catch(() => {
      this.#available = false
    })
  }

  setWorkspace(workspaceId: string | null) {
    this.#workspaceHash = workspaceId === null ? undefined : this.hash(workspaceId)
  }

  context(): DiagnosticContext {
    const workspaceHash = this.#workspaceHash
    return { ...(workspaceHash && { workspaceHash }), ...this.#scope.getStore()?.context }
  }

  /** Runs work whose records, also those after an await, carry the context. */
  withContext<T>(context: DiagnosticContext, work: () => T): T {
    const scope = this.#scope.getStore()
    return this.#scope.run({ ...scope, context: { ...scope?.context, ...context } }, work)
  }

  /** Runs work as an operation of its own, under the id that the asking process gave it. */
  withOperation<T>(name: string, work: () => T, hint?: unknown): T {
    const scope = this.#scope.getStore()
    const operationId = diagnosticContextSchema.safeParse(hint).data?.operationId ?? randomUUID()
    const parentOperationId = scope?.context.operationId
    const context = { ...scope?.context, operationId, parentOperationId }
    const operation = this.#operations.has(name) ? name : scope?.operation
    return this.#scope.run({ context, operation }, work)
  }

  hash(identifier: string) {
    try {
      return this.#store.hash(identifier)
    } catch {
      return undefined
    }
  }

  emit(event: DiagnosticEvent, fields: DiagnosticFields = {}) {
    this.#record({ event, fields })
  }

  /** A failure that passes several places is recorded at the first. */
  capture(event: DiagnosticEvent, failure: unknown, fields: DiagnosticFields = {}) {
    if (typeof failure === 'object' && failure !== null) {
      if (this.#captured.has(failure)) return
      this.#captured.add(failure)
    }
    this.#record({ event, fields, error: summarizeErrorForDiagnostics(failure) })
  }

  /** Takes over the record of another process, under this process's rules, time and number. */
  receive(value: unknown, origin: DiagnosticOrigin) {
    const { data: record } = diagnosticRecordSchema.safeParse(value)
    if (!record || record.operation) return this.droppedEvents(1)
    const { event, fields, error, context } = record
    if (event === 'logging.dropped') return this.droppedEvents(fields.count ?? 0)
    // Not inside the current scope: that of whoever happened to start the process or its listener.
    this.#scope.run({ context }, () => this.#record({ event, fields, error, origin }))
  }

  droppedEvents(count: number) {
    this.#dropped = Math.min(this.#dropped + count, Number.MAX_SAFE_INTEGER)
  }

  /** Writes what waits. While a flush runs, the next one must wait for a call after it. */
  flush(): Promise<void> {
    if (this.#flushing) return this.#flushing
    if (this.#clearing || !this.#available || this.#queue.length === 0) return Promise.resolve()
    this.#flushing = this.#write(this.#queue.takeAll()).finally(() => {
      this.#flushing = undefined
      if (this.#queue.length > 0) this.#flushSoon()
      this.#notify()
    })
    return this.#flushing
  }

  /** For a process that is about to end, before a flush could. */
  flushLast() {
    // What is being written now may not get there. If it does, whoever reads the log sees it once.
    const records = [...this.#writing, ...this.#queue.takeAll()]
    if (!this.#available || records.length === 0) return
    try {
      this.#store.appendLast(records)
    } catch {
      this.#lose(records)
    }
  }

  /** Removes old records, and finds out whether a log that had failed works again. */
  async maintain() {
    try {
      if (!this.#generation) await this.#begin()
      await this.#store.maintain()
      this.#adopt(await this.#store.generation())
      this.#available = true
      this.#flushSoon()
    } catch {
      this.#available = false
    }
    this.#expire()
    this.#notify({ force: true })
  }

  /** Details are recorded for half an hour from now, or no longer. */
  setDebug(enabled: boolean) {
    this.#debugUntil = enabled ? this.#now() + DiagnosticLimits.debugMs : 0
    this.emit('logging.debug', { available: enabled })
    this.#notify({ force: true })
  }

  /** When detailed logging ends; null while it is off. */
  debugStatus() {
    return this.#debugUntil > this.#now() ? new Date(this.#debugUntil).toISOString() : null
  }

  async status(): Promise<DiagnosticStatus> {
    const debugUntil = this.debugStatus()
    try {
      const { records, bytes, invalid, dropped, available } = await this.read()
      const isWhole = invalid === 0 && dropped === 0
      return {
        availability: available ? (isWhole ? 'available' : 'incomplete') : 'unavailable',
        reason: available ? (isWhole ? null : 'records-omitted') : 'storage-unavailable',
        bytes,
        invalid,
        dropped,
        oldestAt: records[0]?.timestamp ?? null,
        newestAt: records.at(-1)?.timestamp ?? null,
        debugUntil,
      }
    } catch {
      return {
        availability: 'unavailable',
        reason: 'storage-unavailable',
        bytes: 0,
        invalid: 0,
        dropped: this.#dropped,
        oldestAt: null,
        newestAt: null,
        debugUntil,
      }
    }
  }

  /** The whole log up to this moment, with the number of records that never reached it. */
  async read() {
    this.#expire()
    await this.#flushAll()
    const log = await this.#store.snapshot()
    this.#adopt(log.generation)
    const droppedElsewhere = log.records
      .filter(({ event, launchId }) => event === 'logging.dropped' && launchId !== this.#launchId)
      .reduce((sum, { fields }) => sum + (fields.count ?? 0), 0)
    const dropped = Math.min(this.#dropped + droppedElsewhere, Number.MAX_SAFE_INTEGER)
    return { ...log, dropped, available: this.#available }
  }

  /** Empties the log. What happens meanwhile belongs to the emptied log and is not recorded. */
  async clear() {
    this.#clearing = true
    try {
      await this.#flushing
      const generation = await this.#store.clear()
      if (!this.#generation) await this.#begin()
      this.#generation = generation
      this.#forget()
      this.#available = true
    } finally {
      this.#clearing = false
      this.#notify({ force: true })
    }
  }

  /** Tells when the log, or its detail, has changed. Answers how to stop listening. */
  onChanged(listener: () => void) {
    this.#listeners.add(listener)
    return () => {
      this.#listeners.delete(listener)
    }
  }

  async close() {
    for (const timer of this.#timers) clearInterval(timer)
    clearTimeout(this.#nextFlush)
    this.#reportRepeats(Number.POSITIVE_INFINITY)
    this.#reportDrops()
    await this.#flushAll()
    this.#closed = true
    await this.#store.close().catch(() => {})
  }

  /** Opens the log. Fails while its folder cannot be used; `maintain` tries again. */
  async #begin() {
    const { generation, uncleanExits } = await this.#store.initialize(this.environment)
    this.#generation = generation
    this.#available = true
    if (uncleanExits > 0) this.emit('app.unclean-exit', { count: uncleanExits })
    this.#flushSoon()
  }

  #record({ event, fields, error, origin = 'main', repeatedEvent }: Happening) {
    if (this.#closed || this.#clearing) return
    try {
      const { component, level: usualLevel } = DiagnosticEventCatalog[event]
      const level = levelOf(usualLevel, error)
      const now = this.#now()
      if (level === 'debug' && now >= this.#debugUntil) return
      const record = diagnosticRecordSchema.parse({
        schemaVersion: 1,
        timestamp: new Date(now).toISOString(),
        launchId: this.#launchId,
        sequence: this.#sequence,
        event,
        level,
        origin,
        component,
        repeatedEvent,
        context: this.context(),
        fields,
        error,
        operation: this.#scope.getStore()?.operation,
      })
      const isFailure = error && error.code !== 'cancelled'
      if (isFailure && this.#repeated.isRepeat(record, now)) return
      this.#enqueue(record)
    } catch {
      this.droppedEvents(1)
    }
  }

  #enqueue(record: DiagnosticRecord) {
    this.#sequence++
    this.#lose(this.#queue.add(record))
    if (this.#queue.length >= DiagnosticLimits.flushRecords) this.flush()
    else this.#flushSoon()
  }

  /** No steady interval: it would keep an idle computer's processor from its rest. */
  #flushSoon() {
    this.#nextFlush ??= setTimeout(() => {
      this.#nextFlush = undefined
      this.flush()
    }, DiagnosticLimits.flushMs).unref()
  }

  async #write(records: DiagnosticRecord[]) {
    this.#writing = records
    try {
      if (await this.#store.append(records, this.#generation)) return
      // Another process has cleared the log, and these records belonged to it.
      this.#adopt(await this.#store.generation())
    } catch {
      this.#available = false
      this.#lose(records)
    } finally {
      this.#writing = []
    }
  }

  /** The first flush may be one that was running; the second writes what came after it. */
  async #flushAll() {
    await this.flush()
    await this.flush()
  }

  #lose(records: DiagnosticRecord[]) {
    for (const { event, fields } of records) {
      // The drops that a lost report told of must be reported again.
      if (event === 'logging.dropped') this.#reportedDrops -= fields.count ?? 0
      else this.droppedEvents(1)
    }
  }

  #adopt(generation: string) {
    const isOther = this.#generation !== '' && this.#generation !== generation
    this.#generation = generation
    if (isOther) this.#forget()
  }

  #forget() {
    this.#queue.takeAll()
    this.#repeated.clear()
    this.#dropped = 0
    this.#reportedDrops = 0
  }

  /** Does what has become due. */
  #expire() {
    const now = this.#now()
    if (this.#debugUntil !== 0 && this.#debugUntil <= now) {
      this.#debugUntil = 0
      this.#notify({ force: true })
    }
    this.#reportRepeats(now)
    this.#reportDrops()
  }

  #reportRepeats(until: number) {
    for (const { event, context, count } of this.#repeated.takeEnded(until)) {
      const repeats = {
        event: 'logging.repeated',
        repeatedEvent: event,
        fields: { count },
      } as const
      this.#scope.run({ context }, () => this.#record(repeats))
    }
  }

  #reportDrops() {
    const count = this.#dropped - this.#reportedDrops
    // While nothing can be written, each report would push a record out of the full queue and so
    // cause the next report, until the queue held nothing else.
    if (!this.#available || count <= 0) return
    this.#reportedDrops = this.#dropped
    this.emit('logging.dropped', { count })
  }

  #notify({ force = false } = {}) {
    const now = this.#now()
    if (!force && now - this.#notifiedAt < notificationMs) return
    this.#notifiedAt = now
    for (const listener of this.#listeners) {
      try {
        listener()
      } catch {
        // A window that cannot be told must not stop the log.
      }
    }
  }
}

function levelOf(usualLevel: DiagnosticLevel, error?: DiagnosticErrorSummary): DiagnosticLevel {
  if (error?.code === 'cancelled') return 'debug'
  return error && usualLevel === 'info' ? 'error' : usualLevel
}
