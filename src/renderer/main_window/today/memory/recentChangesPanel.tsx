/*
 * Describes a recent changes panel that draws a fixed message and reads no documents.
 */
import { History } from 'lucide-react'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const recentChangesPanel: PanelDefinition = {
  name: 'Recent changes',
  description: 'Recently updated memory.',
  icon: History,
  render: () => <EmptyPanel icon={History}>This comes with a later version.</EmptyPanel>,
}
