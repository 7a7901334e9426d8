import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { BriefingChange } from '../../shared/records/briefing.ts'
import { parseCalendarAccountTarget } from '../calendar/calendarCoverage.ts'
import type { DailyBriefingService } from '../DailyBriefingService.ts'
import { BriefingTurn } from './BriefingTurn.ts'

interface Needs {
  service: Pick<DailyBriefingService, 'targetDates' | 'generate'>
  /** Some briefings are new. */
  changed(change: BriefingChange): void
}

/** Prepares the week's briefings, one date a turn. */
export class DailyBriefingRoutineHandler implements RoutineHandler {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { signal, continuation, targetIds } = request
    signal.throwIfAborted()
    const targets = continuation?.targetIds ?? targetIds
    for (const target of [...targets, ...targetIds]) assertTarget(target)
    const requested = [...new Set(targets.map(dateOf))]
    const eligible = await this.#needs.service.targetDates(requested)
    if (!eligible.length && requested.length && !continuation?.completedTargetIds?.length) {
      return allExpired(targets, requested.length)
    }
    const expired = targets.filter((target) => !eligible.includes(dateOf(target)))
    return new BriefingTurn(this.#needs, request, { eligible, expired }).run()
  }
}

export function dateOf(target: string) {
  return parseCalendarAccountTarget(target)?.from ?? target
}

function assertTarget(target: string) {
  if (!target.startsWith('calendar-account:') || parseCalendarAccountTarget(target)) return
  throw new ProductError('validation-failed', 'Invalid Briefing calendar recovery target.')
}

function allExpired(targets: string[], expired: number): RoutineHandlerResult {
  return {
    outcome: 'completed',
    summary: 'No eligible current briefing dates remain; saved briefings were kept.',
    counts: { dates: 0, completed: 0, failed: 0, expired },
    completedTargetIds: targets,
    failedTargetIds: [],
    outputReferences: [],
  }
}
