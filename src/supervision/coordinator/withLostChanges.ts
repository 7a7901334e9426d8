import type { RoutineIssue } from '../../shared/records/routineOverview.ts'
import { withHalfDoneDocuments } from '../../shared/routines/withHalfDoneDocuments.ts'
import { readerOf } from '../effects/readEffects.ts'
import type { RecoveryContext } from './RecoveryContext.ts'

const mostRead = 20

/** A notice of changes that can't be proved also names the documents that the run is known to have changed. */
export async function withLostChanges(
  { store }: Pick<RecoveryContext, 'store'>,
  issue: RoutineIssue,
): Promise<RoutineIssue> {
  const { workspaceId, occurrenceId, problem } = issue
  if (problem?.supervision?.materialImpact !== 'integrity') return issue
  const paths: string[] = []
  for (const work of await store.workForOccurrence(workspaceId, occurrenceId)) {
    if (work.checkpoint.effectFailureKind !== 'uncertain') continue
    // One by one, for a record that is lost must not hide the others.
    for (let after = 0; after < Math.min(work.effectSummary.count, mostRead); after++) {
      const page = await store.effectPage({ ...readerOf(work), after, limit: 1 }).catch(() => null)
      const { effect } = page?.records[0] ?? {}
      const path = effect?.afterPath ?? effect?.beforePath
      if (path) paths.push(path)
    }
  }
  return { ...issue, problem: withHalfDoneDocuments(problem, paths) }
}
