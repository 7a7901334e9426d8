import type { SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import { isSetupJobActive } from '../../../../../shared/setup/setupJobStates.ts'

const day = 86_400_000

/** How many days of the past are still to be read, each counted once. */
export function historyDaysInReview({ jobs }: Pick<SetupJourney, 'jobs'>) {
  const ranges = jobs
    .filter((job) => job.phase === 'extended' && /^(email|calendar)-history-/.test(job.kind))
    .filter((job) => isSetupJobActive(job) && !job.problem && !isRead(job.progress.phase))
    .flatMap(({ historyRange }) => (historyRange ? [historyRange] : []))
    .map(({ from, through }) => ({ start: Date.parse(from), end: Date.parse(through) }))
    .sort((a, b) => a.start - b.start)
  let total = 0
  let reached = Number.NEGATIVE_INFINITY
  for (const { start, end } of ranges) {
    total += Math.max(0, end - Math.max(start, reached))
    reached = Math.max(reached, end)
  }
  return Math.round(total / day)
}

const isRead = (phase: string | undefined) => phase === 'generating' || phase === 'persisting'
