import type {
  SetupJob,
  SetupJourney,
  SetupTaskItem,
  SetupTaskPreparation,
} from '../records/setupJourney.ts'

/** How the tasks of the first day stand. `found` is null when they could not be read. */
export function prepareSetupTasks(
  jobs: readonly Pick<SetupJob, 'kind' | 'state'>[],
  found: readonly Pick<SetupTaskItem, 'reference'>[] | null,
): SetupTaskPreparation {
  if (!found) return { status: 'needs-attention', references: [], problem: tasksUnavailable }
  const references = found.slice(0, 5).map(({ reference }) => reference)
  return {
    status: references.length ? 'ready' : statusWithoutTasks(jobs),
    references,
    problem: null,
  }
}

/** Whether the first priorities can be handed over. They must hold: `isProven`. */
export function isSetupReady(
  {
    initialAnchor,
    partialCoverageAccepted,
  }: Pick<SetupJourney, 'initialAnchor' | 'partialCoverageAccepted'>,
  { status }: Pick<SetupTaskPreparation, 'status'>,
  isProven: boolean,
) {
  if (!isProven || !initialAnchor) return false
  // Who has no open task is ready all the same.
  return (
    partialCoverageAccepted || status === 'ready' || status === 'not-required' || status === 'empty'
  )
}

function statusWithoutTasks(jobs: readonly Pick<SetupJob, 'kind' | 'state'>[]) {
  const commitments = jobs.filter(({ kind }) => kind.startsWith('commitments'))
  const has = (...states: SetupJob['state'][]) =>
    commitments.some(({ state }) => states.includes(state))
  if (commitments.length === 0) return 'not-required'
  if (has('needs-attention')) return 'needs-attention'
  return has('completed', 'skipped') ? 'empty' : 'waiting'
}

const tasksUnavailable: NonNullable<SetupTaskPreparation['problem']> = {
  code: 'source-unavailable',
  summary: 'Your saved tasks could not be loaded.',
  resolution: 'Retry loading the saved tasks before opening your day.',
  action: 'retry',
}
