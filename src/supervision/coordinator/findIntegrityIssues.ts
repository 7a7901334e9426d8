/*
 * Builds notices from works that still have to be reconciled, where the caller doesn't know one
 * for the same run and routine yet. Run, episode and incident are gathered for each root work and
 * handed to localIntegrityIssue, which may still answer nothing.
 */
import { localIntegrityIssue } from '../../shared/node/supervision/localWork.ts'
import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { episodeOf, incidentOf } from '../recovery/RecoveryBooks.ts'
import { rootWorks } from '../turn/runWorks.ts'
import type { RecoveryContext } from './RecoveryContext.ts'
import { readEndedRun } from './readEndedRun.ts'

/** Notices of runs that have ended well, while what they have changed can't be proved. */
export async function findIntegrityIssues(
  context: RecoveryContext,
  workspaceId: string,
  known: RoutineIssue[],
) {
  const found: RoutineIssue[] = []
  for (const work of rootWorks(await context.store.pendingWork(workspaceId, 'reconcile'))) {
    const isKnown = known.some(
      ({ occurrenceId, routineId }) =>
        occurrenceId === work.checkpoint.occurrenceId && routineId === work.routineId,
    )
    // A known notice saves the read and leaves run undefined, so the next line skips both cases.
    const run = isKnown ? undefined : await readEndedRun(context.store, work)
    if (!run) continue
    const episode = await episodeOf(context, work)
    const incident = episode && (await incidentOf(context, episode))
    const issue = localIntegrityIssue(run, work, episode, incident)
    if (issue) found.push(issue)
  }
  return found
}
