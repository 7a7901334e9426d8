import { hasEnded } from '../../shared/node/supervision/workRecord.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { findRecords } from './findRecords.ts'
import { linkedWorks } from './linkedWorks.ts'

/** Ends the works of a run that was cancelled or forgotten, and what only they waited for. */
export function stopLinkedWork(
  database: RoutineDatabase,
  occurrenceId: string,
  state: 'cancelled' | 'superseded',
  settledTime: string,
) {
  const { supervision } = database
  const settledAt = new Date(settledTime).toISOString()
  const dependencies = new Set<string>()
  // A damaged work stays fenced: it must not keep the user from stopping the others.
  const workspaceId = database.config('workspaceId') ?? ''
  for (const work of linkedWorks(database, workspaceId, occurrenceId)) {
    if (hasEnded(work)) continue
    const { id, generation, revision } = work
    supervision.save('work', {
      ...work,
      state,
      settledAt,
      revision: revision + 1,
      generation: generation + 1,
    })
    const [episode] = supervision.readMany('episode', [`${id}:${generation}`])
    if (!episode) continue
    dependencies.add(episode.dependencyKey)
    supervision.save('episode', {
      ...episode,
      state: 'cancelled',
      completedAt: settledAt,
      revision: episode.revision + 1,
    })
  }
  for (const dependencyKey of dependencies) endIncident(database, dependencyKey, settledAt)
}

/**
 * Ends an incident for which nothing waits any more. Needs that were due by a time stay in it: who stops
 * a run still has them, other than who switches its routine off.
 */
function endIncident(database: RoutineDatabase, dependencyKey: string, settledAt: string) {
  const { supervision } = database
  const isOpen = findRecords(database, 'episode', { dependencyKey }).some(
    ({ state }) => state !== 'resolved' && state !== 'cancelled',
  )
  if (isOpen) return
  for (const incident of findRecords(database, 'incident', { dependencyKey })) {
    if (incident.state === 'resolved' || incident.state === 'obsolete') continue
    supervision.save('incident', {
      ...incident,
      state: 'obsolete',
      settledAt,
      probeLeaseUntil: null,
      revision: incident.revision + 1,
    })
  }
}
