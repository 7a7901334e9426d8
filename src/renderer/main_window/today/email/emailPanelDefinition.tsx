import { Mail } from 'lucide-react'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const emailPanelDefinition: PanelDefinition = {
  name: 'Email',
  description: 'Email worth your attention.',
  icon: Mail,
  render: () => <EmptyPanel icon={Mail}>This comes with a later version.</EmptyPanel>,
}
