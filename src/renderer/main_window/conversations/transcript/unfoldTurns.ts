import type { ConversationTurnView } from './ConversationTurnView.ts'

const turnsPerFrame = 4

/**
 * The turns to draw next: what is drawn and a few more, since a whole page at once would hold the
 * window for a moment. The first ones are those that the reader sees first.
 * @param target The run that a search has found; without one, the last turns come first.
 */
export function unfoldTurns(
  all: readonly ConversationTurnView[],
  drawn: readonly ConversationTurnView[],
  target: string | undefined,
) {
  const known = new Set(drawn.map(({ runId }) => runId))
  const isKnown = ({ runId }: ConversationTurnView) => known.has(runId)
  let first = all.findIndex(isKnown)
  let end = all.findLastIndex(isKnown) + 1
  if (first < 0) {
    const found = all.findIndex(({ runId }) => runId === target)
    first = found < 0 ? all.length : found
    end = first
  }
  const below = Math.min(turnsPerFrame, all.length - end)
  return all.slice(Math.max(0, first - (turnsPerFrame - below)), end + below)
}
