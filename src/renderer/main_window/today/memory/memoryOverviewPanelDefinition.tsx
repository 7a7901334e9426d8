/*
 * Describes the memory overview panel to the dashboard, with a component that fetches its own
 * counts.
 */
import { BookOpen } from 'lucide-react'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'
import { MemoryOverviewPanel } from './MemoryOverviewPanel.tsx'

export const memoryOverviewPanelDefinition: PanelDefinition = {
  name: 'Memory overview',
  description: 'Key counts across this workspace.',
  icon: BookOpen,
  render: () => <MemoryOverviewPanel />,
}
