import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import type { TaskChanges } from './useTaskChanges.ts'

interface Props {
  failure: string | null
  onRetry: () => void
}

/** Stands in the place of tasks that were never read. */
export function UnreadTasks({ failure, onRetry }: Props) {
  if (!failure) return <p role="status">Loading…</p>
  return (
    <Notice
      tone="danger"
      action={
        <Button small onClick={onRetry}>
          Retry
        </Button>
      }
    >
      {failure}
    </Notice>
  )
}

/** What went wrong while the tasks are in sight; null when nothing did. */
export function taskNotice(
  { failures, forgetFailures }: TaskChanges,
  readFailure: string | null,
  onRetry: () => void,
) {
  if (failures.length === 0 && !readFailure) return null
  return (
    <>
      {failures.length > 0 && (
        <Notice tone="danger" onClose={forgetFailures}>
          {failures.map(({ taskId, failure }) => (
            <p key={taskId}>{failure}</p>
          ))}
        </Notice>
      )}
      {readFailure && (
        <Notice
          tone="warning"
          action={
            <Button small onClick={onRetry}>
              Try again
            </Button>
          }
        >
          Showing saved tasks.
        </Notice>
      )}
    </>
  )
}
