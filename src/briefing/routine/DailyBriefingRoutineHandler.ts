/*
 * Turns the targets of a request into dates that can still be prepared, and hands them to a new
 * BriefingTurn. Nothing is kept between calls but the needs, so progress comes in with each
 * request.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
  RoutineHandlerResult,
} from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { dateOfTarget, parseCalendarAccountTarget } from '../calendar/calendarCoverage.ts'
import { BriefingTurn, type BriefingTurnNeeds } from './BriefingTurn.ts'

/** Prepares the week's briefings, one date a turn. */
export class DailyBriefingRoutineHandler implements RoutineHandler {
  #needs: BriefingTurnNeeds

  constructor(needs: BriefingTurnNeeds) {
    this.#needs = needs
  }

  async run(request: RoutineHandlerRequest): Promise<RoutineHandlerResult> {
    const { signal, continuation, targetIds } = request
    signal.throwIfAborted()
    const targets = continuation?.targetIds ?? targetIds
    // Checks the request's targets even when a continuation replaces them, because the turn still
    // looks up calendar recovery there.
    for (const target of [...targets, ...targetIds]) assertTarget(target)
    const requested = [...new Set(targets.map(dateOfTarget))]
    const eligible = await this.#needs.service.targetDates(requested)
    // If earlier turns have completed something, the run goes on without dates, so that
    // BriefingTurn finishes with their results.
    if (!eligible.length && requested.length && !continuation?.completedTargetIds?.length) {
      return allExpired(targets, requested.length)
    }
    const expired = targets.filter((target) => !eligible.includes(dateOfTarget(target)))
    return new BriefingTurn(this.#needs, request, { eligible, expired }).run()
  }
}

/**
 * Plain dates pass unchecked; only the calendar prefix demands a target that can be parsed.
 */
function assertTarget(target: string) {
  if (!target.startsWith('calendar-account:') || parseCalendarAccountTarget(target)) return
  throw new ProductError('validation-failed', 'Invalid Briefing calendar recovery target.')
}

/**
 * Counts days, but completes targets: two accounts of one day give expired 1 and two completed
 * ids. briefingCheck recognises the case by this count and the empty references.
 */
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
