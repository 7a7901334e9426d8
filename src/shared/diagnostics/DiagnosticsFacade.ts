import type { DiagnosticEvent } from '../records/diagnosticEvents.ts'
import type { DiagnosticFields } from '../records/diagnosticFields.ts'
import type { DiagnosticContext, DiagnosticOrigin } from '../records/diagnostics.ts'

/** Where events go. A background process's target only emits and captures. */
export interface DiagnosticsTarget {
  emit(event: DiagnosticEvent, fields?: DiagnosticFields): void
  capture(event: DiagnosticEvent, failure: unknown, fields?: DiagnosticFields): void
  context?(): DiagnosticContext
  withContext?<T>(context: DiagnosticContext, work: () => T): T
  hash?(identifier: string): string | undefined
  receive?(record: unknown, origin: DiagnosticOrigin): void
}

let target: DiagnosticsTarget = { emit() {}, capture() {} }

/**
 * The one way in which services record diagnostic events. Until a target is installed it does
 * nothing, so that every service can be built and run without a log.
 */
export const diagnostics = {
  install(installed: DiagnosticsTarget) {
    target = installed
  },

  emit(event: DiagnosticEvent, fields?: DiagnosticFields) {
    target.emit(event, fields)
  },

  capture(event: DiagnosticEvent, failure: unknown, fields?: DiagnosticFields) {
    target.capture(event, failure, fields)
  },

  /** Hands over the record of another process. */
  receive(record: unknown, origin: DiagnosticOrigin) {
    target.receive?.(record, origin)
  },

  context(): DiagnosticContext {
    return target.context?.() ?? {}
  },

  withContext<T>(context: DiagnosticContext, work: () => T): T {
    return target.withContext ? target.withContext(context, work) : work()
  },

  /** The log's keyed hash of an identifier; nothing while the log is not ready. */
  hash(identifier: string) {
    return target.hash?.(identifier)
  },

  withAccount<T>(accountId: string, work: () => T): T {
    const accountHash = diagnostics.hash(accountId)
    return accountHash ? diagnostics.withContext({ accountHash }, work) : work()
  },

  /** Runs the work of a run or routine occurrence as an operation of its own. */
  withRun<T>(runId: string, work: () => T): T {
    const runHash = diagnostics.hash(runId)
    if (!runHash) return work()
    const operationId = crypto.randomUUID()
    const parentOperationId = diagnostics.context().operationId
    return diagnostics.withContext(
      { operationId, ...(parentOperationId && { parentOperationId }), runHash },
      work,
    )
  },
}
