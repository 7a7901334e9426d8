/*
 * Defines a Tasks panel that reads no tasks: it renders one fixed line in an empty panel, and its
 * footer link opens the tasks view of Today.
 */
import { ListChecks } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const tasksPanel: PanelDefinition = {
  name: 'Tasks',
  description: 'What needs doing on the selected day.',
  icon: ListChecks,
  contextDimensions: ['date'],
  footerLink: { label: 'View all', path: `${AppRoutes.today}?view=tasks` },
  render: () => <EmptyPanel icon={ListChecks}>This comes with a later version.</EmptyPanel>,
}
