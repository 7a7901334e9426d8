/*
 * Watches a run's events and emits one usage record at its first `completed` or `failed`. Until
 * then it only remembers the newest usage report; events after the end are ignored. The record
 * joins that report with the stage and attempt from the request and the time since the log was
 * created.
 */
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { DiagnosticFields } from '../shared/records/diagnosticFields.ts'
import type { DiagnosticContext } from '../shared/records/diagnostics.ts'
import type { TokenUsage } from '../shared/records/runProfiles.ts'
import type { RunRequest } from '../shared/records/runRequests.ts'
import type { RunEvent } from '../shared/records/runs.ts'

/** Records what a run has used when it ends, under the run's own mark in the log. */
export class RunUsageLog {
  #request: RunRequest
  #provider: DiagnosticFields['usageProvider']
  #context: DiagnosticContext
  /**
   * Durations count from the creation of this object, so it has to be made when the run begins.
   */
  #started = performance.now()
  #usage: TokenUsage | null = null
  #finished = false

  constructor(request: RunRequest, provider: DiagnosticFields['usageProvider']) {
    this.#request = request
    this.#provider = provider
    // Taken now and restored for the emit, because the ending event may be observed in a different
    // context.
    this.#context = diagnostics.withRun(request.runId, () => diagnostics.context())
  }

  observe(event: RunEvent) {
    if (this.#finished) return
    // The latest report stands for the whole run.
    if (event.type === 'token-usage') this.#usage = event.usage
    if (event.type !== 'completed' && event.type !== 'failed') return
    // Set before the emit, so a second ending can't add another record.
    this.#finished = true
    diagnostics.withContext(this.#context, () =>
      diagnostics.emit('runtime.token-usage', this.#fields(event)),
    )
  }

  #fields(end: RunEvent & { type: 'completed' | 'failed' }): DiagnosticFields {
    const { usageContext, mode = 'interactive' } = this.#request
    const cancelled = end.type === 'failed' && end.code === 'cancelled'
    // Without any report `counts` is empty and coverage becomes `unavailable`. Scope and coverage
    // are split off because they go into the record under other names.
    const { scope, coverage = 'unavailable', ...counts } = this.#usage ?? {}
    return {
      usageProvider: this.#provider,
      usageStage: usageContext?.stage ?? mode,
      attempt: usageContext?.attempt ?? 0,
      count: 1,
      outcome: cancelled ? 'cancelled' : end.type,
      durationMs: performance.now() - this.#started,
      usageCoverage: coverage,
      ...(scope && { usageScope: scope }),
      ...reported(counts),
    }
  }
}

/** The log has no sign for a count that the provider did not give. */
function reported(counts: Partial<Omit<TokenUsage, 'scope' | 'coverage'>>): DiagnosticFields {
  // Only null is dropped: a reported 0 stays, since it says that nothing was used.
  return Object.fromEntries(Object.entries(counts).filter(([, count]) => count !== null))
}
