import { EmptyState } from '../../shell/elements/EmptyState.tsx'

export function TodayBriefingPage() {
  return <EmptyState title="The briefing" text="This comes with a later version." />
}
