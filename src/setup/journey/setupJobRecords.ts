import { randomUUID } from 'node:crypto'
import { localDateContext } from '../../shared/localDateContext.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { RoutineId } from '../../shared/records/routines.ts'
import type { SetupJob, SetupJourney } from '../../shared/records/setupJourney.ts'
import type { PlannedSetupJob } from '../../shared/setup/planSetupJobs.ts'
import { isSetupImport } from '../../shared/setup/setupJobStates.ts'
import { shiftLocalDate } from '../../shared/shiftLocalDate.ts'

/** As many as the record holds. */
const mostJobs = 20

export function newJob(planned: PlannedSetupJob, now: string): SetupJob {
  return {
    jobId: randomUUID(),
    ...planned,
    routineOccurrenceId: null,
    importBatchId: null,
    state: 'pending',
    progress: { completed: 0, total: 0, indeterminate: true },
    problem: null,
    createdAt: now,
    updatedAt: now,
  }
}

/** The same work once more. Under its old id it would only get the run that it had. */
export function renewedJob({ kind, phase, sequence, historyRange }: SetupJob, now: string) {
  return newJob({ kind, phase, sequence, historyRange }, now)
}

/** Finished imports make room for work that is still to do, the oldest first. */
export function fitJobs(jobs: SetupJob[]) {
  let surplus = jobs.length - mostJobs
  return jobs.filter((job) => !(isSetupImport(job) && surplus-- > 0))
}

/** The run that does a job's work. What is about today is asked for the day of the request. */
export function routineRequestOf(
  { journeyId, lifecycle }: Pick<SetupJourney, 'journeyId' | 'lifecycle'>,
  job: SetupJob,
  { now, timezone }: { now: Date; timezone: string },
): RoutineRequest {
  const { jobId, kind, sequence, historyRange } = job
  const routineId = routineOf(job)
  // Once the user works with the results, new ones no longer come before everything else.
  const phase = kind === 'working-picture' && lifecycle === 'completed' ? 'extended' : job.phase
  const readsRange = routineId === 'email-triage' || routineId === 'task-capture'
  return {
    routineId,
    origin: 'setup',
    scheduledFor: now.toISOString(),
    targetIds: targetsOf(job, now, timezone),
    rebuild: false,
    setup: { journeyId, phase, jobId, jobKind: kind, sequence },
    historyRange: readsRange ? historyRange : null,
  }
}

/** The day that a job about today would be asked for now; nothing for other jobs. */
export function currentDayOf({ kind }: SetupJob, now: Date, timezone: string) {
  const isAboutToday = kind === 'calendar-current' || kind === 'briefing-current'
  return isAboutToday ? localDateContext(now, timezone).localDate : undefined
}

function targetsOf(job: SetupJob, now: Date, timezone: string) {
  const { kind, historyRange } = job
  const today = currentDayOf(job, now, timezone)
  if (today) return kind === 'calendar-current' ? [today, shiftLocalDate(today, 7)] : [today]
  if (!kind.startsWith('calendar') || !historyRange) return []
  const dateOf = (moment: string) => localDateContext(new Date(moment), timezone).localDate
  return [dateOf(historyRange.from), dateOf(historyRange.through)]
}

function routineOf({ kind }: SetupJob): RoutineId {
  if (kind === 'working-picture') return 'working-picture'
  if (kind.startsWith('calendar')) return 'calendar-refresh'
  if (kind.startsWith('briefing')) return 'daily-briefing'
  return kind.startsWith('email') ? 'email-triage' : 'task-capture'
}
