/*
 * Maps a routine's problem to the button a screen offers for it and to the text below its summary.
 * A material service loss is checked first in both; otherwise the action picks an entry from
 * `offers`. Nothing is carried out here: the caller follows `href` or acts on `kind`.
 */
import type {
  RoutineProblemAction as ProblemAction,
  RoutineProblem,
} from '../../../../shared/records/routineProgress.ts'
import { AppRoutes } from '../state/AppRoutes.ts'

/** The one thing that a screen offers for a failed routine. */
interface RoutineProblemAction {
  title: string
  description: string
  /** Of the button. */
  label: string
  /** Who acts: the window by going to `href`, or the screen that shows the problem. */
  kind: 'navigate' | 'retry' | 'run' | 'report'
  /**
   * Goes with 'navigate'; the other kinds have none.
   */
  href?: string
}

export function routineProblemAction(problem: RoutineProblem): RoutineProblemAction {
  const { summary: title, resolution: description, action } = problem
  if (isRecovering(problem)) {
    return {
      title,
      description: routineProblemDescription(problem),
      label: 'View progress',
      kind: 'navigate',
      href: `${AppRoutes.work}?tab=queue`,
    }
  }
  // The description here is the bare resolution. The longer text with the advice to report comes
  // only from `routineProblemDescription`.
  return { title, description, ...offers[action](problem) }
}

/** What a screen says below the summary. */
export function routineProblemDescription(problem: RoutineProblem) {
  if (isRecovering(problem)) {
    return 'Automatic recovery is still running. Your saved results remain available.'
  }
  const { resolution, action } = problem
  // These two stay without the added advice; a 'retry' with "Try again." reads "Try again. If it
  // still fails, report the problem."
  if (action === 'report-problem' || action === 'check-storage') return resolution
  return `${resolution} If it still fails, report the problem.`
}

/**
 * Only the impact counts: neither the supervision's status nor `userActionRequired` is looked at.
 */
function isRecovering({ supervision }: RoutineProblem) {
  return supervision?.materialImpact === 'material-service-loss'
}

type Offer = Pick<RoutineProblemAction, 'label' | 'kind' | 'href'>

/**
 * Each action needs an entry, or this doesn't compile. The entries are functions because some
 * depend on the problem: a missing `connectorSection` leads to 'connectors', and
 * 'linkedin-messages' to the section 'linkedin'.
 */
const offers: Record<ProblemAction, (problem: RoutineProblem) => Offer> = {
  'ai-settings': () => settings('Check AI connection', 'ai'),
  'connector-settings': ({ connectorSection }) =>
    settings(
      'Tools & Connectors',
      connectorSection === 'linkedin-messages' ? 'linkedin' : (connectorSection ?? 'connectors'),
    ),
  'authority-settings': () => settings('Review permissions', 'authority'),
  'memory-health': ({ code }) => ({
    label: 'Review memory',
    kind: 'navigate',
    href: `${AppRoutes.memoryHealth}?lane=${code === 'repair-failed' ? 'certain' : 'candidate'}&delta=all`,
  }),
  retry: () => ({ label: 'Retry unfinished work', kind: 'retry' }),
  'run-again': () => ({ label: 'Run again', kind: 'run' }),
  'report-problem': () => ({ label: 'Report problem', kind: 'report' }),
  'check-storage': () => ({ label: 'Check again', kind: 'run' }),
}

/**
 * The section goes into the address unencoded, so it has to be a plain slug.
 */
function settings(label: string, section: string): Offer {
  return { label, kind: 'navigate', href: `${AppRoutes.settings}?section=${section}` }
}
