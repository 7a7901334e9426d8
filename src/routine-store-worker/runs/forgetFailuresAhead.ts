import { occurrenceTime } from '../../shared/routines/buildRoutineIssues.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { reproject } from '../issues/savedIssues.ts'
import { linkedWorks } from '../work/linkedWorks.ts'
import { stopLinkedWork } from '../work/stopLinkedWork.ts'

/** A laptop whose battery was empty may begin with a clock that is days behind, for half a minute. */
const monthMs = 30 * 24 * 3_600_000

/**
 * Ends the notices and retries of failures that a clock far ahead has dated: until that day nothing
 * could count as later, so nothing would make up for them. The runs stay in the history. Changes of
 * memory that are half done are settled first.
 */
export function forgetFailuresAhead(database: RoutineDatabase, workspaceId: string, now: string) {
  const latestMs = Date.parse(now) + monthMs
  const ahead = database
    .runs('workspace = ? AND hot = 1', [workspaceId], ({ hot }) => hot === 1)
    .filter((run) => !isActiveOccurrence(run) && Date.parse(occurrenceTime(run)) > latestMs)
    .map(({ occurrenceId }) => occurrenceId)
    .filter((id) =>
      linkedWorks(database, workspaceId, id).every(({ effectSummary }) => !effectSummary.unsettled),
    )
  if (!ahead.length) return
  database.transaction(() => {
    const cool = database.sql.prepare('UPDATE runs SET hot = 0 WHERE id = ?')
    for (const occurrenceId of ahead) {
      cool.run(occurrenceId)
      stopLinkedWork(database, occurrenceId, 'superseded', now)
    }
    reproject(database, workspaceId)
  })
}
