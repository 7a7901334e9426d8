import { EmptyState } from '../../shell/elements/EmptyState.tsx'

export function TodayTasksPage() {
  return <EmptyState title="All tasks" text="This comes with a later version." />
}
