import { ChartNoAxesColumn } from 'lucide-react'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const contentPulsePanelDefinition: PanelDefinition = {
  name: 'LinkedIn Diriruz Odero',
  description: 'Track post performance and follower trends. Enable in Tools & Connectors.',
  icon: ChartNoAxesColumn,
  render: () => <EmptyPanel icon={ChartNoAxesColumn}>This comes with a later version.</EmptyPanel>,
}
