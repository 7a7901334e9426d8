/*
 * Looks up a failure code in one table and gives either a short title or a sentence with the
 * cause. `maintenanceCheckpointSummary` puts the latter behind "Cause:", so a cause has to read as
 * a full sentence.
 */
import type { RoutineIssueCode } from '../../../../shared/records/routineProgress.ts'

/**
 * `Partial` lets a code go without words, so a new one compiles without an entry and gets the
 * general texts below. An entry needs both title and cause: 'budget-reached' gives "Review reached
 * its run limit" as its title and a sentence on the configured limit as its cause.
 */
const words: Partial<Record<RoutineIssueCode, { title: string; cause: string }>> = {
  'review-output-invalid': {
    title: 'Review response needs retry',
    cause: 'The review response did not match the required structure.',
  },
  'review-evidence-invalid': {
    title: 'Evidence review needs retry',
    cause: 'A cited evidence reference could not be verified.',
  },
  'review-operation-unsafe': {
    title: 'Proposed review change was rejected',
    cause: 'The review proposed a change outside the permitted operation contract.',
  },
  'runtime-unavailable': {
    title: 'Provider review needs retry',
    cause: 'The provider runtime did not complete the review.',
  },
  'policy-blocked': {
    title: 'Standing authority blocked a step',
    cause: 'Standing authority blocked a required evidence operation.',
  },
  'budget-reached': {
    title: 'Review reached its run limit',
    cause: 'The review reached its configured run limit.',
  },
  'repair-failed': {
    title: 'A repair needs attention',
    cause: 'A deterministic repair did not complete.',
  },
  'operation-failed': {
    title: 'A proposed change needs review',
    cause: 'A proposed memory change could not be applied.',
  },
}

/** What a step's failure is called. */
export const routineIssueTitle = (code: RoutineIssueCode) =>
  words[code]?.title ?? 'Open run details'

/** Why a step failed, in one sentence. */
export const routineIssueText = (code: RoutineIssueCode) =>
  words[code]?.cause ?? 'The step did not complete as expected.'
