import { Timer } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const valueMetricPanelDefinition: PanelDefinition = {
  name: 'Time returned',
  description: 'Estimated time returned by completed outcomes.',
  icon: Timer,
  footerLink: { label: 'Details', path: AppRoutes.timeReturned },
  render: () => <EmptyPanel icon={Timer}>This comes with a later version.</EmptyPanel>,
}
