import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { SetupJob } from '../../shared/records/setupJourney.ts'

type Runs = Pick<RoutineStore, 'occurrence' | 'query'>

export interface JobRuns {
  /** The latest run of each job, by the job's id. */
  runs: Map<string, RoutineOccurrence>
  /** The jobs whose run this computer doesn't know. */
  lost: Set<string>
}

const mostRetries = 500

/** The runs of the jobs; a retry takes the place of the run that it repeats. */
export async function readJobRuns(store: Runs, jobs: SetupJob[]): Promise<JobRuns> {
  const runs: JobRuns['runs'] = new Map()
  const lost: JobRuns['lost'] = new Set()
  await Promise.all(
    jobs.map(async ({ jobId, routineOccurrenceId }) => {
      if (!routineOccurrenceId) return
      const run = await store.occurrence(routineOccurrenceId)
      if (run) runs.set(jobId, run)
      else lost.add(jobId)
    }),
  )
  await followRetries(store, runs)
  return { runs, lost }
}

async function followRetries(store: Runs, runs: JobRuns['runs']) {
  // Nothing else is ever tried again, and thousands of runs are slow to read.
  const failed = [...runs.values()].filter(({ state }) => unsuccessful.has(state))
  if (failed.length === 0) return
  const { items } = await store.query({
    routineIds: [...new Set(failed.flatMap(({ routineIds }) => routineIds))],
    limit: mostRetries,
  })
  const retries = new Map(
    items.flatMap((run) =>
      run.setup && run.retry
        ? [[retryKey(run.setup.jobId, run.retry.sourceOccurrenceId), run]]
        : [],
    ),
  )
  for (const [jobId, first] of runs) {
    const seen = new Set<string>()
    let run: RoutineOccurrence | undefined = first
    while (run && !seen.has(run.occurrenceId)) {
      seen.add(run.occurrenceId)
      runs.set(jobId, run)
      run = retries.get(retryKey(jobId, run.occurrenceId))
    }
  }
}

const unsuccessful = new Set<RoutineOccurrence['state']>([
  'partial',
  'blocked',
  'failed',
  'cancelled',
])

function retryKey(jobId: string, sourceOccurrenceId: string) {
  return JSON.stringify([jobId, sourceOccurrenceId])
}
