/*
 * Writes a page of tasks as one labelled text of JSON. Items are sorted by ID and fields named one
 * by one, so the same tasks give the same text in whatever order they arrive, and other fields
 * stay out.
 */
import { compareTexts } from '../../../shared/compareTexts.ts'
import type { ObligationLedgerPage } from '../../../shared/records/tasks.ts'

const longest = 16_000

/** The user's open tasks, as judgments may use them. */
export function permittedTasks({ items, nextCursor }: ObligationLedgerPage) {
  const shown = items
    .toSorted((a, b) => compareTexts(a.obligationId, b.obligationId))
    .map(({ obligationId, text, scope, direction, counterparty, project, ...task }) => ({
      obligationId,
      text,
      scope,
      direction,
      counterparty,
      project,
      origin: task.origin,
      state: task.state,
      due: task.due,
      scheduledFor: task.scheduledFor,
      closedOn: task.closedOn,
      sources: task.sources,
      ...(task.reviewNotes && { reviewNotes: task.reviewNotes }),
    }))
  const json = JSON.stringify({ items: shown, nextCursor })
  // The limit counts the JSON alone; the label comes on top.
  return `Permitted obligations: ${json.slice(0, longest)}`
}
