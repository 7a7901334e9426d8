import { compareTexts } from '../../shared/compareTexts.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { TodayObligations } from '../../shared/records/tasks.ts'

interface RevisedTask {
  obligationId: string
  revision: string
}

/** Another one whenever an open task of the day comes, goes or changes. */
export function todayTaskRevision(localDate: string, tasks: RevisedTask[]) {
  const revisions = tasks
    .map(({ obligationId, revision }) => [obligationId, revision] as const)
    .sort(([one], [other]) => compareTexts(one, other))
  return sha256Hex(JSON.stringify([localDate, revisions]))
}

/** The same for whoever has only what `today()` answers. */
export function todayViewRevision({ localDate, open }: TodayObligations) {
  return todayTaskRevision(localDate, open)
}
