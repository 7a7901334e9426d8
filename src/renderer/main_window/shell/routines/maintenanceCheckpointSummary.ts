/*
 * Turns the counts of a maintenance checkpoint into lines of text such as "Found" and "Handled",
 * and returns the remaining candidates as a number beside them.
 */
import type { StepReceipt } from '../../../../shared/records/routineProgress.ts'
import { countLabel } from '../helpers/countLabel.ts'
import { routineIssueText } from './routineIssueWords.ts'

/**
 * The name in `counts`, then the singular and, where given, the plural; without it the plural is
 * left to `countLabel`.
 */
type Phrase = [countName: string, one: string, many?: string]

/** What a memory routine found and did, line by line; any other step has its own summary. */
export function maintenanceCheckpointSummary({ stepId, summary, counts, issueCode }: StepReceipt) {
  if (stepId !== 'maintenance-checkpoint') return { lines: [summary], remainingCandidates: 0 }
  // A count that the receipt lacks reads as 0, which is why `judgedHarmless` is compared with
  // undefined directly further down.
  const count = (name: string) => counts[name] ?? 0
  // With certain 2, candidate 1 and coverage 3 the first line is "Found: 2 certain issues · 1
  // candidate · 3 coverage opportunities".
  const line = (start: string, phrases: Phrase[]) =>
    `${start}: ${phrases.map(([name, one, many]) => countLabel(count(name), one, many)).join(' · ')}`

  const failures: Phrase[] = [
    ['repairFailed', 'repair failed', 'repairs failed'],
    ['adjudicationFailed', 'review needs retry', 'reviews need retry'],
  ]
  // Unlike the other lines, this one names no zeros: with `repairFailed` 1 and
  // `adjudicationFailed` 0 only the repair is told, and with both 0 the line is dropped.
  const failed = failures.filter(([name]) => count(name) > 0)
  const lines = [
    line('Found', [
      ['certain', 'certain issue'],
      ['candidate', 'candidate'],
      ['coverage', 'coverage opportunity', 'coverage opportunities'],
    ]),
    // Only runs that judged whole groups of findings have this count, be it 0.
    ...(counts.judgedHarmless === undefined
      ? [
          line('Handled', [
            ['repaired', 'repair'],
            ['adjudicated', 'candidate reviewed', 'candidates reviewed'],
          ]),
          line('Remaining in Memory Health', [['remainingCandidates', 'candidate']]),
        ]
      : [
          line('Handled', [
            ['repaired', 'repair'],
            ['judgedHarmless', 'group judged harmless', 'groups judged harmless'],
          ]),
          line('Remaining', [
            ['needsReview', 'unresolved group'],
            ['remainingCandidates', 'group awaiting AI review', 'groups awaiting AI review'],
          ]),
        ]),
    ...(failed.length ? [line('Needs attention', failed)] : []),
    ...(issueCode ? [`Cause: ${routineIssueText(issueCode)}`] : []),
  ]
  return { lines, remainingCandidates: count('remainingCandidates') }
}
