import { EmptyState } from '../../shell/elements/EmptyState.tsx'

export function TodayCalendarPage() {
  return <EmptyState title="The calendar" text="This comes with a later version." />
}
