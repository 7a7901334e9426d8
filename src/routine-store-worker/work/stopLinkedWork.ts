import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { listByDependency } from './listByDependency.ts'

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
  for (const work of supervision.readMany('work', linkedWorkIds(database, occurrenceId))) {
    if (['cancelled', 'superseded', 'complete'].includes(work.state)) continue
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

/** The works of a run that have a live record, in the order of their ids. */
export function linkedWorkIds(database: RoutineDatabase, occurrenceId: string) {
  return database.sql
    .prepare(
      `SELECT DISTINCT work_id FROM work_links WHERE occurrence_id = ? AND EXISTS
        (SELECT 1 FROM supervision WHERE kind = 'work' AND id = work_id) ORDER BY work_id`,
    )
    .pluck()
    .all(occurrenceId) as string[]
}

function endIncident(database: RoutineDatabase, dependencyKey: string, settledAt: string) {
  const { supervision } = database
  const isOpen = listByDependency(database, 'episode', dependencyKey).some(
    ({ state }) => state !== 'resolved' && state !== 'cancelled',
  )
  if (isOpen) return
  for (const incident of listByDependency(database, 'incident', dependencyKey)) {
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
