import { RepairPolicyTable } from './RepairPolicyTable.ts'

/**
 * The body that a patch gives a document. It stays as it is, unless the AI makes one of several status
 * sections. Then all lines of the old body are there: when any is missing, the whole old text follows
 * as a quotation.
 */
export function mergeRetainedStatusContext(ruleId: string, current: string, proposed: string) {
  if (RepairPolicyTable[ruleId]?.body !== 'status') return current
  if (extraLines(current, proposed).next().done) return proposed
  const quoted = linesOf(current.trim()).map((line) => `> ${line}`.trimEnd())
  return `${proposed.trimEnd()}\n\n## Retained context\n\n${quoted.join('\n')}\n`
}

/** A line of the new body that the old one does not have, or not as often. */
export function addedLine(current: string, proposed: string) {
  return extraLines(proposed, current).next().value
}

/** A heading of this kind says nothing, and may come and go. One with more words is the user's. */
const bareStatusHeading = /^##\s+(?:current\s+)?status\s*:?$/i

/** Lines of a text that another one has less often. */
function* extraLines(text: string, other: string): Generator<string, undefined> {
  const left = new Map<string, number>()
  for (const line of contentLines(other)) left.set(line, (left.get(line) ?? 0) + 1)
  for (const line of contentLines(text)) {
    const count = left.get(line) ?? 0
    if (count) left.set(line, count - 1)
    else yield line
  }
}

function contentLines(text: string) {
  return linesOf(text).filter((line) => line && !bareStatusHeading.test(line))
}

/** Their indentation counts: it may make them code, or part of the line before. */
function linesOf(text: string) {
  return text.split(/\r?\n/).map((line) => line.trimEnd())
}
