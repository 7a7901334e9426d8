/*
 * Runs one turn of the calendar refresh routine. The targets settle the range and the accounts,
 * the calendar service does the reading, and a RefreshTurn or failedTurn puts what came of it into
 * a routine result. A turn that leaves accounts unread yields, and the outcomes it hands on make
 * the next turn end by accounts.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { CalendarRefreshResult } from './CalendarRefresh.ts'
import type { CalendarRefreshService } from './CalendarRefreshService.ts'
import { failedTurn } from './failedTurn.ts'
import { RefreshTurn } from './RefreshTurn.ts'
import { refreshTargets } from './refreshTargets.ts'

interface Needs {
  calendar: Pick<CalendarRefreshService, 'refresh' | 'defaultRange'>
  clock: Pick<SystemClock, 'now'>
}

const routineId = 'calendar-refresh'

/** Refreshes the calendars in turns; whatever one account lacks is tried again for it alone. */
export class CalendarRefreshRoutineHandler implements RoutineHandler {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { calendar, clock } = this.#needs
    const targets = refreshTargets(request, calendar.defaultRange)
    const { range, accountKeys, settled } = targets
    const { signal, execution, runProfile, onProgress } = request
    const report = (completed: number, total: number, message: string) =>
      onProgress({
        phase: 'collecting',
        completed,
        total,
        message,
        currentStep: 'Calendar Refresh',
        work: {
          completed,
          total,
          unit: 'accounts',
          scopeRevision: `${range.from}/${range.to}`,
          scopeLabel: `${range.from} – ${range.to}`,
        },
      })
    let refresh: CalendarRefreshResult
    try {
      // An empty accountKeys is left out, since under a work a missing list lets all accounts
      // through and an empty one none.
      refresh = await calendar.refresh({
        range,
        runProfile,
        signal,
        execution,
        collectionOperation: execution.sourceOperation,
        ...(accountKeys.length > 0 && { accountKeys }),
        // Counts go on from the accounts settled in earlier turns: with 2 settled, 1 of 3 is shown
        // as 3 of 5.
        onProgress: (done, total) =>
          report(settled.length + done, settled.length + total, 'Checking calendar accounts'),
      })
    } catch (error) {
      // An abort goes on to the caller as it is; other errors are recorded and end the turn
      // through failedTurn.
      if (signal.aborted) throw error
      diagnostics.capture('routine.failed', error, { routineId, outcome: 'failed' })
      return failedTurn(request, targets, { error, now: clock.now() })
    }

    const turn = new RefreshTurn(request, targets, { refresh, now: clock.now() })
    if (refresh.remainingAccounts.length > 0) {
      const result = turn.yield()
      // Failed accounts count in the total but not as completed: three outcomes with one failure,
      // and one account left, give 2 of 4.
      const completed = turn.outcomes.filter(({ outcome }) => outcome === 'completed').length
      report(completed, result.counts.accounts ?? 0, result.summary)
      return result
    }
    // Even an empty targetOutcomes is truthy, so a turn that follows a yield ends by accounts.
    const isOfAccounts = accountKeys.length > 0 || request.continuation?.targetOutcomes
    return isOfAccounts ? turn.endAccounts() : turn.endRange()
  }
}
