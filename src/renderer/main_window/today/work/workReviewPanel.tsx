/*
 * Describes a panel that draws a fixed placeholder text, while its footer link already leads to
 * the `attention` tab of the Work route.
 */
import { Workflow } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const workReviewPanel: PanelDefinition = {
  name: 'Work to review',
  description: 'Routine decisions and runs needing review.',
  icon: Workflow,
  footerLink: { label: 'Open Work', path: `${AppRoutes.work}?tab=attention` },
  render: () => <EmptyPanel icon={Workflow}>This comes with a later version.</EmptyPanel>,
}
