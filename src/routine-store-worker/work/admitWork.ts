/*
 * Admits a run with its works in one transaction, once the input is parsed and the works are found
 * to cover the run's routines. Inside the transaction, each work is compared with what is stored
 * under its id: admitNew lets in a first record, while takeOver turns a stored one into its next
 * revision or leaves it alone. The run itself and its links to the works are saved last, after the
 * works have passed these checks.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import {
  canGoOn,
  type WorkRecord,
  workRecordSchema,
} from '../../shared/node/supervision/workRecord.ts'
import {
  type RoutineOccurrence,
  routineOccurrenceSchema,
} from '../../shared/records/routineOccurrence.ts'
import { isAutomaticOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { assertEffectAdmission } from '../effects/effectAdmission.ts'
import { evidenceControlsMatch } from '../runs/evidenceControls.ts'
import { saveOccurrence } from '../runs/saveOccurrence.ts'
import { inheritAcquisitionScopes } from './inheritAcquisitionScopes.ts'
import { addLink } from './linkedWorks.ts'
import { assertAcquisitionScopesKept, assertRuntimeBindingKept, isSameScope } from './workGuards.ts'

/** Saves a run with its works: new ones, or those that it takes over for its next turn. */
export function admitWork(
  database: RoutineDatabase,
  occurrence: RoutineOccurrence,
  admitted: WorkRecord[],
) {
  const run = routineOccurrenceSchema.parse(occurrence)
  const works = admitted.map((work) => workRecordSchema.parse(work))
  assertReplayScope(run, works)
  database.transaction(() => {
    // A run that is not automatic, or that has no source revision, skips this check.
    const isOfEvidence = isAutomaticOccurrence(run) && run.sourceRevision !== undefined
    if (isOfEvidence && !evidenceControlsMatch(database, run)) {
      throw new ProductError(
        'cancelled',
        'Automatic source work was disabled or its selected profile changed.',
      )
    }
    // The works that this call returns are the ones compared and saved, so the scope guards in
    // takeOver see the scopes as they are after inheriting.
    for (const work of inheritAcquisitionScopes(database, run, works)) {
      const stored = database.supervision.read('work', work.id)
      const next = stored ? takeOver(run, stored, work) : admitNew(run, work)
      // A work that stays as it is keeps its stored revision, but is still linked to the run
      // below.
      if (next) database.supervision.save('work', next)
    }
    saveOccurrence(database, run)
    for (const { id } of works) addLink(database, run.workspaceId, run.occurrenceId, id)
  })
}

/** Refuses works that don't fit their run, or that are over. */
function assertReplayScope(run: RoutineOccurrence, works: WorkRecord[]) {
  const { workspaceId, routineIds, requestedProfile } = run
  // A routine may have several works, such as its own and one that it recovers. For routines a and
  // b, works for a, a and b pass; works for a alone fail, and so does an id that is given twice.
  const isCovered =
    works.length > 0 &&
    new Set(works.map(({ id }) => id)).size === works.length &&
    works.every(
      (work) => work.workspaceId === workspaceId && routineIds.includes(work.routineId),
    ) &&
    routineIds.every((routineId) => works.some((work) => work.routineId === routineId))
  if (!isCovered) {
    throw new ProductError('validation-failed', 'Routine work does not match its admitted scope.')
  }
  // This judges the works as they were handed in; takeOver asks the same of the stored ones.
  if (!works.every(canGoOn)) throw cannotReplay()
  if (requestedProfile && !works.every((work) => usesRunProfile(work, requestedProfile))) {
    throw new ProductError('cancelled', 'The selected provider or account has changed.')
  }
}

function admitNew({ generation = 0 }: RoutineOccurrence, work: WorkRecord) {
  // There is no stored checkpoint yet, so the guard compares with an empty one.
  assertRuntimeBindingKept({}, work.checkpoint)
  // A run without a generation counts as generation 0. The revision must be 0 as well, since a
  // higher one claims a stored record that does not exist.
  if (work.effectSummary.count || work.revision || work.generation !== generation) {
    throw new ProductError('conflict', 'New work must use the current admission generation.')
  }
  return work
}

/** The work for the next turn of its run; nothing when it stays as it is. */
function takeOver(run: RoutineOccurrence, stored: WorkRecord, work: WorkRecord) {
  assertEffectAdmission(stored, work)
  assertAcquisitionScopesKept(stored.checkpoint, work.checkpoint)
  assertRuntimeBindingKept(stored.checkpoint, work.checkpoint)
  const { revision, generation, state, checkpoint } = stored
  // The caller must have read the latest record: with revision 3 stored, a work handed in at 3 is
  // saved as 4, and one at 2 is a conflict.
  const isCurrent =
    work.revision === revision && work.generation === generation && isSameScope(work, stored)
  if (!isCurrent) {
    throw new ProductError('conflict', 'Routine work changed before admission.')
  }
  if (!canGoOn(stored)) throw cannotReplay()

  const next = work.checkpoint
  const isRunning = run.state === 'running'
  // The same turn with the same token is no new turn, so admitting an active work again writes
  // nothing.
  const isNewTurn =
    state !== 'active' ||
    checkpoint.dispatchTurn !== next.dispatchTurn ||
    checkpoint.executionToken !== next.executionToken
  // Captured output counts when it is first reported; a work that no longer mentions it is no
  // change by that alone.
  const isChanged =
    (isRunning && isNewTurn) ||
    (checkpoint.outputCaptured !== true && next.outputCaptured === true) ||
    !isSameJson(checkpoint.acquisitionScopes, next.acquisitionScopes)
  if (!isChanged) return null
  // The state comes from the run or the stored record, not from the work that was handed in.
  return { ...work, revision: revision + 1, state: isRunning ? 'active' : state }
}

function cannotReplay() {
  return new ProductError('cancelled', 'This routine work cannot be replayed.')
}
