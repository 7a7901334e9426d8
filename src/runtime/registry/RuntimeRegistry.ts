import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import {
  ProductError,
  RuntimeAccountChangeUnverifiedError,
} from '../../shared/errors/ProductError.ts'
import { assertProviderAccess } from '../../shared/node/runProviderFree.ts'
import type { RunConfiguration, RunMode, RunProfile } from '../../shared/records/runProfiles.ts'
import { type RunRequest, runRequestSchema } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import { whileWanted } from '../../shared/whileWanted.ts'
import type { ProviderRuntime, RunHandle, RuntimeConnection } from '../ProviderRuntime.ts'
import { RoutineStageError } from '../RoutineStageError.ts'
import type { AccountChanges } from './AccountChanges.ts'
import { assertSameProvider } from './assertSameProvider.ts'

interface Needs {
  connections: readonly RuntimeConnection[]
  accounts: AccountChanges
  /** For work that names no profile. */
  defaultProfile(mode?: RunMode): RunProfile
  /** Leaves a run only the sources that it may read; fails for a run that may not begin. */
  scopeSources(request: ConfiguredRun): Promise<ConfiguredRun>
}

/** A request that says what it runs with. */
export type ConfiguredRun = RunRequest & { runConfiguration: RunConfiguration }

interface Run {
  request: ConfiguredRun
  runtime: ProviderRuntime
  /** Aborted when the run has ended, in whatever way. */
  stop: AbortController
  cancellation?: Promise<void>
}

/**
 * The one way to the AI runtimes: finds the right one, keeps each run to the account that the user
 * has chosen, and ends what a run has started together with it.
 */
