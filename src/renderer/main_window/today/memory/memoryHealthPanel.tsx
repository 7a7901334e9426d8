/*
 * Describes a memory health panel that draws a fixed message whatever the scan says, with a footer
 * link to the memory health page.
 */
import { HeartPulse } from 'lucide-react'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import type { PanelDefinition } from '../panel/PanelDefinition.ts'

export const memoryHealthPanel: PanelDefinition = {
  name: 'Memory health',
  description: 'Latest integrity scan status.',
  icon: HeartPulse,
  footerLink: { label: 'Review', path: AppRoutes.memoryHealth },
  render: () => <EmptyPanel icon={HeartPulse}>This comes with a later version.</EmptyPanel>,
}
