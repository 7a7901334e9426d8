import { ProductError } from '../../shared/errors/ProductError.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import { routineOfStep } from '../../shared/routines/stepReceipts.ts'

/** The works that were admitted for runs themselves, not for failures that a run makes good. */
export function rootWorks(works: WorkRecord[]) {
  return works.filter(({ checkpoint }) => checkpoint.recoveryTarget === undefined)
}

/** The run's own work to which a step belongs. */
export function workOfStep(run: RoutineOccurrence, works: WorkRecord[], stepId?: string) {
  const routineId = routineOfStep(run, stepId)
  return rootWorks(works).find((work) => work.routineId === routineId)
}

/** Refuses a work that another turn of the run has taken over. */
export function assertSameTurn({ checkpoint }: WorkRecord, { dispatch }: RoutineOccurrence) {
  if ((checkpoint.dispatchTurn ?? 0) === (dispatch?.turn ?? 0)) return
  throw new ProductError('cancelled', 'This routine dispatch has ended.')
}

/** Whether two profiles work with the same AI account, whatever the model. */
export function sameAccount(one: RunProfile, other: RunProfile) {
  return (
    one.providerId === other.providerId &&
    one.connectionId === other.connectionId &&
    one.accountScope === other.accountScope
  )
}
