/*
 * Describes the recent changes panel to the dashboard and passes the page's document opener on to
 * its component.
 */
import { History } from 'lucide-react'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { RecentChangesPanel } from './RecentChangesPanel.tsx'

export const recentChangesPanelDefinition: PanelDefinition = {
  name: 'Recent changes',
  description: 'Recently updated memory.',
  icon: History,
  render: ({ onSelectDocument }) => <RecentChangesPanel onSelectDocument={onSelectDocument} />,
}
