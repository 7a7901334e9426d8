import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import type { RunRequest } from '../shared/records/runRequests.ts'
import type { RunEvent } from '../shared/records/runs.ts'
import { RunEventQueue } from './RunEventQueue.ts'
import { RunUsageLog } from './RunUsageLog.ts'

interface Needs {
  request: RunRequest
  provider: ConstructorParameters<typeof RunUsageLog>[1]
  onEvent?(event: RunEvent): void
  /** How many events may wait for the reader. */
  limit?: number
}

/** Takes each event of a run to its reader, to the log of what it has used and to the application. */
export class RunFeed {
  readonly events: RunEventQueue
  #usageLog: RunUsageLog
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
    this.events = new RunEventQueue(needs.limit)
    this.#usageLog = new RunUsageLog(needs.request, needs.provider)
  }

  publish(event: RunEvent) {
    if (event.type === 'completed' || event.type === 'failed') this.events.end(event)
    else this.events.push(event)
    this.#usageLog.observe(event)
    try {
      this.#needs.onEvent?.(event)
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure, { stage: 'runtime' })
    }
  }
}
