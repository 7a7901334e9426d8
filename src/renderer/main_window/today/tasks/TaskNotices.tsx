import { Button } from '../../shell/elements/Button.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'

interface Props {
  failure: string | null
  onRetry: () => void
}

/** Stands in the place of tasks that were never read. */
export function UnreadTasks({ failure, onRetry }: Props) {
  if (!failure) return <LoadingPanel>Loading…</LoadingPanel>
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

/** The tasks in sight could not be read again. */
export function SavedTasksNotice({ onRetry }: Pick<Props, 'onRetry'>) {
  return (
    <Notice tone="warning" onRetry={onRetry}>
      Showing saved tasks.
    </Notice>
  )
}
