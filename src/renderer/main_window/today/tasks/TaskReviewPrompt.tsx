/*
 * Walks through the pages of suggested tasks, counts the distinct ones, and shows the count on a
 * button that leads to the review. The count is asked for again whenever a workspace event may
 * have changed the tasks.
 */
import { useEffect } from 'react'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { onTaskChanges } from './onTaskChanges.ts'

/** Says how many suggested tasks wait, and leads to them. */
export function TaskReviewPrompt({ onOpen }: { onOpen: () => void }) {
  const { value, failure, changed } = useRefreshed('task-review-count', countCandidates, {
    stateIntervalMs: 1000,
  })
  useEffect(() => onTaskChanges(changed), [changed])
  // A count whose reading failed is not shown; the button then reads "Open task review", as it
  // does before the first count.
  const count = failure ? undefined : value
  if (count === 0) return <p role="status">No tasks awaiting review.</p>
  return (
    <Button onClick={onOpen}>
      {count ? `Review pending tasks (${count.toLocaleString()})` : 'Open task review'}
    </Button>
  )
}

async function countCandidates() {
  const ids = new Set<string>()
  const cursors = new Set<string | null>()
  let cursor: string | null = null
  do {
    // A cursor that comes back would make this loop endless, so it ends the count with an error.
    if (cursors.has(cursor)) throw new Error('Review pagination did not advance')
    cursors.add(cursor)
    const page = await BridgeClient.obligationReview(cursor, 200)
    for (const { candidateId } of page.items) ids.add(candidateId)
    cursor = page.nextCursor
  } while (cursor)
  return ids.size
}
