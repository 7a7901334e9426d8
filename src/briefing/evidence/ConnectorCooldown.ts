import type { ConnectorRead, ReadWatcher } from '../../runtime/policy/connectorPorts.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'

interface Needs {
  clock: Pick<SystemClock, 'monotonic'>
  /** Names the work of the briefing for which a run reads; nothing for all other runs. */
  scopeOf(runId: string): string | undefined
}

interface Failures {
  count: number
  lastAt: number
}

const mostFailures = 2
const restMs = 60_000
const mostEntries = 500

/** Lets a connector rest that has failed twice, so that a briefing doesn't spend its time on it. */
export class ConnectorCooldown implements ReadWatcher {
  #needs: Needs
  #failures = new Map<string, Failures>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  admitRead(read: ConnectorRead) {
    // Whose account it is has to be known first, or nothing of it can be read at all.
    if (read.mode === 'account-identity') return true
    const failures = this.#failures.get(this.#keyOf(read) ?? '')
    if (!failures || failures.count < mostFailures) return true
    return this.#needs.clock.monotonic() - failures.lastAt >= restMs
  }

  readSucceeded(read: ConnectorRead) {
    this.#failures.delete(this.#keyOf(read) ?? '')
  }

  readFailed(read: ConnectorRead, { code }: Pick<SourceFailure, 'code'>) {
    const key = this.#keyOf(read)
    // A read that was refused has not asked the connector: counted, it would keep it at rest for ever.
    if (key === undefined || code === 'run-limit') return
    const { count = 0 } = this.#failures.get(key) ?? {}
    if (count === 1) {
      diagnostics.emit('briefing.connector-cooldown', {
        routineId: 'daily-briefing',
        count: mostFailures,
        outcome: 'blocked',
      })
    }
    if (this.#failures.size >= mostEntries && !count) {
      this.#failures.delete(this.#failures.keys().next().value!)
    }
    this.#failures.set(key, { count: count + 1, lastAt: this.#needs.clock.monotonic() })
  }

  #keyOf({ runId, operation }: ConnectorRead) {
    const scope = this.#needs.scopeOf(runId)
    return scope && `${scope}:${operation.connectorId}`
  }
}
