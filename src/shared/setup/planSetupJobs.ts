/*
 * Turns the readable resources and the chosen days of history into one flat, ordered list of jobs,
 * and neither starts nor stores anything. A job that isn't wanted becomes an empty array and
 * vanishes when spread, while `setupHistoryWindows` supplies the older parts with their ranges.
 */
import type {
  SetupHistoryRange,
  SetupHistoryWindow,
  SetupJob,
  SetupJobKind,
} from '../records/setupJourney.ts'
import { setupHistoryWindows, setupRecentRange } from './setupHistoryWindows.ts'
import type { SetupResources } from './setupResources.ts'

export type PlannedSetupJob = Pick<SetupJob, 'kind' | 'phase' | 'sequence' | 'historyRange'>

interface Given {
  /** The moment from which history counts back. */
  anchor: string
  timeZone: string
  days: SetupHistoryWindow
  resources: SetupResources
}

/** The work of the set-up, in its order: first what today needs, then the last days, then the rest. */
export function planSetupJobs({ anchor, timeZone, days, resources }: Given): PlannedSetupJob[] {
  const { mail, calendar, context } = resources
  const recent = setupRecentRange(anchor, timeZone)
  // With 0 days the recent mail is left alone, and commitments are sought only if there is other
  // context. The history jobs below can test `mail` alone, since 0 days give no windows.
  const readsMail = mail && days > 0
  return [
    ...when(calendar, job('calendar-current', 'current', 0)),
    ...when(calendar, job('briefing-current', 'current', 1)),
    job('working-picture', 'current', 2),
    ...when(readsMail, job('email-recent', 'recent', 3, recent)),
    ...when(readsMail || context, job('commitments-recent', 'recent', 4, recent)),
    ...setupHistoryWindows(anchor, timeZone, days).flatMap(({ key, historyRange }, index) => {
      // Three numbers belong to each window, so they start at 5, 8 and 11. A job left out leaves a
      // gap and the others keep their numbers.
      const first = 5 + 3 * index
      return [
        ...when(calendar, job(`calendar-history-${key}`, 'extended', first, historyRange)),
        ...when(mail, job(`email-history-${key}`, 'extended', first + 1, historyRange)),
        ...when(mail, job(`commitments-history-${key}`, 'extended', first + 2, historyRange)),
      ]
    }),
  ]
}

function job(
  kind: SetupJobKind,
  phase: SetupJob['phase'],
  sequence: number,
  historyRange: SetupHistoryRange | null = null,
): PlannedSetupJob {
  return { kind, phase, sequence, historyRange }
}

function when(isWanted: boolean, planned: PlannedSetupJob) {
  return isWanted ? [planned] : []
}
