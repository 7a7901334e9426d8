/*
 * Carries the acquisition scopes of a failed run's own works over to the works of its supervised
 * retry. The source run, its root works and the recovered works are read once; each new work is
 * then passed on as it is, refused with an error, or returned with united scopes. Nothing is saved
 * here, so the caller must go on with the returned works.
 */
import { ProductError, RecoveryBookkeepingError } from '../../shared/errors/ProductError.ts'
import { uniteAcquisitionScopes } from '../../shared/node/supervision/mergeAcquisitionScope.ts'
import {
  assertRecoveryScope,
  coversRecovery,
  isRecoverable,
} from '../../shared/node/supervision/recoveryScope.ts'
import { sameWorkIdentity } from '../../shared/node/supervision/workIdentity.ts'
import { canGoOn, type WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence, RoutineRetry } from '../../shared/records/routineOccurrence.ts'
import { accessScopeKey } from '../../shared/routines/issueKeys.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { isLinked, rootWorks } from './linkedWorks.ts'
import { acquisitionScopesOf } from './workGuards.ts'

/** A supervised retry reads what the failed run was admitted for, and nothing else. */
export function inheritAcquisitionScopes(
  database: RoutineDatabase,
  run: RoutineOccurrence,
  works: WorkRecord[],
): WorkRecord[] {
  const { retry, workspaceId } = run
  if (!retry?.supervision) return works
  const { sourceOccurrenceId } = retry
  const source = database.readTrackedRun(sourceOccurrenceId)
  const roots = rootWorks(database, { workspaceId, occurrenceId: sourceOccurrenceId })
  // A work that can't be read stays in this list as null, so that the comparison of lengths below
  // notices it.
  const recovered = retry.supervision.workIds.map((id) => database.supervision.read('work', id))
  return works.map((work) => {
    const scoped = roots.filter(
      ({ routineId, checkpoint }) =>
        routineId === work.routineId && Object.keys(acquisitionScopesOf(checkpoint)).length > 0,
    )
    // A null target also marks a recovery; only undefined means that the work was admitted for the
    // run itself.
    if (work.checkpoint.recoveryTarget !== undefined || !scoped.length) return work

    const isSourceCurrent = source !== null && isSourceOf(run, work, source)
    // This must come before the general check: a work of another source run also shortens the kept
    // list, and would otherwise be reported as a cancelled retry.
    const isBookedElsewhere = recovered.some(
      (one) => one && sameWorkIdentity(work, one) && canGoOn(one) && !isOfSource(retry, one),
    )
    if (isSourceCurrent && isBookedElsewhere) throw new RecoveryBookkeepingError()

    const kept = recovered.flatMap((one) => {
      const isKept =
        one !== null &&
        sameWorkIdentity(work, one) &&
        isOfSource(retry, one) &&
        isLinked(database, workspaceId, sourceOccurrenceId, one.id) &&
        coversRecovery(retry, one)
      return isKept ? [one] : []
    })
    // One recovered work that doesn't fit refuses the whole retry: of two works with one not
    // linked to the source run, one is kept, and 1 is not 2.
    const isMatching =
      isSourceCurrent &&
      source.routineIds.includes(work.routineId) &&
      kept.length === recovered.length &&
      scoped.every((root) => sameWorkIdentity(work, root) && canGoOn(root))
    if (!isMatching) {
      throw new ProductError(
        'cancelled',
        'The original acquisition scope no longer matches this recovery.',
      )
    }
    assertRecoveryScope(work, run, kept)
    return withScopesOf(work, scoped)
  })
}

function isSourceOf(run: RoutineOccurrence, work: WorkRecord, source: RoutineOccurrence) {
  return (
    isRecoverable(source) &&
    source.workspaceId === work.workspaceId &&
    accessScopeKey(source) === accessScopeKey(run)
  )
}

function isOfSource({ sourceOccurrenceId }: RoutineRetry, { checkpoint }: WorkRecord) {
  return checkpoint.sourceOccurrenceId === sourceOccurrenceId
}

/**
 * A key that only a root has is taken over whole. A key on both sides is united with the work's
 * own scope first, and further roots are added to that result.
 */
function withScopesOf(work: WorkRecord, roots: WorkRecord[]): WorkRecord {
  const acquisitionScopes = acquisitionScopesOf(work.checkpoint)
  for (const root of roots) {
    for (const [key, scope] of Object.entries(acquisitionScopesOf(root.checkpoint))) {
      const own = acquisitionScopes[key]
      acquisitionScopes[key] = own ? uniteAcquisitionScopes(own, scope) : scope
    }
  }
  return { ...work, checkpoint: { ...work.checkpoint, acquisitionScopes } }
}
