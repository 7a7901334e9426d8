import type { BriefingEvidence } from '../../shared/records/briefing.ts'

/** Evidence for a prompt. What has no room is left out, while later and shorter items may still fit. */
export function evidenceText(evidence: readonly BriefingEvidence[], budget: number) {
  let left = budget
  return evidence
    .map(({ evidenceId, label, timestamp, excerpt }) =>
      [`[${evidenceId}] ${label} (${timestamp})`, excerpt].join('\n'),
    )
    .filter((block) => {
      if (block.length > left) return false
      left -= block.length + 2
      return true
    })
    .join('\n\n')
}