export class RuntimeRegistry {
  #needs: Needs
  #runs = new Map<string, Run>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Without a profile, that of conversations. */
  connection(profile = this.#needs.defaultProfile()): RuntimeConnection {
    const { providerId, connectionId } = profile
    const connection = this.#needs.connections.find(
      (candidate) =>
        candidate.providerId === providerId &&
        (connectionId === undefined || candidate.connectionId === connectionId),
    )
    if (connection) return connection
    throw new ProductError(
      'runtime-unavailable',
      'The selected provider is unavailable. Choose an available provider to continue.',
    )
  }

  /** The profile with the account that is signed in. Fails when that is not the chosen one. */
  async bindProfile(profile: RunProfile) {
    const connection = this.connection(profile)
    const selected = await this.#needs.accounts.selected(connection)
    const accountScope = await this.#needs.accounts.signedIn(connection)
    const wanted = profile.accountScope ?? selected
    if (wanted && wanted !== accountScope) {
      throw new RoutineStageError(
        'authentication',
        'The provider account changed. Select the current account before continuing this work.',
      )
    }
    if (!selected) await this.#needs.accounts.adopt(connection, accountScope)
    return { ...profile, connectionId: connection.connectionId, accountScope }
  }

  /** The profile for work that will run later: with its account, when one is chosen. */
  async captureProfile(profile: RunProfile): Promise<RunProfile> {
    const connection = this.connection(profile)
    const accountScope = profile.accountScope ?? (await this.#selectedAccount(connection))
    const { connectionId } = connection
    return { ...profile, connectionId, ...(accountScope && { accountScope }) }
  }

  /** Starts a run, or goes on with the session that the request names. */
  async start(given: RunRequest): Promise<RunHandle> {
    assertProviderAccess()
    const run = this.#register(given)
    const { signal } = run.stop
    try {
      // An agent may hang, and nobody who has stopped the run waits for it.
      const started = await whileWanted(this.#begin(run), signal)
      const { runId, sessionId, events } = started
      return {
        runId,
        sessionId,
        events: this.#eventsOf(run, events),
        cancel: () => this.#cancel(run),
      }
    } catch (failure) {
      const { aborted, reason } = signal
      this.#end(run)
      throw aborted ? reason : failure
    }
  }

  /** Ends the run and those that it has started. Resolves when the provider has stopped them all. */
  async cancel(runId: string) {
    const run = this.#runs.get(runId)
    if (run) await this.#cancel(run)
  }

  async respondToInteraction(runId: string, requestId: string, answers: Record<string, string[]>) {
    const run = this.#runs.get(runId)
    if (!run?.runtime.respondToInteraction || run.stop.signal.aborted) {
      throw new ProductError('cancelled', 'This question is no longer active.')
    }
    await run.runtime.respondToInteraction(runId, requestId, answers)
  }

  /** Aborted when the run has ended: work on behalf of a run ends with it. */
  signalForRun(runId: string) {
    return this.#runs.get(runId)?.stop.signal
  }

  /** What the run was asked and may do; nothing once it has ended. */
  requestForRun(runId: string) {
    const run = this.#runs.get(runId)
    return run?.stop.signal.aborted ? undefined : run?.request
  }

  /** The same, for what only a run under way may do. */
  requireActive(runId: string) {
    const request = this.requestForRun(runId)
    if (request) return request
    throw new ProductError('cancelled', 'This run is no longer active.')
  }

  /** Ends all runs, sign-ins and the agents' programs. Later work starts them again. */
  dispose() {
    for (const { stop } of this.#runs.values()) stop.abort(runCancelled())
    this.#runs.clear()
    for (const { setup, runtime } of this.#needs.connections) {
      setup.authentication.cancel()
      runtime.dispose()
    }
  }

  async #begin(run: Run) {
    const { signal } = run.stop
    const { runConfiguration } = run.request
    const effective = await this.bindProfile(runConfiguration.effective)
    signal.throwIfAborted()
    const scoped = await this.#needs.scopeSources({
      ...run.request,
      runConfiguration: { ...runConfiguration, effective },
    })
    signal.throwIfAborted()
    const request = { ...readRequest(scoped), runConfiguration: scoped.runConfiguration }
    run.request = request
    const handle = await run.runtime.start(request)
    // The runtime may not have known of the run when it was cancelled.
    if (signal.aborted) stopInBackground(handle.cancel())
    return handle
  }

  async #selectedAccount(connection: RuntimeConnection) {
    try {
      return await this.#needs.accounts.selected(connection)
    } catch (failure) {
      // The work gets its account when it begins, which may be after the user has settled this.
      if (failure instanceof RuntimeAccountChangeUnverifiedError) return null
      throw failure
    }
  }

  #register(given: RunRequest) {
    const { runId, parentRunId, mode } = given
    if (this.#runs.has(runId)) throw new ProductError('conflict', 'This run is already active.')
    const runConfiguration = given.runConfiguration ?? this.#defaultConfiguration(mode)
    const { effective } = runConfiguration
    if (parentRunId) this.#requireParent(parentRunId, effective.providerId)
    const request = { ...given, runConfiguration }
    const { runtime } = this.connection(effective)
    const run = { request, runtime, stop: new AbortController() }
    this.#runs.set(runId, run)
    return run
  }

  #defaultConfiguration(mode: RunMode | undefined) {
    const profile = this.#needs.defaultProfile(mode)
    return { requested: profile, effective: profile, fallbackReason: null }
  }

  #requireParent(parentRunId: string, providerId: string) {
    const parent = this.requestForRun(parentRunId)
    if (!parent) throw new ProductError('cancelled', 'The parent work stopped.')
    assertSameProvider(parent.runConfiguration.effective.providerId, providerId)
  }

  async *#eventsOf(run: Run, events: AsyncIterable<RunEvent>) {
    let isOver = false
    try {
      for await (const event of events) {
        // The runtime may need a while to stop, and nobody waits for what it still says.
        const shown = run.stop.signal.aborted ? cancelledEvent(event) : event
        isOver = shown.type === 'completed' || shown.type === 'failed'
        yield shown
        if (isOver) return
      }
    } finally {
      // Whoever leaves early would otherwise pay for work that nobody reads.
      if (!isOver) stopInBackground(this.#cancel(run))
      this.#end(run)
    }
  }

  async #cancel(run: Run) {
    run.stop.abort(runCancelled())
    run.cancellation ??= run.runtime.cancel(run.request.runId)
    try {
      await Promise.all([run.cancellation, ...this.#cancelChildren(run)])
    } finally {
      this.#end(run)
    }
  }

  #end(run: Run) {
    const { runId } = run.request
    run.stop.abort(runCancelled())
    for (const cancellation of this.#cancelChildren(run)) stopInBackground(cancellation)
    if (this.#runs.get(runId) === run) this.#runs.delete(runId)
  }

  #cancelChildren({ request: { runId } }: Run) {
    return [...this.#runs.values()]
      .filter(({ request }) => request.parentRunId === runId)
      .map((child) => this.#cancel(child))
  }
}

/** Neither agent says that it can't read a request: such a run would never end. */
function readRequest(given: RunRequest) {
  const { data: request, error: cause } = runRequestSchema.safeParse(given)
  if (request) return request
  throw new ProductError('validation-failed', 'The AI cannot take this request.', {}, { cause })
}

function cancelledEvent(event: RunEvent): RunEvent {
  const { schemaVersion, runId, mode, sequence, occurredAt, parentRunId } = event
  return {
    schemaVersion,
    runId,
    mode,
    sequence,
    occurredAt,
    parentRunId,
    type: 'failed',
    code: 'cancelled',
    message: 'Run cancelled.',
    recoverable: true,
  }
}

function runCancelled() {
  return new ProductError('cancelled', 'Run cancelled.')
}

function stopInBackground(cancellation: Promise<void>) {
  cancellation.catch((failure) => diagnostics.capture('runtime.failed', failure))
}
