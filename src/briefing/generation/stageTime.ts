import type { RoutineExecutionContext } from '../../routines/handlers/RoutineHandler.ts'
import { hasTimeFor } from '../../runtime/stages/stageBudgets.ts'
import { type BriefingStage, BriefingStageBudgets } from '../../shared/records/briefing.ts'

type Turn = Partial<Pick<RoutineExecutionContext, 'deadlineAt' | 'now' | 'localOnly'>>

/** Whether the turn still has room for a stage. One that only finishes saved work starts no AI. */
export function hasTimeForBriefingStage(turn: Turn | undefined, stage: BriefingStage) {
  return hasTimeFor(turn, turn?.localOnly ? 0 : BriefingStageBudgets[stage].timeoutMs)
}
