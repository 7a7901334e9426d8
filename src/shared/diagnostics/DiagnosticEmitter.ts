import { type DiagnosticEvent, DiagnosticEventCatalog } from '../records/diagnosticEvents.ts'
import type { DiagnosticFields } from '../records/diagnosticFields.ts'
import {
  type DiagnosticContext,
  type DiagnosticErrorSummary,
  type DiagnosticOrigin,
  type DiagnosticRecord,
  diagnosticRecordSchema,
} from '../records/diagnostics.ts'
import { summarizeErrorForDiagnostics } from './summarizeErrorForDiagnostics.ts'

const recordsPerSecond = 100

/**
 * Turns the events of a background process or of the window into records for the main process.
 * Losing a record never harms the caller; what is lost is counted and reported with the next one.
 */
export class DiagnosticEmitter {
  #origin: DiagnosticOrigin
  #send: (record: DiagnosticRecord) => void
  #provideContext: () => DiagnosticContext
  #synchronousContext: DiagnosticContext | undefined
  #launchId = crypto.randomUUID()
  #sequence = 0
  /** The second that began with the first record after the last one. */
  #second = { startedAt: Number.NEGATIVE_INFINITY, records: 0 }
  #dropped = 0

  constructor(
    origin: DiagnosticOrigin,
    send: (record: DiagnosticRecord) => void,
    provideContext: () => DiagnosticContext = () => ({}),
  ) {
    this.#origin = origin
    this.#send = send
    this.#provideContext = provideContext
  }

  context(): DiagnosticContext {
    return this.#synchronousContext ?? this.#provideContext()
  }

  /** Only for what `work` does before it returns: a later callback no longer has the context. */
  withContext<T>(context: DiagnosticContext, work: () => T): T {
    const outer = this.#synchronousContext
    this.#synchronousContext = { ...this.context(), ...context }
    try {
      return work()
    } finally {
      this.#synchronousContext = outer
    }
  }

  emit(event: DiagnosticEvent, fields: DiagnosticFields = {}) {
    this.#deliver(event, fields)
  }

  capture(event: DiagnosticEvent, failure: unknown, fields: DiagnosticFields = {}) {
    this.#deliver(event, fields, () => summarizeErrorForDiagnostics(failure))
  }

  #deliver(
    event: DiagnosticEvent,
    fields: DiagnosticFields,
    summarizeError?: () => DiagnosticErrorSummary,
  ) {
    // A clock that the user sets back must not silence the log until it has caught up.
    const now = performance.now()
    if (now - this.#second.startedAt > 1000) {
      this.#second = { startedAt: now, records: 0 }
      this.#reportDropped()
    }
    this.#second.records++
    if (this.#second.records > recordsPerSecond) {
      this.#dropped++
      return
    }
    try {
      const record = diagnosticRecordSchema.parse({
        schemaVersion: 1,
        timestamp: new Date().toISOString(),
        launchId: this.#launchId,
        sequence: this.#sequence++,
        event,
        level: DiagnosticEventCatalog[event].level,
        origin: this.#origin,
        context: this.context(),
        fields,
        error: summarizeError?.(),
      })
      this.#send(record)
    } catch {
      this.#dropped++
    }
  }

  #reportDropped() {
    const count = this.#dropped
    if (count === 0) return
    this.#dropped = 0
    this.#deliver('logging.dropped', { count })
  }
}
