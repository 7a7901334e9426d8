/*
 * Offers the browser tools and keeps one BrowserSession for each run. The first call of a run
 * opens it, later calls share it and wait for one another in a queue keyed by runId, and endRun or
 * dispose closes it. An entry leaves #runs when the run ends, its opening fails or its client
 * closes, so that a later call starts afresh.
 */
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { KeyedSerialQueue } from '../../../shared/KeyedSerialQueue.ts'
import type { FoundConnector } from '../../connectors/ConnectorCatalog.ts'
import { connectorDisplayName } from '../../connectors/connectorIds.ts'
import { BrowserSession } from './BrowserSession.ts'
import { browserArguments, browserOperationOf, browserTools } from './browserOperations.ts'
import { findBrowserPlugin } from './findBrowserPlugin.ts'

interface BrowserRun {
  session: Promise<BrowserSession>
  stop: AbortController
}

/** Research in the user's own Chrome, through the plugin of the ChatGPT application. */
export class ChatGptBrowserBridge {
  #runs = new Map<string, BrowserRun>()
  /** A run's calls follow one another, as the user would act. */
  #calls = new KeyedSerialQueue()

  async tools() {
    return (await findBrowserPlugin()) ? browserTools : []
  }

  async listConnectors(): Promise<FoundConnector[]> {
    const tools = await this.tools()
    if (tools.length === 0) return []
    return [
      {
        connectorId: 'browser-research',
        displayName: connectorDisplayName('browser-research'),
        sourceDisplayName: 'ChatGPT in Chrome',
        connectionState: 'unknown',
        detail: 'The installed ChatGPT browser extension is checked when used in a conversation.',
        toolNames: tools.map(({ name }) => name),
      },
    ]
  }

  async call(
    toolName: string,
    input: Record<string, unknown>,
    { runId, signal }: { runId: string; signal?: AbortSignal },
  ) {
    signal?.throwIfAborted()
    const operation = browserOperationOf(toolName)
    if (!operation) {
      throw new ProductError('unsupported', 'This browser operation is not available.')
    }
    const given = browserArguments[operation].safeParse(input)
    if (!given.success) {
      const message = 'Check the browser tool arguments against its schema.'
      throw new ProductError('validation-failed', message, {}, { cause: given.error })
    }
    // Taken before its turn comes: a call that waits must not open a browser for a run that has ended.
    const { session, stop } = this.#runs.get(runId) ?? this.#begin(runId)
    // An abort of one call ends the whole run, and with it the calls that wait behind it.
    const end = () => void this.endRun(runId)
    signal?.addEventListener('abort', end, { once: true })
    try {
      return await this.#calls.run(runId, async () => {
        const browser = await session
        // The run may have ended while this call waited for its turn or for the session, hence a
        // look at stop just before acting.
        stop.signal.throwIfAborted()
        // The parsed arguments are passed on, not the raw input, as perform casts without
        // checking.
        return browser.perform(operation, given.data)
      })
    } finally {
      signal?.removeEventListener('abort', end)
    }
  }

  /** Never fails. */
  async endRun(runId: string) {
    const run = this.#runs.get(runId)
    if (!run) return
    // Removed before anything is awaited, so that a second endRun returns at once and a later call
    // begins a new run.
    this.#runs.delete(runId)
    run.stop.abort(stoppedError())
    // An opening that failed or was stopped leaves no session to end.
    const session = await run.session.catch(() => null)
    await session?.end()
  }

  async dispose() {
    await Promise.all([...this.#runs.keys()].map((runId) => this.endRun(runId)))
  }

  #begin(runId: string) {
    const stop = new AbortController()
    const run: BrowserRun = { stop, session: BrowserSession.open(stop.signal) }
    this.#runs.set(runId, run)
    // The user may open Chrome now, so that the next call tries again.
    const forget = () => {
      // By then the same runId may belong to a newer run, which must stay.
      if (this.#runs.get(runId) === run) this.#runs.delete(runId)
    }
    run.session.then((session) => session.onClosed(forget), forget)
    return run
  }
}

function stoppedError() {
  return new ProductError('cancelled', 'Browser work has stopped.')
}
