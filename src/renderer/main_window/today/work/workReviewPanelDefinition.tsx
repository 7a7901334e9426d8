/*
 * Describes a panel that draws WorkReviewPanel. Its footer link and the panel's own `onOpen` share
 * one path, so both lead to the `attention` tab of Work.
 */
import { Workflow } from 'lucide-react'
import { WorkReviewPanel } from '../../shell/routines/WorkReviewPanel.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

const attention = `${AppRoutes.work}?tab=attention`

export const workReviewPanelDefinition: PanelDefinition = {
  name: 'Work to review',
  description: 'Routine decisions and runs needing review.',
  icon: Workflow,
  footerLink: { label: 'Open Work', path: attention },
  render: ({ navigate }) => <WorkReviewPanel onOpen={() => navigate(attention)} />,
}
