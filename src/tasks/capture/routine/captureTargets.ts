import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import { type SourceAccess, sourceAccessScopeKey } from '../../../shared/records/sources.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'

/** The target that stands for what the model has found in a range. */
export function captureAnalysisTarget({ from, through }: RoutineHistoryRange) {
  return `capture-analysis:${jsonDigest([from, through])}`
}

/** The same for one account; without one, for the search for accounts. */
export function captureSourceTarget(
  { from, through }: RoutineHistoryRange,
  resource: SourceAccess['resource'],
  access: SourceAccess | null,
) {
  const source = access && sourceAccessScopeKey(access)
  return `capture-source:${jsonDigest([from, through, resource, source])}`
}
