import { compareTexts } from '../../../../shared/compareTexts.ts'
import { isEndOfRun } from '../../../../shared/conversations/isEndOfRun.ts'
import type { ActiveRun, RunEvent, RunEventNotice } from '../../../../shared/records/runs.ts'

/** Follows a run from its first event to its end. */
export function applyRunEventToActiveRuns(
  runs: ActiveRun[],
  { event, conversationId }: RunEventNotice,
) {
  const { runId } = event
  if (event.mode !== 'interactive') return runs
  // The end of a start that was given up comes without its conversation.
  if (isEndOfRun(event)) return runs.filter((run) => run.runId !== runId)
  if (!conversationId || runs.some((run) => run.runId === runId)) return runs
  return [...runs, { runId, conversationId, startedAt: event.occurredAt }]
}

/**
 * Joins runs that were asked for with those that the window knows. Their answer may be older than
 * the events seen meanwhile, so a run that has ended never comes back.
 */
export function mergeActiveConversationRuns(
  current: ActiveRun[],
  incoming: ActiveRun[],
  runEvents: RunEvent[],
) {
  const ended = new Set(
    runEvents
      .filter((event) => event.mode === 'interactive' && isEndOfRun(event))
      .map(({ runId }) => runId),
  )
  let merged: ActiveRun[] = []
  for (const run of [...incoming, ...current]) {
    if (ended.has(run.runId)) continue
    merged = merged.filter(
      ({ runId, conversationId }) => runId !== run.runId && conversationId !== run.conversationId,
    )
    merged.push(run)
  }
  return merged.sort((a, b) => compareTexts(a.startedAt, b.startedAt))
}

export const findActiveRunForConversation = (runs: ActiveRun[], conversationId?: string | null) =>
  runs.find((run) => run.conversationId === conversationId) ?? null
