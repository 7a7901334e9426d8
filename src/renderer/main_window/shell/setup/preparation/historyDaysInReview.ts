/*
 * Adds up the stretches of time that unfinished extended mail and calendar history jobs still have
 * to read, and gives the sum in whole days.
 */
import { coveredMs, type Interval } from '../../../../../shared/coveredMs.ts'
import type { SetupJourney } from '../../../../../shared/records/setupJourney.ts'
import { isSetupJobActive } from '../../../../../shared/setup/setupJobStates.ts'

const day = 86_400_000

/** How many days of the past are still to be read, each counted once. */
export function historyDaysInReview({ jobs }: Pick<SetupJourney, 'jobs'>) {
  const ranges = jobs
    .filter((job) => job.phase === 'extended' && /^(email|calendar)-history-/.test(job.kind))
    .filter((job) => isSetupJobActive(job) && !job.problem && !isRead(job.progress.phase))
    .flatMap(({ historyRange }) => (historyRange ? [historyRange] : []))
    .map(({ from, through }): Interval => [Date.parse(from), Date.parse(through)])
  // Rounds to whole days: 36 hours of cover give 2, and anything under 12 hours gives 0.
  return Math.round(coveredMs(ranges, [0, Number.POSITIVE_INFINITY]) / day)
}

/**
 * A job in either phase is left out of the count although it may still be active.
 */
const isRead = (phase: string | undefined) => phase === 'generating' || phase === 'persisting'
