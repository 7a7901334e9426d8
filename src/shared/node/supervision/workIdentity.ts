import * as z from 'zod'
import type { RoutineOccurrence } from '../../records/routineOccurrence.ts'
import type { RunProfile } from '../../records/runProfiles.ts'
import { countSchema } from '../../records/scalars.ts'
import { canGoOn, type WorkRecord } from './workRecord.ts'

/** The earlier work whose saved values a recovery may use again. */
export const stageOriginSchema = z.strictObject({
  workId: z.string().min(1),
  generation: countSchema,
})
export type StageOrigin = z.infer<typeof stageOriginSchema>

/** Whether two works are of the same routine and ran through the same AI account. */
export function sameWorkIdentity(a: WorkRecord, b: WorkRecord) {
  return (
    a.workspaceId === b.workspaceId &&
    a.routineId === b.routineId &&
    a.providerId === b.providerId &&
    a.expectedRevisions.runtimeConnection === b.expectedRevisions.runtimeConnection &&
    a.expectedRevisions.runtimeAccount === b.expectedRevisions.runtimeAccount
  )
}

/** As `sameWorkIdentity`, for the same external account too. */
export function sameAccountWorkIdentity(a: WorkRecord, b: WorkRecord) {
  return sameWorkIdentity(a, b) && a.accountKey === b.accountKey
}

/** What a work saves counts only for these: its routine, its sources and its accounts. */
export function savedScope(work: WorkRecord) {
  const { routineId, providerId, accountKey, sourceScope, expectedRevisions } = work
  const { runtimeConnection = null, runtimeAccount = null } = expectedRevisions
  return [routineId, providerId, accountKey, sourceScope, runtimeConnection, runtimeAccount]
}

/** Whether a work runs through the AI account that its run asks for. */
export function usesRunProfile(
  { providerId, expectedRevisions }: WorkRecord,
  { providerId: requested, connectionId = '', accountScope = '' }: RunProfile,
) {
  const { runtimeConnection = '', runtimeAccount = '' } = expectedRevisions
  return (
    providerId === requested &&
    runtimeConnection === connectionId &&
    runtimeAccount === accountScope
  )
}

/** Whether a work is the one that an origin names, admitted for the run itself. */
export function isStageOriginWork(
  { occurrenceId }: Pick<RoutineOccurrence, 'occurrenceId'>,
  { id, generation, checkpoint }: WorkRecord,
  origin: StageOrigin,
) {
  return (
    id === origin.workId &&
    generation === origin.generation &&
    checkpoint.occurrenceId === occurrenceId &&
    checkpoint.recoveryTarget === undefined
  )
}

/** As `isStageOriginWork`, while the work can still go on. */
export function isOpenStageOriginWork(
  occurrence: Pick<RoutineOccurrence, 'occurrenceId'>,
  work: WorkRecord,
  origin: StageOrigin,
) {
  return isStageOriginWork(occurrence, work, origin) && canGoOn(work)
}
