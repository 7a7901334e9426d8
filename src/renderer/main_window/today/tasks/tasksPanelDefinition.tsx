/*
 * Defines the Tasks panel whose content is TodayTasksPanel, with a footer link that opens the
 * tasks view of Today.
 */
import { ListChecks } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { TodayTasksPanel } from './TodayTasksPanel.tsx'

export const tasksPanelDefinition: PanelDefinition = {
  name: 'Tasks',
  description: 'What needs doing on the selected day.',
  icon: ListChecks,
  contextDimensions: ['date'],
  footerLink: { label: 'View all', path: `${AppRoutes.today}?view=tasks` },
  render: () => <TodayTasksPanel />,
}
