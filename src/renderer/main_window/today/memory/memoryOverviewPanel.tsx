/*
 * Describes a memory overview panel that draws a fixed message and reads no counts.
 */
import { BookOpen } from 'lucide-react'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const memoryOverviewPanel: PanelDefinition = {
  name: 'Memory overview',
  description: 'Key counts across this workspace.',
  icon: BookOpen,
  render: () => <EmptyPanel icon={BookOpen}>This comes with a later version.</EmptyPanel>,
}
