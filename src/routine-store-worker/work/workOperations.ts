/*
 * Binds the store's work operations to one database. Several calls pass straight to a function of
 * their own, while linking is done here because it has to look at the run and at each work before
 * it writes. Those checks and the writes share one transaction, so the run that was checked is the
 * one that gets the links.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { admitWork } from './admitWork.ts'
import { bindRuntimeAdmission } from './bindRuntimeAdmission.ts'
import { completionEvidenceBatch } from './completionEvidence.ts'
import { addLink, isLinked, linkedWorks } from './linkedWorks.ts'
import { pendingWork } from './pendingWork.ts'

type Operations = Pick<
  RoutineStoreOperations,
  | 'admitWork'
  | 'bindRuntimeAdmission'
  | 'linkWork'
  | 'workForOccurrence'
  | 'pendingWork'
  | 'completionEvidenceBatch'
>

/** How runs get their works, and where those are found again. */
export function workOperations(database: RoutineDatabase): Operations {
  return {
    admitWork: (occurrence, works) => admitWork(database, occurrence, works),
    bindRuntimeAdmission: (binding) => bindRuntimeAdmission(database, binding),
    completionEvidenceBatch: (workIds) => completionEvidenceBatch(database, workIds),
    workForOccurrence: (workspaceId, occurrenceId) =>
      linkedWorks(database, workspaceId, occurrenceId),
    pendingWork: (workspaceId, state) => pendingWork(database, workspaceId, state),

    linkWork(workspaceId, occurrenceId, workIds) {
      database.transaction(() => {
        const run = database.readTrackedRun(occurrenceId)
        const isStopped = run?.state === 'cancelled' || run?.state === 'skipped'
        // An unknown run ends here too: without it the workspace id is undefined and differs from
        // the given one. Past this check `run` exists and belongs to the workspace, which the
        // scope check below relies on.
        if (run?.workspaceId !== workspaceId || isStopped) {
          throw new ProductError('cancelled', 'This routine work has stopped.')
        }
        // Works that are linked already drop out before the scope check, so a repeated call with
        // the same ids adds nothing and answers false.
        const added = workIds.filter((id) => !isLinked(database, workspaceId, occurrenceId, id))
        for (const id of added) {
          assertAdmittedScope(database, run, id)
          addLink(database, workspaceId, occurrenceId, id)
        }
        return added.length > 0
      })
    },
  }
}

function assertAdmittedScope(database: RoutineDatabase, run: RoutineOccurrence, workId: string) {
  const { workspaceId, routineIds, requestedProfile } = run
  const work = database.supervision.read('work', workId)
  // A missing work fails at the first comparison. A run without a requested profile takes works of
  // whatever profile, as long as workspace and routine match.
  const isAdmitted =
    work?.workspaceId === workspaceId &&
    routineIds.includes(work.routineId) &&
    (!requestedProfile || usesRunProfile(work, requestedProfile))
  if (!isAdmitted) {
    throw new ProductError('validation-failed', 'Recovery does not match the admitted scope.')
  }
}
