/*
 * Binds a database to the operations that supervision calls. Lists come from findRecords with
 * fixed sets of states, single records come straight from the supervision store, and commits are
 * handed to commitSupervision.
 */
import type { RoutineStoreOperations } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { commitSupervision } from './commitSupervision.ts'
import { dependencyEvidence } from './dependencyEvidence.ts'
import { findRecords } from './findRecords.ts'
import { unfinishedStates } from './pendingWork.ts'

type Operations = Pick<
  RoutineStoreOperations,
  | 'readSupervision'
  | 'activeDependencyEpisodes'
  | 'dependencyEvidence'
  | 'queuedIncidents'
  | 'activeRuntimeAccounts'
  | 'commitSupervision'
>

/** What the supervision of routines reads of its records, and the one way in which it changes them. */
export function supervisionOperations(database: RoutineDatabase): Operations {
  return {
    readSupervision: (kind, id) => database.supervision.read(kind, id),

    // An episode that can't be proven is missing from this list, whereas dependencyEvidence throws
    // when its latest one can't be read.
    activeDependencyEpisodes: (workspaceId, dependencyKey) =>
      findRecords(database, 'episode', {
        workspaceId,
        dependencyKey,
        state: ['recovering', 'cooldown', 'authorization', 'reconcile'],
      }),
    dependencyEvidence: (workspaceId, dependencyKey) =>
      dependencyEvidence(database, workspaceId, dependencyKey),
    queuedIncidents: (workspaceId) =>
      findRecords(database, 'incident', {
        workspaceId,
        dependencyKey: 'queued-demand',
        state: ['open', 'probing', 'recovering'],
      }),
    // The connection is looked up by a dotted path, as it lies inside the expected revisions of a
    // work.
    activeRuntimeAccounts(workspaceId, providerId, connectionId) {
      const works = findRecords(database, 'work', {
        workspaceId,
        providerId,
        'expectedRevisions.runtimeConnection': connectionId,
        state: unfinishedStates,
      })
      // Works that share an account give it once, and those without one share a single empty
      // entry: accounts a, a and none give two entries.
      return [...new Set(works.map((work) => work.expectedRevisions.runtimeAccount ?? ''))]
    },

    commitSupervision: (commit) => commitSupervision(database, commit),
  }
}
