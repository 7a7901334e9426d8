/*
 * Gives each job the words shown for it: a label by its kind, and a progress text that prefers the
 * job's own message.
 */
import type { SetupJob } from '../records/setupJourney.ts'

/** What a job does, for a list of them. */
export function setupJobLabel({ kind }: Pick<SetupJob, 'kind'>) {
  // Kinds of history end in the key of their window, as in `email-history-60`, so they are matched
  // by their beginning before `labels` is asked.
  if (kind.startsWith('calendar-history')) return 'Reviewing past calendar events'
  if (kind.startsWith('email-history')) return 'Reviewing email history'
  if (kind.startsWith('commitments-history')) return 'Finding commitments in your history'
  return labels[kind] ?? 'Reviewing sources'
}

/** How far it has come. */
export function setupJobProgressText(job: Pick<SetupJob, 'kind' | 'state' | 'progress'>) {
  if (job.kind === 'briefing-current' && job.state === 'running')
    return 'Preparing today’s meeting briefs…'
  // An empty message falls back to the label too, which `??` would not do.
  return job.progress.message || setupJobLabel(job)
}

const labels: Partial<Record<SetupJob['kind'], string>> = {
  'working-picture': 'Updating priorities',
  'calendar-current': 'Checking upcoming meetings',
  'briefing-current': 'Preparing meeting briefs',
  'email-recent': 'Reviewing recent email',
  'commitments-recent': 'Finding commitments',
  'library-import': 'Importing files',
  'conversation-import': 'Importing conversations',
}
