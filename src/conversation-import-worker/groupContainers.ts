/*
 * Turns a flat list of candidates into one container per containerId, with a count, the latest
 * activity and joined warnings. The result goes through latestContainers, which sorts and cuts any
 * list of containers the same way.
 */
import { compareTexts } from '../shared/compareTexts.ts'
import type { SourceCandidate, SourceContainer } from '../shared/conversations/importProtocol.ts'

export const maximumContainers = 500

/** The projects or folders that candidates belong to, the latest first. The first candidate names one. */
export function groupContainers(
  candidates: readonly SourceCandidate[],
  providerLabel: string,
  warningsOf: (candidates: SourceCandidate[]) => string[],
) {
  const groups = new Map<string, SourceCandidate[]>()
  for (const candidate of candidates) {
    const group = groups.get(candidate.containerId)
    if (group) group.push(candidate)
    else groups.set(candidate.containerId, [candidate])
  }
  return latestContainers(
    [...groups.values()].map((group) => {
      // A group is created with its first candidate, so it is never empty and the assertions hold.
      const { sourceId, containerId, sourceWorkspaceLabel } = group[0]!
      const times = group.map(({ lastActivityAt }) => lastActivityAt)
      return {
        sourceId,
        containerId,
        providerLabel,
        name: sourceWorkspaceLabel,
        recentActivityAt: times.sort().at(-1)!,
        eligibleConversationCount: group.length,
        parsingWarning: [...new Set(warningsOf(group))].join(' ').slice(0, 500) || null,
      }
    }),
  )
}

/** The latest first, no more than a list can show. */
export function latestContainers(containers: SourceContainer[]) {
  // Sorting comes before the cut so that the oldest containers are dropped. It reorders the passed
  // array itself. Name and id settle ties, which keeps the order steady.
  return containers
    .sort(
      (a, b) =>
        compareTexts(b.recentActivityAt, a.recentActivityAt) ||
        a.name.localeCompare(b.name) ||
        compareTexts(a.containerId, b.containerId),
    )
    .slice(0, maximumContainers)
}
