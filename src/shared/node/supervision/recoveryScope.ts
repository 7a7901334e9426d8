import * as z from 'zod'
import { ProductError } from '../../errors/ProductError.ts'
import type { RoutineOccurrence, RoutineRetry } from '../../records/routineOccurrence.ts'
import { countSchema } from '../../records/scalars.ts'
import { sameWorkIdentity } from './workIdentity.ts'
import { canGoOn, type WorkRecord } from './workRecord.ts'

const recoveryGenerationsSchema = z.record(z.string(), countSchema)

/** Refuses a retry once one of the works that it recovers has changed hands since its admission. */
export function assertRecoveryScope(
  owner: WorkRecord,
  { retry }: RoutineOccurrence,
  works: WorkRecord[],
) {
  const workIds = retry?.supervision?.workIds ?? []
  if (!workIds.length) return
  const admitted = recoveryGenerationsSchema.safeParse(owner.checkpoint.recoveryGenerations).data
  const isKept = workIds.every((workId) => {
    const work = works.find(({ id }) => id === workId)
    return (
      work !== undefined &&
      sameWorkIdentity(owner, work) &&
      (owner.accountKey === null || owner.accountKey === work.accountKey) &&
      work.generation === admitted?.[workId] &&
      canGoOn(work)
    )
  })
  if (!isKept) throw new ProductError('cancelled', 'The admitted recovery scope has stopped.')
}

/** Whether a retry covers what a work was to recover: one target, or the whole scope. */
export function coversRecovery({ discovery, targetIds }: RoutineRetry, { checkpoint }: WorkRecord) {
  const { recoveryTarget } = checkpoint
  if (recoveryTarget === null) return discovery === true
  return typeof recoveryTarget === 'string' && targetIds.includes(recoveryTarget)
}

/** Whether a run can still have left something to recover. */
export function isRecoverable({ state }: Pick<RoutineOccurrence, 'state'>) {
  return state !== 'cancelled' && state !== 'skipped' && state !== 'completed'
}
